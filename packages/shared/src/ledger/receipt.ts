/*
 * Compiles three receipt events into ledger rows: a stored value top-up, the voiding of a receipt,
 * and a receipt that pays open documents. Each compiler first throws on input it refuses, then
 * reduces the bill number to its source form, settles the remark and hands the event to the shared
 * row builders. Amounts come in positive and the signs are set here: money received is a positive
 * receipt and, where it pays a debt, a negative receivable flow; voiding turns both round.
 */
import { normalizeReceiptSourceBillNo } from '../documents/bill-number.ts';
import { getOrderUnpaid } from '../documents/totals.ts';
import { assertStoredValueSufficient } from '../finance/customer-assets.ts';
import {
  allocatePaymentToOrders,
  buildFinanceLinkedReceiptDisplayRemark,
  clampAllocationAmount,
  formatBoundedLinkedReferenceNo,
} from '../finance/payment-allocation.ts';
import { RETAIL_RECEIPT_DISABLED_MESSAGE } from '../finance/receipt-policy.ts';
import { safeSubtract } from '../money/amount.ts';
import {
  evaluateRetailTopUpEligibility,
  STORED_VALUE_METHOD,
  STORED_VALUE_TOP_UP,
} from '../retail/settlement.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';
import {
  allocationRows,
  arFlow,
  assetFlow,
  type DocumentAllocation,
  type LedgerEvent,
  receiptRow,
} from './event-rows.ts';
import { type CompiledLedger, type LedgerAllocationSummary, toPositiveMoneyAmount } from './rows.ts';

interface ReceiptFields {
  readonly customerName: string;
  readonly paymentMethod: string;
  readonly amount: number;
  readonly remark?: string | undefined;
}

export interface TopUpLedgerInput extends LedgerEvent, ReceiptFields {
  readonly walkIn: boolean;
}

export interface CancelReceiptLedgerInput extends Omit<LedgerEvent, 'billNo'>, ReceiptFields {
  readonly sourceBillNo: string;
  readonly receiptKind?: string | undefined;
  /** The reference type of the receipt that is voided. */
  readonly referenceType?: string | undefined;
  /** The voiding follows from that of the only sale that the receipt paid. */
  readonly automatic?: boolean | undefined;
  /**
   * The balance before the voiding; it is only looked at when the receipt was a top-up.
   */
  readonly storedValueBalance: number;
  /** The documents that still hold money of the receipt. */
  readonly deallocations: readonly DocumentAllocation[];
}

export interface LinkedReceiptOrder {
  readonly id: string;
  readonly orderTable: string;
  readonly billNo: string;
  /** A sale's final amount or an exchange's net amount. */
  readonly finalAmount: number;
  /** The paid amount, including earlier receipts that were linked to the document. */
  readonly effectivePaidAmount: number;
}

export interface LinkedReceiptLedgerInput extends LedgerEvent, ReceiptFields {
  readonly retailEnabled: boolean;
  /** In the order in which they are served. */
  readonly linkedOrders: readonly LinkedReceiptOrder[];
}

const AMOUNT_LABEL = '收款金额';
const { MANUAL_RECEIPT, MANUAL_RECEIPT_CANCELLATION, AUTO_RECEIPT_CANCELLATION } = REFERENCE_TYPES;

/** A top-up raises the customer's stored value; what the customer owes stays as it is. */
export function compileTopUpLedger(input: TopUpLedgerInput): Pick<CompiledLedger, 'receipt' | 'assetFlow'> {
  // The flag is fixed to true, so the real retail setting plays no part in this verdict; a caller
  // to whom it matters has to check it beforehand.
  const verdict = evaluateRetailTopUpEligibility({ ...input, retailEnabled: true });
  if (!verdict.ok) throw new Error(verdict.message);

  // `RCT-RC-1` becomes `RC-1`, the reference of both rows, while the receipt itself is still
  // numbered with the prefix.
  const event = { ...input, billNo: normalizeReceiptSourceBillNo(input.billNo) };
  // `||` and not `??`, so that a remark of blanks, which trims to an empty string, also gets the
  // default.
  const remark = input.remark?.trim() || `储值充值: ${input.customerName}`;
  return {
    receipt: receiptRow(event, 'create', {
      customerName: input.customerName,
      amount: verdict.amount,
      paymentMethod: input.paymentMethod,
      receiptKind: STORED_VALUE_TOP_UP,
      referenceType: MANUAL_RECEIPT,
      remark,
    }),
    assetFlow: assetFlow(event, {
      assetType: 'stored_value',
      flowType: 'grant',
      delta: verdict.amount,
      referenceType: MANUAL_RECEIPT,
      remark,
    }),
  };
}

