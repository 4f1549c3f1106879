/*
 * Works out what a customer owed before a sale, a receipt or an exchange, and after it.
 * calculateDocumentDebt chooses the flow tests by the request's kind, finds the flow that began
 * the document and takes its time as the cutoff. It sums the other flows up to there and then
 * applies the change that the request itself states. The remaining functions are the steps of that
 * path, also exported singly, and the closing line of a sale's payment. Nothing is kept between
 * calls.
 */
import { normalizeReceiptSourceBillNo } from '../documents/bill-number.ts';
import { referenceFamilyOf } from '../documents/effect-rules.ts';
import { safeAdd, safeSubtract } from '../money/amount.ts';
import { retailSettlementAmounts } from '../retail/settlement.ts';
import { isDefaultCustomer } from '../tenant/walk-in-customer.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';
import {
  calculateRestatedPartnerBalance,
  type PartnerFlow,
  toDebtSnapshotDate,
  toDebtSnapshotNumber,
} from './partner-period.ts';
import type { SignedArAmount } from './signed-balance.ts';

/**
 * A ticket states what its customer owed before the document and after it. What the document itself changed comes
 * from the document as it was made, never from its flows: those also hold what was paid or cancelled since.
 */

export { toDebtSnapshotDate, toDebtSnapshotNumber };

export interface DebtFlow extends PartnerFlow {
  /**
   * The value 'receivable' lets a sale's flow serve as its beginning whatever its amount.
   */
  readonly flowType?: string | null | undefined;
}

type OwnFlowTest = (flow: DebtFlow, billNo: string) => boolean;
type OnDuplicate = (count: number) => void;

interface DocumentRequest {
  readonly billNo: string;
  /** Stands in for the time of the document's first flow. */
  readonly fallbackCutoff?: Date | undefined;
}

export interface SalesOrderDebtRequest extends DocumentRequest {
  readonly kind: 'sales_order';
  /** What the sale added to the customer's debt when it was made. */
  readonly openingArDelta: number;
}

export interface ReceiptDebtRequest extends DocumentRequest {
  readonly kind: 'receipt';
  /**
   * Subtracted from the debt, so a positive amount lowers it.
   */
  readonly amount: number;
}

export interface SalesExchangeDebtRequest extends DocumentRequest {
  readonly kind: 'sales_exchange';
  readonly netAmount: SignedArAmount;
  readonly paidAmount: SignedArAmount;
  readonly paymentMethod?: string | null | undefined;
}

/**
 * `kind` selects both the entry in DOCUMENT_FLOWS and the branch in calculateDocumentDebt; a new
 * kind needs one of each.
 */
export type DocumentDebtRequest = SalesOrderDebtRequest | ReceiptDebtRequest | SalesExchangeDebtRequest;

/** Callbacks that report missing and repeated flows of a document. The result doesn't depend on them. */
export interface DocumentDebtDiagnostics {
  readonly onDuplicate?: OnDuplicate | undefined;
  readonly onMissing?: (() => void) | undefined;
}

/** Positive: the customer owes the shop. */
export interface DocumentDebtSnapshot {
  readonly previousDebt: number;
  readonly totalDebt: number;
  /** The exchange's net amount less what was paid for it. */
  readonly currentBalance?: number;
}

export interface SalesExchangeDebtSnapshot extends DocumentDebtSnapshot {
  readonly currentBalance: number;
}

/**
 * The `never` members keep change and debt from appearing together; an object with neither means
 * that nothing is printed.
 */
export type SalesOrderPrintSettlement =
  | { readonly changeDue: number; readonly debtAmount?: never }
  | { readonly debtAmount: number; readonly changeDue?: never }
  | { readonly changeDue?: never; readonly debtAmount?: never };

/**
 * The cancelling types are included, so that an exchange's later cancellation is recognized as its
 * own flow and kept out of the debt before it.
 */
export const SALES_EXCHANGE_AR_TYPES: ReadonlySet<string> = new Set([
  REFERENCE_TYPES.SALES_EXCHANGE_IN,
  REFERENCE_TYPES.SALES_EXCHANGE_OUT,
  REFERENCE_TYPES.SALES_EXCHANGE_IN_CANCEL,
  REFERENCE_TYPES.SALES_EXCHANGE_OUT_CANCEL,
]);

