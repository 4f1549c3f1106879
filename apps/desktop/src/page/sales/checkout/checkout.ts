import type { SettledRetailCheckout, TillState } from '@marwinto/shared/bridge';
import { MAX_SALE_LINES, PREORDER_GONE, TOO_MANY_SALE_LINES } from '@marwinto/shared/documents';
import { isRetailBlockingErrorMessage } from '@marwinto/shared/retail';
import { account } from '../../account.ts';
import {
  BillModel,
  type CartLines,
  formatCartQuantityTotal,
  type PartnerEntry,
  PartnerQuotes,
  type PickerProduct,
  sumCartLineTotals,
  validateCartLinesForSubmit,
} from '../../bills/index.ts';
import { changesOf, FormRequestId, type ResumableForm, Store, subscribeAll } from '../../state/index.ts';
import { effectiveCustomer } from '../desk/customers.ts';
import type { SalesDesk } from '../desk/desk.ts';
import type { BillContent, CheckoutDraft, CheckoutState, SoldSummary } from './checkout-state.ts';
import {
  buildSaleInput,
  type CheckoutSettlement,
  EMPTY_PAYMENT,
  type PaymentDraft,
  settleCheckout,
} from './settlement.ts';

const UNCONFIRMED = '成交结果尚未确认';
const PAYING = '正在收银…';
export const NO_NEXT_BILL = '准备下一单失败';

/** The bill that is being sold, from its first line to the next bill. */
export class Checkout implements ResumableForm<CheckoutDraft> {
  readonly store: Store<CheckoutState>;
  readonly quotes: PartnerQuotes;
  readonly bill: BillModel;
  writeDown: () => Promise<void> = async () => undefined;
  private readonly desk: SalesDesk;
  /** What a refusal speaks of. The stock of the goods and what the customer owes are read anew meanwhile. */
  private readonly content = changesOf(this, () => JSON.stringify([this.typed, this.bill.prices]));
  private readonly requestId = new FormRequestId();
  /** The request whose sale has been told to the cashier: later news must not wipe what he has begun since. */
  private settledId = '';
  private closing: Promise<boolean> | undefined;
  /** Somebody has paid, and a price is still on its way. */
  private payment: Promise<boolean> | undefined;
  /** Under way, or the last one: whether its sale was recorded. */
  private submission: Promise<boolean> = Promise.resolve(true);

  constructor(desk: SalesDesk) {
    this.desk = desk;
    this.store = new Store<CheckoutState>({
      ...EMPTY_PAYMENT,
      paymentMethod: 'wechat',
      customer: null,
      customerPoints: null,
      preorder: null,
      requestId: this.requestId.current,
      reopening: '',
      isSubmitting: false,
      doing: PAYING,
      isUnsettled: false,
      sold: null,
      handedOver: null,
    });
    this.quotes = new PartnerQuotes(() => this.customer?.id, desk.setError);
    this.bill = new BillModel('sales', this.quotes, () => this.store.get().isSubmitting);
    desk.watch(() => {
      this.follow();
      // Nobody was known to sell them to when they were taken.
      this.bill.quoteLines('idle');
    });
  }

  private follow(): void {
    const till = this.desk.till.get();
    const { attempt, mergedGoods, recoveredRetail } = till;
    if (attempt?.completed) this.noteSale(attempt.input.requestId, attempt.billNo);
    if (recoveredRetail) this.noteConfirmed(recoveredRetail.confirmed);
    // What the server may have booked is asked for again as it was.
    if (!isPendingSale(till, this.store.get().requestId)) this.bill.followMerges(mergedGoods);
  }

  get customer(): PartnerEntry | undefined {
    return effectiveCustomer(this.desk.counter.get(), this.store.get().customer);
  }

  get isEmpty(): boolean {
    return this.bill.lines.length === 0;
  }

