import type {
  ArrivalBody,
  ArrivalFeedFilter,
  ArrivalFeedPage,
  ArrivalItem,
  ArrivalPost,
  ArrivalSettings,
} from '@marwinto/shared/bridge';
import type { MediaReference } from '@marwinto/shared/server-api';
import { account } from '../account.ts';
import { formatDesktopFriendlyError } from '../controls/index.ts';
import { referenceOf } from '../products/images/index.ts';
import { createRequestId, Store } from '../state/index.ts';

export type ArrivalTab = 'feed' | 'mine';

/** A post as it is written; with an id one that is changed. */
export interface ArrivalDraft {
  readonly id?: string;
  readonly clientRequestId: string;
  readonly title: string;
  readonly description: string;
  readonly marketplace: string;
  readonly category: string;
  readonly shopAddress: string;
  readonly images: readonly MediaReference[];
}

export interface ArrivalsState {
  readonly tab: ArrivalTab;
  readonly filter: Pick<ArrivalFeedFilter, 'daysAgo' | 'marketplace' | 'category'>;
  readonly items: readonly ArrivalItem[];
  readonly cursor: string | null;
  readonly isReading: boolean;
  readonly listError: string;
  readonly isBusy: boolean;
  readonly error: string;
  readonly status: string;
  /** Absent until the server has told them. */
  readonly settings: ArrivalSettings | undefined;
  /** The post in hand, by its id, and the whole of it once it is read. */
  readonly opened: string | undefined;
  readonly post: ArrivalPost | undefined;
  readonly draft: ArrivalDraft | undefined;
  /** The draft holds what nobody has published. */
  readonly isChanged: boolean;
}

/** What other shops have newly in stock, and what this one shows them. */
export class Arrivals {
  readonly store = new Store<ArrivalsState>({
    tab: 'feed',
    filter: {},
    items: [],
    cursor: null,
    isReading: false,
    listError: '',
    isBusy: false,
    error: '',
    status: '',
    settings: undefined,
    opened: undefined,
    post: undefined,
    draft: undefined,
    isChanged: false,
  });
  private generation = 0;

  start(): void {
    void this.load();
    // The switch stays disabled as long as nobody knows how it stands.
    account.arrivalSettings().then(
      (settings) => this.store.set({ settings }),
      () => undefined,
    );
  }

  show(tab: ArrivalTab): void {
    this.store.set({ tab, items: [], cursor: null, opened: undefined, post: undefined });
    void this.load();
  }

  narrow(change: ArrivalsState['filter']): void {
    this.store.set({ filter: { ...this.store.get().filter, ...change } });
    void this.load();
  }

  /** The newest posts. */
  async load(): Promise<void> {
    await this.read(undefined);
  }

  async loadMore(): Promise<void> {
    const { cursor, isReading } = this.store.get();
    if (cursor && !isReading) await this.read(cursor);
  }

  private async read(cursor: string | undefined): Promise<void> {
    const generation = ++this.generation;
    this.store.set({ isReading: true, listError: '' });
    const answer = await this.ask(cursor).then(
      ({ items, nextCursor }) => {
        const before = cursor ? this.store.get().items : [];
        const known = new Set(before.map(({ id }) => id));
        return { items: [...before, ...items.filter(({ id }) => !known.has(id))], cursor: nextCursor };
      },
      (cause: unknown) => ({ listError: formatDesktopFriendlyError(cause, '新款读取失败，请重试') }),
    );
    if (generation === this.generation) this.store.set({ ...answer, isReading: false });
  }

  private ask(cursor: string | undefined): Promise<ArrivalFeedPage> {
    const { tab, filter } = this.store.get();
    return tab === 'mine'
      ? account.myArrivals(cursor)
      : account.arrivalFeed({ ...filter, ...(cursor && { cursor }) });
  }

  async open(id: string): Promise<void> {
    this.store.set({
      opened: id,
      post: undefined,
      draft: undefined,
      isChanged: false,
      error: '',
      status: '',
    });
    const answer = await account.arrivalDetail(id).then(
      (post) => ({ post }),
      (cause: unknown) => ({ error: formatDesktopFriendlyError(cause, '新款读取失败，请重试') }),
    );
    if (this.store.get().opened === id) this.store.set(answer);
  }

  /** Begins a new post, or a change of one that is there. */
  write(post?: ArrivalPost): void {
    this.store.set({ draft: draftOf(post), isChanged: false, error: '', status: '' });
  }

  edit(change: Partial<ArrivalDraft>): void {
    const { draft } = this.store.get();
    if (draft) this.store.set({ draft: { ...draft, ...change }, isChanged: true });
  }

  cancel(): void {
    this.store.set({ draft: undefined, isChanged: false, error: '' });
  }

  async publish(): Promise<void> {
    const { draft } = this.store.get();
    const problem = draft && problemOf(draft);
    if (!draft || problem) {
      this.store.set({ error: problem ?? '' });
      return;
    }
    await this.run('发布失败，请重试', async () => {
      const { id } = draft;
      const post = await account.saveArrival({ ...(id && { id }), body: bodyOf(draft) });
      this.store.set({
        ...{ tab: 'mine', opened: post.id, post, draft: undefined, isChanged: false },
        status: id ? '新款已更新' : '新款已发布',
      });
      void this.load();
    });
  }

  async delete(id: string): Promise<void> {
    await this.run('删除失败，请重试', async () => {
      await account.deleteArrival(id);
      const items = this.store.get().items.filter((item) => item.id !== id);
      this.store.set({ items, opened: undefined, post: undefined, status: '新款已删除' });
    });
  }

  /** The switch shows the new value at once, and the old one again when it can't be saved. */
  async setVisibleToPeers(visibleToPeers: boolean): Promise<void> {
    const { settings } = this.store.get();
    if (!settings) return;
    this.store.set({ settings: { ...settings, visibleToPeers } });
    await this.run('保存设置失败，请重试', async () => {
      try {
        this.store.set({ settings: await account.setArrivalVisibility(visibleToPeers) });
      } catch (cause) {
        this.store.set({ settings });
        throw cause;
      }
    });
  }

  readonly setBusy = (isBusy: boolean): void => this.store.set({ isBusy });
  readonly setError = (error: string): void => this.store.set({ error });

  private async run(fallback: string, work: () => Promise<void>): Promise<void> {
    if (this.store.get().isBusy) return;
    this.store.set({ isBusy: true, error: '', status: '' });
    try {
      await work();
    } catch (cause) {
      this.setError(formatDesktopFriendlyError(cause, fallback));
    } finally {
      this.setBusy(false);
    }
  }
}

function draftOf(post: ArrivalPost | undefined): ArrivalDraft {
  const { title = '', description = '', marketplace = '', category = '', shopAddress = '' } = post ?? {};
  return {
    ...(post && { id: post.id }),
    clientRequestId: createRequestId(),
    ...{ title, description, marketplace, category, shopAddress },
    images: post?.mediaAssets.map(referenceOf) ?? [],
  };
}

/** What keeps a post from being published. */
export function problemOf({ title, images }: ArrivalDraft): string | undefined {
  if (images.length === 0) return '最少需要上传1张图片';
  return title.trim() ? undefined : '标题不能为空';
}

function bodyOf({ id: _, images, clientRequestId, ...texts }: ArrivalDraft): ArrivalBody {
  const { title, description, marketplace, category, shopAddress } = texts;
  return {
    title: title.trim(),
    description: description.trim(),
    marketplace: marketplace.trim(),
    category: category.trim(),
    shopAddress: shopAddress.trim(),
    clientRequestId,
    mediaAssetIds: images.map(({ assetId }) => assetId),
  };
}