/** No account is shown for the walk-in customer. */
export function isWalkInCustomerPhone(phone: string | null | undefined): boolean {
  return !!phone && isDefaultCustomer(phone);
}

/**
 * Compares families, so a cancellation of the sale is its own flow as well, while a `sales_return`
 * is not. The number has to match exactly.
 */
export function isSalesOrderOwnDocumentFlow(flow: DebtFlow, billNo: string): boolean {
  return flow.referenceNo === billNo && referenceFamilyOf(flow.referenceType) === REFERENCE_TYPES.SALES;
}

/**
 * Both numbers are normalized, since flows may carry a prefixed form: `RCT-CAN-RC-1` and `RC-1`
 * name the same receipt.
 */
export function isReceiptOwnDocumentFlow(flow: DebtFlow, billNo: string): boolean {
  return (
    referenceFamilyOf(flow.referenceType) === REFERENCE_TYPES.MANUAL_RECEIPT &&
    normalizeReceiptSourceBillNo(flow.referenceNo) === normalizeReceiptSourceBillNo(billNo)
  );
}

export function isSalesExchangeOwnDocumentFlow(flow: DebtFlow, billNo: string): boolean {
  return flow.referenceNo === billNo && SALES_EXCHANGE_AR_TYPES.has(flow.referenceType ?? '');
}

/** The flow with which a document began. An undated one comes first. */
export function findEarliestArAnchor<Flow extends DebtFlow>({
  flows,
  matches,
  onDuplicate,
}: {
  readonly flows: readonly Flow[];
  readonly matches: (flow: Flow) => boolean;
  readonly onDuplicate?: OnDuplicate | undefined;
}): Flow | undefined {
  const candidates = flows.filter((flow) => matches(flow));
  if (candidates.length > 1) onDuplicate?.(candidates.length);
  // An undated flow gets time 0 and so sorts ahead of later dates.
  const timeOf = ({ occurredAt }: Flow) => toDebtSnapshotDate(occurredAt)?.getTime() ?? 0;
  // Sorts a copy and is stable, so of several flows with the same time the first in the input
  // wins. Without candidates the result is undefined.
  return candidates.toSorted((left, right) => timeOf(left) - timeOf(right))[0];
}

const anchorFinder =
  (matches: OwnFlowTest) =>
  <Flow extends DebtFlow>(
    flows: readonly Flow[],
    billNo: string,
    onDuplicate?: OnDuplicate,
  ): Flow | undefined =>
    findEarliestArAnchor({ flows, matches: (flow) => matches(flow, billNo), onDuplicate });

/**
 * Narrower than isSalesOrderOwnDocumentFlow: a cancellation belongs to the sale but must not mark
 * its beginning, or an earlier-dated one would move the cutoff. A `sales` flow that isn't
 * 'receivable' needs a positive amount.
 */
export const findSalesOrderAnchor = anchorFinder(
  ({ referenceNo, referenceType, flowType, amount }, billNo) =>
    referenceNo === billNo &&
    referenceType === REFERENCE_TYPES.SALES &&
    (flowType === 'receivable' || toDebtSnapshotNumber(amount) > 0),
);
/**
 * Uses the full own-flow test, so a receipt's cancellation can be the anchor if it is the
 * earliest.
 */
export const findReceiptAnchor = anchorFinder(isReceiptOwnDocumentFlow);
export const findSalesExchangeAnchor = anchorFinder(isSalesExchangeOwnDocumentFlow);

export function calculatePreviousDebtBeforeCutoff<Flow extends DebtFlow>({
  flows,
  cutoff,
  isOwnDocumentFlow,
}: {
  readonly flows: readonly Flow[];
  readonly cutoff: Date | undefined;
  readonly isOwnDocumentFlow: (flow: Flow) => boolean;
}): number {
  if (!cutoff) throw new Error('Missing document balance cutoff');
  // Own flows are removed whatever their date. A cancellation of -100 dated before the cutoff
  // would otherwise lower the previous debt by 100.
  const others = flows.filter((flow) => !isOwnDocumentFlow(flow));
  return calculateRestatedPartnerBalance(others, 'customer', { before: cutoff });
}

/**
 * `satisfies` makes the compiler demand an entry for every request kind.
 */