  /** What the cashier has said of the bill: other than the prices that may arrive for it. */
  private get typed(): string {
    const { requestId, discount, paid, paymentMethod, points, remark, businessDay } = this.store.get();
    const payment = { requestId, discount, paid, paymentMethod, points, remark, businessDay };
    return JSON.stringify([this.bill.edits, this.customer?.id, payment]);
  }

  get draft(): CheckoutDraft | null {
    const { customer, customerPoints, preorder, requestId, reopening, ...state } = this.store.get();
    const { discount, paid, paymentMethod, points, remark, businessDay } = state;
    const { lines } = this.bill;
    const isUntouched = this.isEmpty && !customer && !remark && !businessDay && discount === null;
    if (isUntouched && !reopening) return null;
    const payment = { discount, paid, paymentMethod, points, remark, businessDay };
    return { lines, customer, customerPoints, preorder, requestId, reopening, ...payment };
  }

  subscribe(listener: () => void): () => void {
    return subscribeAll([this.store, this.bill.store], listener);
  }

  /** Goes on with a draft that the program was ended over, unless it was sold before that. */
  resume({ lines, ...state }: CheckoutDraft): void {
    const { desk, bill } = this;
    this.store.set(state);
    bill.replace(lines);
    this.follow();
    if (this.isEmpty) return;
    desk.setStatus('上次没有提交的单据还在，请核对后继续');
    bill.quoteLines('idle', 'loading');
    void this.desk.readPoints(this);
    void this.releaseCutOffSale();
  }

  /** What was cut off before it was booked ties the bill to nothing: the cashier may change it before he pays again. */
  private async releaseCutOffSale(): Promise<void> {
    const { requestId } = this.store.get();
    const { attempt, pendingRetailList } = this.desk.till.get();
    const isOwn = attempt?.input.requestId === requestId && !attempt.completed;
    if (!isOwn || pendingRetailList.some((trade) => trade.clientRequestId === requestId)) return;
    // Without an answer the bill can still be paid as it was.
    await account.next(requestId).catch(() => undefined);
  }

  settle(): CheckoutSettlement {
    const state = this.store.get();
    return settleCheckout(state, sumCartLineTotals(this.bill.lines).grossAmount, {
      retail: this.desk.till.get().confirmedRetailMode,
      customer: this.customer,
      customerPoints: state.customerPoints,
      hasPendingSale: isPendingSale(this.desk.till.get(), state.requestId),
    });
  }

  change(payment: Partial<PaymentDraft>): void {
    if (!this.store.get().isSubmitting) this.store.set(payment);
  }

  /** The state to go back to when a scan was typed into one of the fields. */
  remember(): () => void {
    const { discount, paid, points, remark, businessDay } = this.store.get();
    const takeBack = this.bill.remember();
    return () => {
      this.store.set({ discount, paid, points, remark, businessDay });
      takeBack();
    };
  }

  handleCustomerChange(customer: PartnerEntry | null): void {
    if (this.store.get().isSubmitting) return;
    this.desk.clearMessages();
    this.store.set({ customer, customerPoints: null, points: null });
    void this.quotes.refreshQuotesForCustomer([this.bill]);
    void this.desk.readPoints(this);
  }

  /** Answers whether the product is on the bill. Its price follows. */
  async handleAddPosProduct(product: PickerProduct): Promise<boolean> {
    // What is taken once a bill is paid belongs to the next one, which may be held up again by then.
    do {
      if (this.payment && !(await this.payment)) return false;
      if (this.store.get().isSubmitting && !(await this.submission)) return false;
      if (!(await this.clearCompletedAttemptForNewBill())) return false;
    } while (this.payment || this.store.get().isSubmitting);
    const { lines } = this.bill;
    const isOnBill = lines.some(({ productId }) => productId === product.businessId);
    if (!isOnBill && lines.length >= MAX_SALE_LINES) {
      this.desk.refuse(TOO_MANY_SALE_LINES, this.content);
      return false;
    }
    this.desk.clearMessages();
    this.bill.add(product);
    return true;
  }

