import type { CatalogView, OriginalSale, SalesBrowseFilter, SalesBrowsePage } from '@marwinto/shared/bridge';
import { describeSalesOrderVoidLinkedReceiptsEffect } from '@marwinto/shared/finance';
import { formatAmountFixed } from '@marwinto/shared/money';
import { account } from '../../account.ts';
import { Store } from '../../state/index.ts';
import type { PickerProduct } from '../bill-lines/index.ts';
import type { Desk } from '../desk/desk.ts';

/** What is to be done with the sale that was looked up. */
export type AfterSale = 'collect' | 'return' | 'exchange';

export interface SalesHistoryState {
  /** What the search field holds. */
  readonly query: string;
  /** A day key; empty for today. */
  readonly day: string;
  readonly customerName: string;
  readonly hideVoided: boolean;
  /** The user's own sales of the day with their sums. */
  readonly isDayClose: boolean;
  readonly page: SalesBrowsePage | null;
  readonly work: AfterSale;
  /** To collect; null for all that is open. */
  readonly amount: number | null;
  readonly pieces: number | null;
  readonly replacement: PickerProduct | null;
  /** The sale whose quote is on the screen and waits for a yes. */
  readonly awaiting: string;
}

const NO_WORK = { amount: null, pieces: null, replacement: null, awaiting: '' } as const;
const BILL_NO = /^[a-z]{2,}-?\d/i;

/** The recorded sales, and the work after one of them. */
export class SalesHistory {
  readonly store = new Store<SalesHistoryState>({
    ...NO_WORK,
    query: '',
    day: '',
    customerName: '',
    hideVoided: false,
    isDayClose: false,
    page: null,
    work: 'collect',
  });
  private readonly desk: Desk;
  private lastFilter: SalesBrowseFilter | undefined;

  constructor(desk: Desk) {
    this.desk = desk;
    this.takeInHand();
  }

  get original(): OriginalSale | undefined {
    return this.desk.view.original;
  }

  /** Nothing is left to collect once the sale was paid or voided, whatever was chosen before. */
  get work(): AfterSale {
    const { work } = this.store.get();
    return work === 'collect' && !this.original?.settlementTarget ? 'return' : work;
  }

  change(work: Partial<Pick<SalesHistoryState, 'work' | 'amount' | 'pieces' | 'replacement'>>): void {
    // Another quantity or product needs another quote.
    this.store.set({ ...work, awaiting: '' });
  }

  remember(): () => void {
    const { amount, pieces } = this.store.get();
    return () => this.store.set({ amount, pieces });
  }

  /** A bill number opens its sale, anything else is a customer. */
  search(text: string): void {
    const query = text.trim();
    this.store.set({ query });
    if (BILL_NO.test(query)) void this.lookup(query);
    else {
      this.store.set({ customerName: query, isDayClose: false });
      void this.runBrowse(0);
    }
  }

  /** A page of the day's sales; a day close counts the user's own ones, whoever they went to. */
  async runBrowse(offset: number, dayClose = false, hideVoided = this.store.get().hideVoided): Promise<void> {
    this.store.set({ isDayClose: dayClose, hideVoided, ...(dayClose && { customerName: '' }) });
    const { page } = this.store.get();
    const filter = this.ask(offset);
    await this.desk.runPendingAction(async () => {
      const answer = await account.browse(filter);
      if (this.lastFilter === filter && answer.salesPage) {
        this.store.set({ page: offset > 0 && page ? appendPage(page, answer.salesPage) : answer.salesPage });
      }
      return answer;
    });
  }

  /** Sales were made or changed since: the same list again, as long as it was, while the user goes on. */
  async refresh(): Promise<void> {
    const length = this.store.get().page?.rows.length ?? 0;
    const filter = this.ask(0);
    try {
      let { salesPage: page } = await account.browse(filter);
      while (page?.hasMore && page.rows.length < length) {
        const { salesPage: next } = await account.browse({ ...filter, offset: page.nextOffset });
        if (!next) break;
        page = appendPage(page, next);
      }
      if (page && this.lastFilter === filter) this.store.set({ page });
    } catch (cause) {
      this.desk.fail(cause, '刷新销售记录失败');
    }
  }

