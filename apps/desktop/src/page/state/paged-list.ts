import { formatDesktopFriendlyError } from '../controls/index.ts';
import { Store } from './store.ts';

/** Where a page begins. Some lists count, others go on after a cursor. */
export interface PagePlace {
  readonly offset: number;
  readonly cursor?: string;
  /** How many items are wanted; absent for a page of the usual length. */
  readonly limit?: number;
}

/** What a list operation answers. */
export type Page<Item> = { readonly items: readonly Item[] } & (
  | { readonly hasMore: boolean; readonly nextOffset: number }
  | { readonly nextCursor?: string | null }
);

export interface PagedListOptions<Item, Query, Found extends Page<Item> = Page<Item>> {
  readonly query: Query;
  readonly read: (query: Query, place: PagePlace) => Promise<Found>;
  readonly keyOf: (item: Item) => string;
  /** Said of a failure that holds nothing fit to show. */
  readonly failure: string;
  /** What keeps a query from being asked for. */
  readonly problemOf?: (query: Query) => string;
  /**
   * Where an answer comes fast enough to follow each key: as many as are in sight at first. The others are read once the
   * typing pauses.
   */
  readonly firstItems?: number;
  /** Reads an item, and maybe others, wherever it stands: the one in hand is followed while the list shows others. */
  readonly find?: (key: string) => Promise<Pick<Found, 'items'>>;
}

export interface PagedListState<Item, Query, Found extends Page<Item> = Page<Item>> {
  /** What the fields say; it holds for the items once they are read. */
  readonly query: Query;
  readonly items: readonly Item[];
  readonly hasMore: boolean;
  /** The last answer, for what it tells beside its items, such as their sums. */
  readonly page: Found | undefined;
  /** False until there was an answer: an empty list doesn't mean yet that there is nothing. */
  readonly isRead: boolean;
  /** Counts the queries followed: what another one finds is shown from its top. */
  readonly selection: number;
  /** The item in hand. It stays when the list no longer has it. */
  readonly chosen: Item | undefined;
  readonly isBusy: boolean;
  readonly error: string;
}

const TYPING_PAUSE_MS = 150;
const USUAL_PAGE = 50;
/** The most that one answer holds. */
const LARGEST_PAGE = 200;

/** A list that is searched, and read page by page. Only the answer to the last question counts. */
export class PagedList<Item, Query extends object, Found extends Page<Item> = Page<Item>> {
  readonly store: Store<PagedListState<Item, Query, Found>>;
  private readonly options: PagedListOptions<Item, Query, Found>;
  /** What the items answer, or will. */
  private applied: Query;
  /** What the items that are shown answer. */
  private answered: Query | undefined;
  private selection = 0;
  private next: PagePlace | undefined;
  private generation = 0;
  private typing: ReturnType<typeof setTimeout> | undefined;
  private following: Promise<void> | undefined;
  private asked: Promise<boolean> | undefined;

  constructor(options: PagedListOptions<Item, Query, Found>) {
    this.options = options;
    this.applied = options.query;
    this.store = new Store<PagedListState<Item, Query, Found>>({
      query: options.query,
      items: [],
      hasMore: false,
      page: undefined,
      isRead: false,
      selection: 0,
      chosen: undefined,
      isBusy: false,
      error: '',
    });
  }

  /** The items answer what the fields say. */
  get isSettled(): boolean {
    const { query, isBusy, isRead } = this.store.get();
    return isRead && !isBusy && query === this.applied;
  }

  private get chosenKey(): string | undefined {
    const { chosen } = this.store.get();
    return chosen && this.options.keyOf(chosen);
  }

  /** Asks for something else at once. */
  narrow(change: Partial<Query>): void {
    this.setQuery(change);
    void this.apply();
  }

  /** Asks for it once the typing pauses, or at once where that is fast enough. */
  type(change: Partial<Query>): void {
    this.setQuery(change);
    clearTimeout(this.typing);
    if (this.options.firstItems) this.following ??= this.followKeys();
    else this.typing = setTimeout(() => void this.apply(), TYPING_PAUSE_MS);
  }

  /** Reads what the fields ask for, from its top. Answers whether it is there now. */
  async apply(): Promise<boolean> {
    clearTimeout(this.typing);
    const { query } = this.store.get();
    if (this.options.problemOf?.(query)) return false;
    this.applied = query;
    this.selection += 1;
    const answer = this.telling(() => this.readFirst());
    this.asked = answer;
    return await answer;
  }

  /** Answers whether the items are those that the fields ask for, once that is known. */
  async settle(): Promise<boolean> {
    await this.following;
    const isThere = this.isSettled && this.store.get().error === '';
    return isThere || (await this.apply());
  }

  /**
   * Does something with the items that the fields ask for: at once if they are shown, else as soon as they are, unless
   * the user has gone on by then.
   */
  readonly whenShown = (act: () => void): void => {
    const { query } = this.store.get();
    if (query === this.answered) {
      act();
      return;
    }
    const { chosenKey } = this;
    const actIfMeant = (): void => {
      if (query === this.store.get().query && chosenKey === this.chosenKey) act();
    };
    // The page draws them first.
    void this.settle().then((isThere) => isThere && setTimeout(actIfMeant));
  };

  /** Reads as many items again as there are: who has scrolled far down stays there. Rejects when that fails. */
  async refresh(): Promise<void> {
    // What somebody asks for, and may be about to open, comes first, also when he asks again meanwhile.
    for (let answered: typeof this.asked; answered !== this.asked; await answered) answered = this.asked;
    await this.readItemsAgain();
    await this.followChosen();
  }