  async submitPosCheckout(): Promise<void> {
    const { quotes, bill } = this;
    // A printer or a list that hangs elsewhere in the workspace doesn't hold up the sale. The last sale does while it is
    // being booked: whoever has scanned goods since pays for them after it.
    if (this.store.get().isSubmitting && !bill.isExpecting) return;
    if (bill.isExpecting && !(await bill.wait())) return;
    if (this.payment) return;
    if (!quotes.isQuoting) return await this.book();
    this.payment = this.bookOncePriced().finally(() => {
      this.payment = undefined;
    });
    await this.payment;
  }

  /** Answers whether the counter is free for what is taken next. */
  private async bookOncePriced(): Promise<boolean> {
    if (!(await this.quotes.wait(() => this.typed))) return true;
    await this.book();
    return this.isEmpty;
  }

  private async book(): Promise<void> {
    const { desk, bill, customer } = this;
    if (!customer) return desk.refuse('请先选择客户', this.content);
    const problem = validateCartLinesForSubmit(bill.lines, undefined, { requiredCustomerId: customer.id });
    if (problem) return desk.refuse(problem, this.content);
    const settlement = this.settle();
    if (settlement.policy.confirmDisabled) return desk.refuse(whyBlocked(desk.till.get()), this.content);

    const { preorder, requestId, ...draft } = this.store.get();
    const input = buildSaleInput(requestId, customer.id, bill.lines, draft, settlement);
    const isPending = isPendingSale(desk.till.get(), requestId);
    // What may be booked already is sent again as it was.
    const isSentAgain = this.store.get().isUnsettled || isPending;
    if (!isPending) bill.noteSent();
    let packChange: string | null = null;
    this.store.set({ isUnsettled: false });
    const isDone = await this.hold(async () => {
      if (!isSentAgain && bill.countsPacks) packChange = (await bill.followPacks()).problem;
      if (packChange) return false;
      return await desk.run(
        UNCONFIRMED,
        async () => {
          await this.writeDown();
          if (preorder) {
            const { billNo } = await account.confirmPreorderSale(input, preorder.requestId);
            this.startAfresh();
            this.store.set({ handedOver: billNo });
            void desk.readPreorderCount();
            desk.setStatus(`预订单已核对成交（${billNo}）`);
            return;
          }
          const { billNo } = await account.submit(input);
          // The till has told it already, as a rule.
          this.noteSale(requestId, billNo);
          desk.readStockSoon();
          desk.setStatus('销售开单已记账并保存');
        },
        {
          onFailure: async (cause) => {
            const message = cause instanceof Error ? cause.message : '';
            // Its goods stay on the bill, as a sale like any other.
            if (message.includes(PREORDER_GONE)) this.releasePreorder();
            await desk.readAgain();
            await this.releaseCutOffSale();
            const isPending =
              isPendingSale(desk.till.get(), requestId) || isRetailBlockingErrorMessage(message);
            // The till may have told that the sale stands.
            const isUnsettled =
              this.settledId !== requestId && (isPending || desk.store.get().error === UNCONFIRMED);
            this.store.set({ isUnsettled });
          },
        },
      );
    });
    if (packChange) return desk.refuse(packChange, this.content);
    if (!isDone && !this.store.get().isUnsettled) desk.bindError(this.content);
  }

  /** Does something with the bill as a whole. What is scanned meanwhile comes after it. */
  async hold(work: () => Promise<boolean>, doing = PAYING): Promise<boolean> {
    if (this.store.get().isSubmitting) return false;
    this.store.set({ isSubmitting: true, doing });
    this.submission = work();
    const isDone = await this.submission;
    this.store.set({ isSubmitting: false });
    return isDone;
  }

  async startNextBill(): Promise<void> {
    await this.hold(() =>
      this.desk.run(NO_NEXT_BILL, async () => {
        const { attempt } = this.desk.till.get();
        await this.writeDown();
        if (attempt) await this.putAside(attempt.input.requestId);
        this.startAfresh();
      }),
    );
  }

