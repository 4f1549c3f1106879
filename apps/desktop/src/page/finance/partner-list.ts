import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { account } from '../account.ts';
import { formatDesktopFriendlyError } from '../controls/index.ts';
import { Store } from '../state/index.ts';

export interface PartnerListState {
  readonly keyword: string;
  /** What was searched for; without it the workspace's own list is shown. */
  readonly found: Found | undefined;
  readonly isBusy: boolean;
  readonly error: string;
}

interface Found {
  readonly query: string;
  readonly limit: number;
  readonly partners: readonly AdminPartnerItem[];
}

const TYPING_PAUSE_MS = 150;
const FIRST_LIMIT = 50;
/** Each further page is that much longer, so that thousands take a few steps. */
const GROWTH = 4;

/** Customers or suppliers to take money from or to pay. */
export class PartnerList {
  readonly store = new Store<PartnerListState>({ keyword: '', found: undefined, isBusy: false, error: '' });
  private readonly partnerType: PartnerType;
  private turn = 0;
  private typing: ReturnType<typeof setTimeout> | undefined;

  constructor(partnerType: PartnerType) {
    this.partnerType = partnerType;
  }

  get query(): string {
    return this.store.get().keyword.trim();
  }

  /** What is listed answers what is typed. */
  get isSettled(): boolean {
    return this.query === (this.store.get().found?.query ?? '');
  }

  type(keyword: string): void {
    this.store.set({ keyword });
    clearTimeout(this.typing);
    this.typing = setTimeout(() => void this.search(), TYPING_PAUSE_MS);
  }

  /** Answers the partners that the text finds at once, without a pause for typing. */
  async search(limit = FIRST_LIMIT): Promise<readonly AdminPartnerItem[]> {
    clearTimeout(this.typing);
    const turn = ++this.turn;
    const { query } = this;
    if (!query && limit === FIRST_LIMIT) {
      this.store.set({ found: undefined, isBusy: false, error: '' });
      return [];
    }
    this.store.set({ isBusy: true, error: '' });
    try {
      const { partners } = await account.searchPartners(this.partnerType, query, { limit });
      if (turn !== this.turn) return [];
      this.store.set({ found: { query, limit, partners }, isBusy: false });
      return partners;
    } catch (cause) {
      const kind = this.partnerType === 'customer' ? '客户' : '供应商';
      const error = formatDesktopFriendlyError(cause, `${kind}查询失败，请重试`);
      if (turn === this.turn) this.store.set({ isBusy: false, error });
      return [];
    }
  }

  loadMore(): void {
    void this.search((this.store.get().found?.limit ?? FIRST_LIMIT) * GROWTH);
  }

  /** After money was booked the balances are others. */
  refresh(): void {
    const { found } = this.store.get();
    if (found) void this.search(found.limit);
  }

  /** A full page may not be the last one. */
  hasMore(shown: number): boolean {
    return shown >= (this.store.get().found?.limit ?? FIRST_LIMIT);
  }
}
