import type { OriginalSale, SalesBrowsePage, SalesBrowseRow } from '@marwinto/shared/bridge';
import { describeSalesOrderVoidLinkedReceiptsEffect } from '@marwinto/shared/finance';
import { formatAmountFixed } from '@marwinto/shared/money';
import { account } from '../../account.ts';
import type { PickerProduct } from '../../bills/index.ts';
import { PagedList, refreshRetailPendingOnError, Store } from '../../state/index.ts';
import type { SalesDesk } from '../desk/desk.ts';

/** What is to be done with the sale that was looked up. */
export type AfterSale = 'collect' | 'return' | 'exchange';

export interface SalesQuery {
  /** A day key; empty for today. */
  readonly day: string;
  readonly customerName: string;
  readonly hideVoided: boolean;
  /** The user's own sales of the day with their sums. */
  readonly isDayClose: boolean;
}

export interface SalesHistoryState {
  /** What the search field holds. */
  readonly text: string;
  /** The sale in hand. */
  readonly original: OriginalSale | undefined;
  readonly work: AfterSale;
  /** To collect; null for all that is open. */
  readonly amount: number | null;
  readonly pieces: number | null;
  readonly replacement: PickerProduct | null;
  /** The sale whose quote is on the screen and waits for a yes. */
  readonly awaiting: string;
}

type SalesPage = Omit<SalesBrowsePage, 'rows'> & { readonly items: readonly SalesBrowseRow[] };

const NO_WORK = { amount: null, pieces: null, replacement: null, awaiting: '' } as const;
const BILL_NO = /^[a-z]{2,}-?\d/i;

/** The recorded sales, and the work after one of them. */
export class SalesHistory {
  readonly list = new PagedList<SalesBrowseRow, SalesQuery, SalesPage>({
    query: { day: '', customerName: '', hideVoided: false, isDayClose: false },
    keyOf: ({ billNo }) => billNo,
    failure: '读取销售记录失败',
    read: async ({ day, customerName, hideVoided, isDayClose }, { offset }) => {
      const { rows, ...page } = await account.browse({
        day: day || this.desk.till.get().today,
        customerName,
        offset,
        dayClose: isDayClose,
        hideVoided: isDayClose || hideVoided,
      });
      return { ...page, items: rows };
    },
  });
  readonly store = new Store<SalesHistoryState>({
    ...NO_WORK,
    text: '',
    original: undefined,
    work: 'collect',
  });
  private readonly desk: SalesDesk;

  constructor(desk: SalesDesk) {
    this.desk = desk;
  }

  get original(): OriginalSale | undefined {
    return this.store.get().original;
  }

  /** Nothing is left to collect once the sale was paid or voided, whatever was chosen before. */
  get work(): AfterSale {
    const { work, original } = this.store.get();
    return work === 'collect' && !original?.settlementTarget ? 'return' : work;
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
    const trimmed = text.trim();
    this.store.set({ text: trimmed });
    if (BILL_NO.test(trimmed)) void this.lookup(trimmed);
    else this.list.narrow({ customerName: trimmed, isDayClose: false });
  }

  /** A day close counts the user's own sales, whoever they went to. */
  show(view: 'all' | 'valid' | 'close'): void {
    const isDayClose = view === 'close';
    this.list.narrow({ isDayClose, hideVoided: view === 'valid', ...(isDayClose && { customerName: '' }) });
  }

  async lookup(billNo: string): Promise<void> {
    if (await this.act(() => account.lookup(billNo))) this.takeInHand();
  }

  /** A sale has given way to its copy. */
  noteVoided(billNo: string): void {
    if (this.original?.billNo !== billNo) return;
    // It is shown as it was if it can't be read now.
    account.lookup(billNo).then(
      (original) => this.original?.billNo === billNo && this.store.set({ original }),
      () => undefined,
    );
  }

  /** What can be done first with the sale: its money, else its goods. */
  private takeInHand(): void {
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
    if (work === 'exchange' && !replacement) return this.desk.refuse('请选择换成的商品', this.store);
    const isQuoted = await this.act(() =>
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
  private async write(call: () => Promise<OriginalSale>, success: string): Promise<void> {
    if (!(await this.act(call, success))) return;
    this.takeInHand();
    this.desk.readStockSoon();
    await this.list.retry();
  }

  /** Asks for the sale or changes it; the answer is the sale as it is now. */
  private async act(call: () => Promise<OriginalSale>, success = ''): Promise<boolean> {
    const { desk } = this;
    return await desk.run(
      '销售操作失败',
      async () => {
        const original = await call();
        this.store.set({ original });
        const { warning, message } = original;
        if (warning) desk.setError(warning);
        else desk.setStatus(message || success);
      },
      { onFailure: refreshRetailPendingOnError },
    );
  }
}

/** The corner shows the next step by now, and the money still has to be counted. */
function moneyText(cash = 0): string {
  if (cash === 0) return '';
  return `，${cash < 0 ? '应退' : '应收'} ¥${formatAmountFixed(Math.abs(cash), { grouping: true })}`;
}