const DOCUMENT_FLOWS = {
  sales_order: { isOwn: isSalesOrderOwnDocumentFlow, findAnchor: findSalesOrderAnchor },
  receipt: { isOwn: isReceiptOwnDocumentFlow, findAnchor: findReceiptAnchor },
  sales_exchange: { isOwn: isSalesExchangeOwnDocumentFlow, findAnchor: findSalesExchangeAnchor },
} as const satisfies Readonly<
  Record<DocumentDebtRequest['kind'], { isOwn: OwnFlowTest; findAnchor: typeof findReceiptAnchor }>
>;

/** `flows` are those of the one customer, in any order. */
export function calculateDocumentDebt(
  flows: readonly DebtFlow[],
  request: DocumentDebtRequest,
  { onDuplicate, onMissing }: DocumentDebtDiagnostics = {},
): DocumentDebtSnapshot {
  const { isOwn, findAnchor } = DOCUMENT_FLOWS[request.kind];
  const anchor = findAnchor(flows, request.billNo, onDuplicate);
  // Reported only if no flow was found; an anchor without a date just leads to the fallback below.
  if (!anchor) onMissing?.();
  // The cutoff is the anchor's time, or the fallback if there is none. With neither, the call
  // throws, so no ticket gets a debt without a point in time.
  const previousDebt = calculatePreviousDebtBeforeCutoff({
    flows,
    cutoff: toDebtSnapshotDate(anchor?.occurredAt) ?? request.fallbackCutoff,
    isOwnDocumentFlow: (flow) => isOwn(flow, request.billNo),
  });
  switch (request.kind) {
    case 'sales_order':
      return { previousDebt, totalDebt: computeOrderTotalDebt(previousDebt, request.openingArDelta) };
    case 'receipt':
      return { previousDebt, totalDebt: computeReceiptTotalDebt(previousDebt, request.amount) };
    case 'sales_exchange':
      return buildSalesExchangeDebtFromSnapshot({ ...request, previousDebt });
  }
}

export function computeOrderTotalDebt(previousDebt: number, openingArDelta: number): number {
  return safeAdd(previousDebt, openingArDelta);
}

export function computeReceiptTotalDebt(previousDebt: number, receiptAmount: number): number {
  // A debt of 500 and a receipt of 50 leave 450; a receipt above the debt gives a negative result,
  // which is credit.
  return safeSubtract(previousDebt, receiptAmount);
}

export function computeSalesExchangeCurrentBalance(
  netAmount: SignedArAmount,
  paidAmount: SignedArAmount,
): number {
  // Ignores the payment method, unlike the total debt: net 50 and paid 30 give 20 however it was
  // paid.
  return safeSubtract(toDebtSnapshotNumber(netAmount), toDebtSnapshotNumber(paidAmount));
}

export function buildSalesExchangeDebtFromSnapshot({
  previousDebt,
  netAmount,
  paidAmount,
  paymentMethod,
}: { readonly previousDebt: number } & Pick<
  SalesExchangeDebtRequest,
  'netAmount' | 'paidAmount' | 'paymentMethod'
>): SalesExchangeDebtSnapshot {
  // The settlement rules decide how much of the exchange reaches the debt. That share depends on
  // the payment method and may differ from `currentBalance`, so the two must not be swapped.
  const { arDelta } = retailSettlementAmounts(
    toDebtSnapshotNumber(netAmount),
    toDebtSnapshotNumber(paidAmount),
    paymentMethod,
  );
  return {
    previousDebt,
    currentBalance: computeSalesExchangeCurrentBalance(netAmount, paidAmount),
    totalDebt: safeAdd(previousDebt, arDelta),
  };
}

/** The last line of a sale's payment: the change, what stays open, or nothing. */
export function resolveSalesOrderPrintSettlement({
  finalAmount,
  paidAmount,
  orderUnpaid,
}: {
  readonly finalAmount: number;
  readonly paidAmount: number;
  readonly orderUnpaid: number;
}): SalesOrderPrintSettlement {
  // A total of 0 or less never yields change, even if something was paid; such a sale falls
  // through to the unpaid amount.
  if (finalAmount > 0 && paidAmount > finalAmount) {
    return { changeDue: safeSubtract(paidAmount, finalAmount) };
  }
  // The unpaid amount is passed on with its sign: 100 with 30 paid gives 70, and 0 with 10 paid
  // gives -10.
  return orderUnpaid === 0 ? {} : { debtAmount: orderUnpaid };
}
