import type { StockOverviewProduct } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import { formatDesktopFriendlyError } from '../../controls/index.ts';
import { Store } from '../../state/index.ts';

/** The list shows no more products than these. Others are found by searching. */
export const MOST_PRODUCTS = 50;
/** More than most windows show. An answer takes as long as it is large, so a keystroke asks for no more than these. */
const FIRST_PRODUCTS = 20;
/** After this pause in typing the rest of the list is read. */
const TYPING_PAUSE_MS = 150;

export interface StockListState {
  readonly keyword: string;
  readonly products: readonly StockOverviewProduct[];
  /** The keyword that the products answer. */
  readonly loadedKeyword: string;
  readonly isRead: boolean;
  readonly isBusy: boolean;
  /** The error while there is nothing to show. A search that fails leaves the list as it is. */
  readonly error: string;
}

/** The shop's products with their stock. */
export class StockList {
  readonly store = new Store<StockListState>({
    keyword: '',
    products: [],
    loadedKeyword: '',
    isRead: false,
    isBusy: false,
    error: '',
  });
  private timer: ReturnType<typeof setTimeout> | undefined;

  type(keyword: string): void {
    this.store.set({ keyword });
    void this.search();
  }

  /** Sends one search at a time. All that is typed while it runs goes into the next one. */
  async search(): Promise<void> {
    clearTimeout(this.timer);
    if (this.store.get().isBusy) return;
    for (let next = this.wanted; next !== undefined; next = this.wanted) {
      const keyword = next;
      try {
        await this.read(keyword, FIRST_PRODUCTS);
      } catch (cause) {
        if (this.wanted !== keyword) continue;
        const error = formatDesktopFriendlyError(cause, '库存读取失败，请重试');
        this.store.set({ loadedKeyword: keyword, ...(!this.store.get().isRead && { error }) });
        return;
      }
    }
    if (this.store.get().products.length !== FIRST_PRODUCTS) return;
    // If the rest can't be read, the first products stay.
    this.timer = setTimeout(() => void this.refresh().catch(() => undefined), TYPING_PAUSE_MS);
  }

  /** Reads the whole list. Rejects on a failure. */
  async refresh(): Promise<void> {
    const { loadedKeyword, isBusy } = this.store.get();
    if (!isBusy) await this.read(loadedKeyword, MOST_PRODUCTS);
    // The keyword may have changed meanwhile.
    if (this.wanted !== undefined) await this.search();
  }

  /** The keyword to search for next; undefined while the list answers it. */
  private get wanted(): string | undefined {
    const { keyword, loadedKeyword, isRead } = this.store.get();
    const trimmed = keyword.trim();
    return isRead && trimmed === loadedKeyword ? undefined : trimmed;
  }

  private async read(keyword: string, limit: number): Promise<void> {
    this.store.set({ isBusy: true, error: '' });
    try {
      const products = await account.stockOverview(keyword, limit);
      this.store.set({ products, loadedKeyword: keyword, isRead: true });
    } finally {
      this.store.set({ isBusy: false });
    }
  }
}

/** Filters the shown products by code, colour or size while the search is still under way. */
export function filterStock(
  products: readonly StockOverviewProduct[],
  keyword: string,
): readonly StockOverviewProduct[] {
  const part = keyword.trim().toLowerCase();
  const fits = (name: string): boolean => name.toLowerCase().includes(part);
  return products.filter(
    ({ code, skus }) =>
      fits(code) || skus.some(({ colorName, sizeName }) => fits(colorName) || fits(sizeName)),
  );
}
