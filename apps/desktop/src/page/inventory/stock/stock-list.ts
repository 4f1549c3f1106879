import type { StockOverviewProduct } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import { formatDesktopFriendlyError } from '../../controls/index.ts';
import { Store } from '../../state/index.ts';

/** As many as there are to see; who looks for others searches for them. */
export const MOST_PRODUCTS = 50;
/** More than most windows show. An answer takes as long as it is large, so a keystroke asks for no more than these. */
const FIRST_PRODUCTS = 20;
/** Who has stopped typing may want to see the others. */
const TYPING_PAUSE_MS = 150;

export interface StockListState {
  readonly keyword: string;
  readonly products: readonly StockOverviewProduct[];
  /** What the products were found for. */
  readonly loadedKeyword: string;
  readonly isRead: boolean;
  readonly isBusy: boolean;
  /** Why there is nothing to show. A search that fails leaves the list as it is. */
  readonly error: string;
}

/** The shop's goods and how many there are of each. */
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

  /** One search at a time: what is typed while it runs is searched for in one go. */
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
    // Without the others the first ones stay.
    this.timer = setTimeout(() => void this.refresh().catch(() => undefined), TYPING_PAUSE_MS);
  }

  /** Reads all that there is to see. Rejects when that fails. */
  async refresh(): Promise<void> {
    const { loadedKeyword, isBusy } = this.store.get();
    if (!isBusy) await this.read(loadedKeyword, MOST_PRODUCTS);
    // What was typed meanwhile.
    if (this.wanted !== undefined) await this.search();
  }

  /** Undefined while the list shows what is asked for. */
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

/** What fits while the search is still under way: the code, or the name of a colour or a size. */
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