/** The grant of a voided top-up isn't reversed here: it stops counting with the receipt that it names. */
export function compileCancelReceiptLedger(
  input: CancelReceiptLedgerInput,
): Pick<CompiledLedger, 'receipt' | 'arFlows' | 'assetFlows' | 'allocations'> {
  const { customerName, automatic } = input;
  // An absent reference type passes and is treated like a manual receipt.
  if (input.referenceType !== undefined && input.referenceType !== MANUAL_RECEIPT) {
    throw new Error('仅支持作废手动收款单');
  }
  const amount = toPositiveMoneyAmount(input.amount, AMOUNT_LABEL);
  const isTopUp = input.receiptKind === STORED_VALUE_TOP_UP;
  // The check gets what would be left: 100 - 100 = 0 passes, 99.99 - 100 = -0.01 throws. It keeps
  // a top-up from being voided once its money is spent.
  if (isTopUp) assertStoredValueSufficient(safeSubtract(input.storedValueBalance, amount));

  const event = { ...input, billNo: normalizeReceiptSourceBillNo(input.sourceBillNo) };
  const referenceType = automatic ? AUTO_RECEIPT_CANCELLATION : MANUAL_RECEIPT_CANCELLATION;
  const defaultRemark = isTopUp ? `充值作废: ${customerName}` : `作废收款单 ${event.billNo}`;
  const remark = input.remark?.trim() || defaultRemark;
  // Money going back is a negative receipt, while the receivable flow below is positive because
  // the customer owes the amount again.
  const receipt = receiptRow(event, 'cancel', {
    customerName,
    amount: -amount,
    paymentMethod: input.paymentMethod,
    receiptKind: isTopUp ? STORED_VALUE_TOP_UP : undefined,
    referenceType,
    remark,
  });
  // A top-up lowered no debt and paid no document, so there is nothing of the kind to give back.
  if (isTopUp) return { receipt, arFlows: [], assetFlows: [], allocations: [] };
  // In the automatic case `deallocations` is ignored even when it is filled; the debt is raised
  // all the same.
  return {
    receipt,
    arFlows: [arFlow(event, { flowType: 'receipt', amount, referenceType, remark })],
    assetFlows: [],
    allocations: automatic ? [] : allocationRows(event, 'cancel', input.deallocations),
  };
}

/**
 * The documents are served first, and those that took a share then decide the reference and the
 * default remark. The receivable falls by the full amount whatever they take: 200 against open
 * sums of 70 and 50 allocates 120 and still books -200.
 */
export function compileLinkedReceiptLedger(
  input: LinkedReceiptLedgerInput,
): Pick<CompiledLedger, 'receipt' | 'arFlows' | 'allocations' | 'allocationSummaries'> {
  if (input.retailEnabled) throw new Error(RETAIL_RECEIPT_DISABLED_MESSAGE);
  if (input.paymentMethod === STORED_VALUE_METHOD) throw new Error('储值方式不可用于挂账收款');

  const amount = toPositiveMoneyAmount(input.amount, AMOUNT_LABEL);
  const event = { ...input, billNo: normalizeReceiptSourceBillNo(input.billNo) };
  const allocationSummaries = allocateToOrders(input.linkedOrders, amount);
  const linkedBillNos = allocationSummaries.map(({ billNo }) => billNo);
  const remark = input.remark?.trim() || buildFinanceLinkedReceiptDisplayRemark(linkedBillNos);
  return {
    receipt: receiptRow(event, 'create', {
      customerName: input.customerName,
      amount,
      paymentMethod: input.paymentMethod,
      referenceType: MANUAL_RECEIPT,
      referenceNo: formatBoundedLinkedReferenceNo(linkedBillNos, event.billNo),
      remark,
    }),
    arFlows: [arFlow(event, { flowType: 'receipt', amount: -amount, referenceType: MANUAL_RECEIPT, remark })],
    allocations: allocationRows(
      event,
      'create',
      allocationSummaries.map((summary) => ({ ...summary, orderBillNo: summary.billNo })),
    ),
    allocationSummaries,
  };
}

/** Serves the documents in their order. What none of them takes stays on the customer's account. */
function allocateToOrders(orders: readonly LinkedReceiptOrder[], amount: number): LedgerAllocationSummary[] {
  // Paid documents stay in this list because the plan is matched to `orders` by position below;
  // filtering here would give a document its neighbour's share.
  const open = orders.map(({ id, billNo, finalAmount, effectivePaidAmount }) => ({
    id,
    billNo,
    unpaidAmount: getOrderUnpaid({ finalAmount, paidAmount: effectivePaidAmount }),
  }));
  const plan = allocatePaymentToOrders(open, amount);
  return orders.flatMap(({ id, orderTable, billNo, finalAmount, effectivePaidAmount }, index) => {
    const planned = plan[index]?.allocatedAmount ?? 0;
    // Measures the planned share against the final and paid amounts, which also yields the new
    // paid sum and status: 30 planned on 50 with nothing paid gives 30 and `partial`. A skipped
    // document leaves no summary and so no allocation row.
    const share = clampAllocationAmount(planned, effectivePaidAmount, finalAmount);
    if (share.shouldSkip) return [];
    const { clampedAmount: allocatedAmount, newPaidAmount: paidAmount, newStatus: status } = share;
    return [{ id, orderTable, billNo, allocatedAmount, paidAmount, status }];
  });
}