  /** Only the answer to the last question is shown. */
  private ask(offset: number): SalesBrowseFilter {
    const { day, customerName, isDayClose, hideVoided } = this.store.get();
    this.lastFilter = {
      day: day || this.desk.view.today,
      customerName,
      offset,
      dayClose: isDayClose,
      hideVoided: isDayClose || hideVoided,
    };
    return this.lastFilter;
  }

  loadMore(): void {
    const { page, isDayClose } = this.store.get();
    if (page?.hasMore) void this.runBrowse(page.nextOffset, isDayClose);
  }

  async lookup(billNo: string): Promise<void> {
    const isFound = await this.desk.runPendingAction(() => account.lookup(billNo));
    if (isFound) this.takeInHand();
  }

  /** What can be done first with the sale: its money, else its goods. */
  takeInHand(): void {
    this.store.set({ ...NO_WORK, work: this.original?.settlementTarget ? 'collect' : 'return' });
  }

  async void(sale: OriginalSale): Promise<void> {
    const { successMessage } = describeSalesOrderVoidLinkedReceiptsEffect(sale.voidLinkedReceipts);
    await this.write(() => account.voidSale(sale.billNo), successMessage);
  }

  async voidReceipt(sale: OriginalSale, receiptNo: string): Promise<void> {
    await this.write(() => account.voidReceipt(sale.billNo, receiptNo), '收款已作废');
  }

  /** The corner: collects, or asks for a quote, or does what the quote says. */
  async submit(): Promise<void> {
    const { original, desk, work } = this;
    const { awaiting } = this.store.get();
    if (!original || desk.isBusy) return;
    if (work === 'collect') await this.collect(original);
    else if (awaiting === original.billNo) await this.confirm(original);
    else await this.preview(original);
  }

  private async collect({ billNo, settlementTarget }: OriginalSale): Promise<void> {
    if (!settlementTarget) return;
    const { expectedUnpaid } = settlementTarget;
    const amount = this.store.get().amount ?? expectedUnpaid;
    await this.write(() => account.collect(billNo, { amount, expectedUnpaid }), '收款已记账');
  }

  private async preview({ billNo, returnQuantity }: OriginalSale): Promise<void> {
    const { work } = this;
    const { pieces, replacement } = this.store.get();
    const quantity = pieces ?? returnQuantity;
    if (work === 'exchange' && !replacement) return this.desk.setError('请选择换成的商品');
    const isQuoted = await this.desk.runPendingAction(() =>
      work === 'exchange' && replacement
        ? account.previewExchange(billNo, { quantity, productId: replacement.businessId })
        : account.previewReturn(billNo, quantity),
    );
    if (isQuoted) this.store.set({ awaiting: billNo });
  }

  private async confirm(sale: OriginalSale): Promise<void> {
    const { billNo, returnQuantity: expectedRemaining, exchangeQuote, returnQuote } = sale;
    this.store.set({ awaiting: '' });
    if (this.work === 'exchange' && exchangeQuote) {
      const { productId, skuId, unitPrice, cash, quantity } = exchangeQuote;
      const confirmed = { productId, skuId, unitPrice, cash, quantity, expectedRemaining };
      await this.write(() => account.exchange(billNo, confirmed), `换货已完成${moneyText(cash)}`);
    } else if (returnQuote) {
      await this.write(
        () => account.returnSale(billNo, returnQuote.quantity, expectedRemaining),
        `退货已完成${moneyText(returnQuote.cash)}`,
      );
    }
  }

  /** The sale is another one afterwards: what was typed for it is done. */
  private async write(call: () => Promise<CatalogView>, success: string): Promise<void> {
    if (!(await this.desk.runPendingAction(call, success))) return;
    this.takeInHand();
    await this.refresh();
  }
}

/** The corner shows the next step by now, and the money still has to be counted. */
function moneyText(cash = 0): string {
  if (cash === 0) return '';
  return `，${cash < 0 ? '应退' : '应收'} ¥${formatAmountFixed(Math.abs(cash), { grouping: true })}`;
}

function appendPage(page: SalesBrowsePage, next: SalesBrowsePage): SalesBrowsePage {
  const known = new Set(page.rows.map(({ billNo }) => billNo));
  return { ...next, rows: [...page.rows, ...next.rows.filter(({ billNo }) => !known.has(billNo))] };
}