  /** The last sale stays in sight until the next bill begins: with its first product, a preorder or a copy. */
  clearCompletedAttemptForNewBill(): Promise<boolean> {
    const { attempt } = this.desk.till.get();
    this.store.set({ handedOver: null });
    if (!attempt?.completed) return Promise.resolve(true);
    this.closing ??= this.closeAttempt(attempt.input.requestId).finally(() => {
      this.closing = undefined;
    });
    return this.closing;
  }

  private async closeAttempt(requestId: string): Promise<boolean> {
    const isDone = await this.desk.run(NO_NEXT_BILL, async () => {
      await this.writeDown();
      await this.putAside(requestId);
    });
    if (isDone && this.isEmpty) this.rotateRequestId();
    return isDone;
  }

  /** The last sale may be off the counter already, and only the answer lost. */
  private async putAside(requestId: string): Promise<void> {
    try {
      await account.next(requestId);
    } catch (cause) {
      await this.desk.readAgain();
      if (this.desk.till.get().attempt?.input.requestId === requestId) throw cause;
    }
  }

  private noteConfirmed(trades: readonly SettledRetailCheckout[]): void {
    for (const { clientRequestId, billNo } of trades) {
      if (clientRequestId) this.noteSale(clientRequestId, billNo);
    }
  }

  /** A sale whose answer got lost stands all the same: its bill must not be sold again. */
  private noteSale(requestId: string, billNo: string | undefined): void {
    const isOwn = requestId === this.store.get().requestId && requestId !== this.settledId;
    if (!isOwn) return;
    this.settledId = requestId;
    const sold = this.summarize(this.bill.takeOffBooked());
    const status = `销售开单已记账并保存${billNo ? `（单号 ${billNo}）` : ''}`;
    if (this.isEmpty) {
      this.clearDraft();
      this.store.set({ sold, preorder: null });
      this.desk.store.set({ error: '', status });
    } else {
      this.store.set({ ...EMPTY_PAYMENT, isUnsettled: false, preorder: null });
      this.rotateRequestId();
      this.desk.store.set({ error: '', status: `${status}，后加的商品还没有收款` });
    }
  }

  /** Another bill takes the place of this one, under a request of its own. */
  open({ lines, ...content }: BillContent): void {
    this.startAfresh();
    this.store.set(content);
    this.bill.replace(lines);
    void this.quotes.completeQuotes(this.bill);
    void this.desk.readPoints(this);
  }

  /** Everything on the bill is given up. What may have been sold keeps its request to itself. */
  startAfresh(): void {
    this.clearDraft();
    this.store.set({ preorder: null });
    this.rotateRequestId();
  }

  releasePreorder(): void {
    this.store.set({ preorder: null });
  }

  /** The next customer is somebody else: a name that stayed would get his debt. */
  private clearDraft(): void {
    this.store.set({ ...EMPTY_PAYMENT, customer: null, customerPoints: null, isUnsettled: false });
    this.bill.replace([]);
    this.quotes.forget();
  }

  private summarize(lines: CartLines): SoldSummary | null {
    const { customer } = this;
    if (lines.length === 0) return null;
    return { customer, text: `${lines.length} 款 · ${formatCartQuantityTotal(lines)}` };
  }

  private rotateRequestId(): void {
    this.store.set({ requestId: this.requestId.rotate(), sold: null, handedOver: null });
  }
}

function isPendingSale({ attempt, pendingRetailList }: TillState, requestId: string): boolean {
  const isUnderWay = attempt !== null && !attempt.completed && attempt.input.requestId === requestId;
  return isUnderWay || pendingRetailList.some((trade) => trade.clientRequestId === requestId);
}

function whyBlocked({ confirmedRetailMode }: TillState): string {
  return confirmedRetailMode === undefined ? '经营模式待确认，请联网同步后再试' : '储值余额不足';
}
