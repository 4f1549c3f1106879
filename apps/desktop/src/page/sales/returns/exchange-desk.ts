import type { CustomerPoints, ExchangeInput, SettledRetailCheckout } from '@marwinto/shared/bridge';
import {
  calculateExchangePointsPlan,
  deriveSalesExchangeSettlementPolicy,
  type ExchangePointsPlan,
  evaluateSalesExchangeSettlementSubmitGuard,
  resolveSalesExchangeSubmitSettlement,
  type SalesExchangeSettlementPolicy,
} from '@marwinto/shared/finance';
import { isRetailBlockingErrorMessage, type SalesSettlementMethod } from '@marwinto/shared/retail';
import { account } from '../../account.ts';
import {
  BillModel,
  buildSaleLinesPayload,
  type CartLines,
  type PartnerEntry,
  PartnerQuotes,
  type PickerProduct,
  sumCartLineTotals,
  validateCartLinesForSubmit,
} from '../../bills/index.ts';
import { changesOf, FormRequestId, type ResumableForm, Store, subscribeAll } from '../../state/index.ts';
import { readSettlementMethod } from '../checkout/settlement.ts';
import { effectiveCustomer } from '../desk/customers.ts';
import type { SalesDesk } from '../desk/desk.ts';

export type ExchangeTarget = 'return' | 'exchange';

export interface ExchangeState {
  readonly customer: PartnerEntry | null;
  readonly customerPoints: CustomerPoints | null;
  /** The side that the next product goes to. */
  readonly target: ExchangeTarget;
  /** A magnitude; null until it is typed: the whole difference then. */
  readonly paid: number | null;
  /** It was typed for a refund, and says nothing of a difference that the customer pays. */
  readonly isPaidOut: boolean;
  readonly paymentMethod: SalesSettlementMethod;
  readonly remark: string;
  readonly isSubmitting: boolean;
  /** The server hasn't answered: the bill may stand. */
  readonly isUnsettled: boolean;
  /** The bill that was booked last, until the next one begins. */
  readonly booked: BookedExchange | null;
}

export interface BookedExchange extends Pick<ExchangeSettlement, 'paidAmount' | 'paymentMethod'> {
  readonly billNo: string;
}

export interface ExchangeSettlement {
  readonly returnTotal: number;
  readonly outTotal: number;
  readonly policy: SalesExchangeSettlementPolicy;
  /** Negative for a refund. */
  readonly paidAmount: number;
  readonly paymentMethod: SalesSettlementMethod;
}

/** What the cashier has put on both sides and typed, and the request that it is booked under. */
export interface ExchangeDraft
  extends Pick<
    ExchangeState,
    | 'customer'
    | 'customerPoints'
    | 'target'
    | 'paid'
    | 'isPaidOut'
    | 'paymentMethod'
    | 'remark'
    | 'isSubmitting'
  > {
  /** What comes back, then what goes out. */
  readonly lines: CartLines;
  readonly returnedCount: number;
  readonly requestId: string;
}

const EMPTY_FORM = {
  customer: null,
  customerPoints: null,
  target: 'return',
  paid: null,
  isPaidOut: false,
  remark: '',
  isUnsettled: false,
  booked: null,
} as const satisfies Partial<ExchangeState>;

/** Goods that come back without their old sale, and goods that go out for them. */
export class ExchangeDesk implements ResumableForm<ExchangeDraft> {
  readonly store = new Store<ExchangeState>({ ...EMPTY_FORM, paymentMethod: 'wechat', isSubmitting: false });
  readonly quotes: PartnerQuotes;
  readonly returned: BillModel;
  readonly given: BillModel;
  writeDown: () => Promise<void> = async () => undefined;
  private readonly desk: SalesDesk;
  /** What a refusal speaks of. The stock of the goods and what the customer owes are read anew meanwhile. */
  private readonly content = changesOf(this, () =>
    JSON.stringify([this.typed, this.returned.prices, this.given.prices]),
  );
  private readonly requestId = new FormRequestId();
  /** The money of the bill that is booked, or may be. */
  private sent: Omit<BookedExchange, 'billNo'> | undefined;
  private readonly readRecords: () => Promise<unknown>;

  /** Whoever lists the bills reads them again after a new one. */
  constructor(desk: SalesDesk, readRecords: () => Promise<unknown>) {
    this.desk = desk;
    this.readRecords = readRecords;
    this.quotes = new PartnerQuotes(() => this.customer?.id, desk.setError);
    const isLocked = (): boolean => this.store.get().isSubmitting;
    this.returned = new BillModel('salesReturn', this.quotes, isLocked);
    this.given = new BillModel('salesExchange', this.quotes, isLocked);
    desk.watch(() => this.follow());
  }

  private follow(): void {
    const { mergedGoods, recoveredRetail } = this.desk.till.get();
    if (recoveredRetail) this.noteConfirmed(recoveredRetail.confirmed);
    // What may be booked is sent again as it was.
    if (this.store.get().isUnsettled) return;
    for (const bill of [this.returned, this.given]) bill.followMerges(mergedGoods);
  }