  private async readItemsAgain(): Promise<void> {
    const { applied } = this;
    const count = this.store.get().items.length;
    if (count === 0) return await this.readFirst();
    await this.load(async (isLatest) => {
      const limit = count > USUAL_PAGE && { limit: Math.min(count, LARGEST_PAGE) };
      let page = await this.options.read(applied, { offset: 0, ...limit });
      let items = page.items;
      // Whoever leaves a long list and comes back at once reads it one time, not twice side by side.
      for (let next = placeAfter(page, items.length); next && items.length < count && isLatest(); ) {
        const missing = Math.min(count - items.length, LARGEST_PAGE);
        page = await this.options.read(applied, { ...next, limit: missing });
        items = this.append(items, page.items);
        next = placeAfter(page, items.length);
      }
      return { items, page };
    });
  }

  private async followChosen(): Promise<void> {
    const { chosen, items } = this.store.get();
    const { chosenKey: key, options } = this;
    if (!chosen || !key || !options.find || items.includes(chosen)) return;
    const now = (await options.find(key)).items.find((item) => options.keyOf(item) === key);
    if (now && key === this.chosenKey) this.store.set({ chosen: now });
  }

  /** The button beside a failure. */
  async retry(): Promise<void> {
    if (this.store.get().items.length > 0) await this.telling(() => this.refresh());
    else await this.apply();
  }

  async loadMore(): Promise<void> {
    const { next } = this;
    if (next && !this.store.get().isBusy) await this.telling(() => this.readFrom(next));
  }

  /** The last item of the list brings the next ones, so that the keys lead on. */
  choose(item: Item | undefined): void {
    this.store.set({ chosen: item });
    if (item && item === this.store.get().items.at(-1)) void this.loadMore();
  }

  /** Shows an item as it is now. A new one comes first. */
  put(item: Item): void {
    const { keyOf } = this.options;
    const { items } = this.store.get();
    const isItem = (other: Item): boolean => keyOf(other) === keyOf(item);
    const isKnown = items.some(isItem);
    this.store.set({
      items: isKnown ? items.map((other) => (isItem(other) ? item : other)) : [item, ...items],
    });
  }

  /** Forgets its items: they may hold what no longer is. */
  clear(): void {
    this.generation += 1;
    this.next = undefined;
    this.store.set({ items: [], hasMore: false, isRead: false, chosen: undefined, isBusy: false, error: '' });
  }

  /** Nothing that is under way changes the list any more. */
  close(): void {
    clearTimeout(this.typing);
    this.generation += 1;
  }

  private setQuery(change: Partial<Query>): void {
    this.store.set({ query: { ...this.store.get().query, ...change }, error: '' });
  }

  /** One question at a time: what is typed while it is answered is asked for in one go. */
  private async followKeys(): Promise<void> {
    let asked: Query;
    do {
      asked = this.store.get().query;
      await this.apply();
    } while (asked !== this.store.get().query);
    this.following = undefined;
  }

  private async readFirst(): Promise<void> {
    const { firstItems: limit } = this.options;
    await this.readFrom({ offset: 0, ...(limit && { limit }) });
    if (limit) this.typing = setTimeout(() => void this.loadMore(), TYPING_PAUSE_MS);
  }

  private async readFrom(place: PagePlace): Promise<void> {
    const before = place.offset > 0 ? this.store.get().items : [];
    await this.load(async () => {
      const page = await this.options.read(this.applied, place);
      const items = this.append(before, page.items);
      return { items, page };
    });
  }

  /** What was written meanwhile has moved other items onto the next page. */
  private append(before: readonly Item[], added: readonly Item[]): readonly Item[] {
    const { keyOf } = this.options;
    const known = new Set(before.map(keyOf));
    return [...before, ...added.filter((item) => !known.has(keyOf(item)))];
  }

  private async load(
    work: (isLatest: () => boolean) => Promise<{ readonly items: readonly Item[]; readonly page: Found }>,
  ): Promise<void> {
    const generation = ++this.generation;
    const isLatest = (): boolean => generation === this.generation;
    this.store.set({ isBusy: true, error: '' });
    try {
      const { items, page } = await work(isLatest);
      if (!isLatest()) return;
      const { keyOf } = this.options;
      const { chosen } = this.store.get();
      const current = chosen && items.find((item) => keyOf(item) === keyOf(chosen));
      const next = placeAfter(page, items.length);
      this.next = next;
      this.answered = this.applied;
      this.store.set({
        items,
        hasMore: next !== undefined,
        page,
        isRead: true,
        selection: this.selection,
        chosen: current ?? chosen,
      });
    } catch (cause) {
      if (isLatest()) throw cause;
    } finally {
      if (isLatest()) this.store.set({ isBusy: false });
    }
  }

  private async telling(work: () => Promise<void>): Promise<boolean> {
    const before = this.generation;
    try {
      await work();
      return this.generation === before + 1;
    } catch (cause) {
      this.store.set({ error: formatDesktopFriendlyError(cause, this.options.failure) });
      return false;
    }
  }
}

function placeAfter<Item>(page: Page<Item>, count: number): PagePlace | undefined {
  if ('nextOffset' in page) return page.hasMore ? { offset: page.nextOffset } : undefined;
  const { nextCursor } = page;
  return nextCursor ? { offset: count, cursor: nextCursor } : undefined;
}