  get customer(): PartnerEntry | undefined {
    return effectiveCustomer(this.desk.counter.get(), this.store.get().customer);
  }

  get isEmpty(): boolean {
    return this.returned.lines.length + this.given.lines.length === 0;
  }

  /** What the cashier has said of the bill: other than the prices that may arrive for it. */
  private get typed(): string {
    const { paid, paymentMethod, remark } = this.store.get();
    const form = { requestId: this.requestId.current, paid, paymentMethod, remark };
    return JSON.stringify([this.returned.edits, this.given.edits, this.customer?.id, form]);
  }

  get draft(): ExchangeDraft | null {
    const { customer, customerPoints, target, paid, isPaidOut, paymentMethod, remark, isSubmitting } =
      this.store.get();
    if (this.isEmpty && !customer && !remark && paid === null) return null;
    return {
      lines: [...this.returned.lines, ...this.given.lines],
      returnedCount: this.returned.lines.length,
      requestId: this.requestId.current,
      ...{ customer, customerPoints, target, paid, isPaidOut, paymentMethod, remark, isSubmitting },
    };
  }

  subscribe(listener: () => void): () => void {
    return subscribeAll([this.store, this.returned.store, this.given.store], listener);
  }

  /** Goes on with a form that the program was ended over. If that was while it was booked, sending it again tells. */
  resume({ lines, returnedCount, requestId, isSubmitting, ...state }: ExchangeDraft): void {
    const { desk } = this;
    this.requestId.resume(requestId);
    this.store.set({ ...state, isUnsettled: isSubmitting });
    this.returned.replace(lines.slice(0, returnedCount));
    this.given.replace(lines.slice(returnedCount));
    this.follow();
    if (this.isEmpty) return;
    if (isSubmitting) desk.setError('退换货单提交时程序中断，请原样再提交一次，不会重复入账');
    else desk.setStatus('上次没有提交的退换货单还在，请核对后继续');
    for (const bill of [this.returned, this.given]) bill.quoteLines('loading');
    void this.desk.readPoints(this);
  }

  billOf(target: ExchangeTarget): BillModel {
    return target === 'return' ? this.returned : this.given;
  }

  change(form: Partial<Pick<ExchangeState, 'target' | 'paid' | 'paymentMethod' | 'remark'>>): void {
    if (this.store.get().isSubmitting) return;
    this.store.set({ ...form, ...('paid' in form && { isPaidOut: this.settle().policy.netAmount < 0 }) });
  }

  remember(): () => void {
    const { paid, remark } = this.store.get();
    const lines = [this.returned.remember(), this.given.remember()];
    return () => {
      this.store.set({ paid, remark });
      for (const takeBack of lines) takeBack();
    };
  }

  handleAddExchangeProduct(product: PickerProduct, target: ExchangeTarget): boolean {
    if (this.store.get().isSubmitting) return false;
    this.desk.clearMessages();
    this.store.set({ booked: null });
    this.billOf(target).add(product);
    return true;
  }

  handleExchangeCustomerChange(customer: PartnerEntry | null): void {
    if (this.store.get().isSubmitting) return;
    this.desk.clearMessages();
    this.store.set({ customer, customerPoints: null, booked: null });
    void this.quotes.refreshQuotesForCustomer([this.returned, this.given]);
    void this.desk.readPoints(this);
  }

  settle(): ExchangeSettlement {
    const { paid, isPaidOut, paymentMethod } = this.store.get();
    const { customer, desk } = this;
    const returnTotal = sumCartLineTotals(this.returned.lines).grossAmount;
    const outTotal = sumCartLineTotals(this.given.lines).grossAmount;
    const policy = deriveSalesExchangeSettlementPolicy({
      retail: desk.till.get().confirmedRetailMode,
      everEnabled: false,
      outTotal,
      returnTotal,
      discount: '',
      paymentMethod,
      isWalkInRetail: customer?.isDefaultWalkIn ?? false,
      hasSource: false,
      pendingExchange: false,
      availableStoredValue: customer?.storedValueBalance,
    });
    const isTyped = paid !== null && isPaidOut === policy.netAmount < 0;
    const submitted = resolveSalesExchangeSubmitSettlement({
      policy,
      draftPaidAmount: isTyped ? paid : policy.netAmount,
      paymentMethod,
    });
    return {
      returnTotal,
      outTotal,
      policy,
      paidAmount: submitted.paidAmount,
      paymentMethod: readSettlementMethod(submitted.paymentMethod),
    };
  }

  /** Without an original sale only what goes out earns points. */
  pointsPlan(): ExchangePointsPlan | undefined {
    const { customerPoints } = this.store.get();
    if (!customerPoints) return undefined;
    return calculateExchangePointsPlan({
      rules: customerPoints.pointsSettings,
      hasOriginalOrder: false,
      walkIn: this.customer?.isDefaultWalkIn ?? true,
      returnPointsPlan: { pointsRefunded: 0, pointsClawedBack: 0 },
      effectivePointsEnabled: customerPoints.effectiveEnabled,
      outTotalAmount: sumCartLineTotals(this.given.lines).grossAmount,
      exchangeDiscountAmount: 0,
    });
  }

  buildExchangeInput(customerId: string): ExchangeInput {
    const { paidAmount, paymentMethod } = this.settle();
    const remark = this.store.get().remark.trim();
    return {
      customerId,
      returnItems: buildSaleLinesPayload(this.returned.lines),
      exchangeItems: buildSaleLinesPayload(this.given.lines),
      paidAmount,
      paymentMethod,
      clientRequestId: this.requestId.current,
      ...(remark && { remark }),
    };
  }

  async submitDualExchange(): Promise<void> {
    const { desk, quotes, returned, given } = this;
    if (this.store.get().isSubmitting) return;
    if (returned.isExpecting && !(await returned.wait())) return;
    if (quotes.isQuoting && !(await quotes.wait(() => this.typed))) return;
    const { customer } = this;
    const problem = customer ? this.findProblem(customer) : '请先选择客户';
    if (!customer || problem) return desk.refuse(problem ?? '', this.content);

    // What may be booked already is sent again as it was.
    const isSentAgain = this.store.get().isUnsettled;
    this.store.set({ isSubmitting: true, isUnsettled: false });
    for (const bill of isSentAgain ? [] : [returned, given]) {
      const change = bill.countsPacks ? (await bill.followPacks()).problem : null;
      if (!change) continue;
      this.store.set({ isSubmitting: false });
      return desk.refuse(change, this.content);
    }
    const isDone = await desk.write({
      write: async () => {
        await this.writeDown();
        return await account.createSalesExchange(this.buildExchangeInput(customer.id));
      },
      success: '销售退换货单已开具',
      failure: '退换货提交失败',
      onWritten: ({ billNo }) => {
        this.noteSent();
        this.noteBooked(billNo);
        desk.readStockSoon();
      },
      refresh: this.readRecords,
      conflict: {
        onReset: () => desk.startOver(this),
        onCreateNew: () => {
          this.requestId.rotate();
          void this.submitDualExchange();
        },
      },
      onFailure: (cause) => {
        const isUnsettled = cause instanceof Error && isRetailBlockingErrorMessage(cause.message);
        this.store.set({ isUnsettled });
        if (isUnsettled) this.noteSent();
      },
    });
    this.store.set({ isSubmitting: false });
    if (!isDone && !this.store.get().isUnsettled) desk.bindError(this.content);
  }

  private noteSent(): void {
    const { paidAmount, paymentMethod } = this.settle();
    this.sent = { paidAmount, paymentMethod };
    for (const bill of [this.returned, this.given]) bill.noteSent();
  }

  /** The form is empty by then, unless goods were taken since, and the money still has to be counted. */
  private noteBooked(billNo: string): void {
    const { paidAmount, paymentMethod } = this.sent ?? this.settle();
    const { customer } = this.store.get();
    for (const bill of [this.returned, this.given]) bill.takeOffBooked();
    if (this.isEmpty) this.reset();
    else {
      this.store.set({ ...EMPTY_FORM, customer });
      this.requestId.rotate();
    }
    this.store.set({ booked: { billNo, paidAmount, paymentMethod } });
  }

  /** No money changes hands for it any more. */
  noteVoided(billNo: string): void {
    if (this.store.get().booked?.billNo === billNo) this.store.set({ booked: null });
  }

  /** An empty form, whose bill is a new one. */
  reset(): void {
    this.store.set(EMPTY_FORM);
    this.returned.replace([]);
    this.given.replace([]);
    this.quotes.forget();
    this.requestId.rotate();
  }

  /** The server has booked the bill after all. */
  noteConfirmed(trades: readonly SettledRetailCheckout[]): void {
    const own = trades.find(({ clientRequestId }) => clientRequestId === this.requestId.current);
    if (!own) return;
    if (own.billNo) this.noteBooked(own.billNo);
    else this.reset();
    this.desk.store.set({ error: '', status: '销售退换货单已开具' });
  }

  private findProblem(customer: PartnerEntry): string | null {
    const options = { requiredCustomerId: customer.id };
    const { policy } = this.settle();
    const lines =
      validateCartLinesForSubmit(this.returned.lines, '请至少添加一个退回商品', options) ??
      (this.given.lines.length > 0
        ? validateCartLinesForSubmit(this.given.lines, '请至少添加一个换出商品', options)
        : null);
    if (lines) return lines;
    if (!policy.settlementBlocked) return null;
    const retail = this.desk.till.get().confirmedRetailMode;
    if (retail === undefined) return '经营模式待确认，请联网同步后再试';
    const notice = evaluateSalesExchangeSettlementSubmitGuard({
      retail,
      hasPricedSource: false,
      hasSource: false,
      isWalkInRetail: customer.isDefaultWalkIn,
      netAmount: policy.netAmount,
    });
    return notice?.message ?? '储值余额不足';
  }
}
