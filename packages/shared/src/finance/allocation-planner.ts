/*
 * Works out how a settlement amount is spread over a partner's opening debt and open documents.
 * Automatic and selected settlements share one calculation: the opening debt takes its part first,
 * the rest goes to the documents from oldest to newest, and what is left over is reported as an
 * excess. The selected variant then reads that plan again to judge whether the choice can be
 * submitted and which documents got nothing. Sums are done in cents and turned into units on the
 * way out. Two small rules at the end decide which settlements may be allocated and which mode is
 * the default.
 */
import type { DateValue } from '../calendar/business-day.ts';
import { toCents } from '../money/amount.ts';
import { formatCurrencyFixed } from '../money/display.ts';
import { centsToUnit } from '../money/sql-amounts.ts';
import { STORED_VALUE_TOP_UP } from '../retail/settlement.ts';
import type { SettlementDirection } from '../tables/manifest-entries.ts';
import { openCents } from './arithmetic.ts';
import { toTimestampMs } from './ordering.ts';

export type SettlementAllocationMode = 'auto' | 'manual';
export type SettlementOrderTable = 'sales_orders' | 'sales_exchanges' | 'purchase_orders';

/** An open document that money can be allocated to. */
export interface SettlementCandidate {
  readonly id: string;
  readonly billNo: string;
  readonly orderTable: SettlementOrderTable;
  readonly documentType?: string | undefined;
  readonly billDate: DateValue;
  readonly createdAt: DateValue;
  readonly unpaidAmount: number;
}

export interface SettlementSelection {
  /**
   * Keys as settlementCandidateKey builds them. A repeated key, or one whose document has nothing
   * open any more, makes the selection stale.
   */
  readonly orderKeys: readonly string[];
  readonly includeOpeningDebt: boolean;
}

export interface SettlementAllocationLine {
  readonly id: string;
  readonly billNo: string;
  readonly orderTable: SettlementOrderTable;
  readonly documentType?: string;
  readonly allocatedAmount: number;
  readonly unpaidBefore: number;
  readonly unpaidAfter: number;
  readonly fullySettled: boolean;
}

/** The result of spreading an amount over the open documents. */
export interface DocumentAllocations {
  readonly allocations: readonly SettlementAllocationLine[];
  readonly allocatedDocsTotal: number;
  readonly fullySettledCount: number;
  readonly partiallySettledCount: number;
  /** The part of the amount that no document took. */
  readonly unallocatedExcess: number;
}

export interface SettlementAllocationPlan extends DocumentAllocations {
  readonly amount: number;
  readonly partnerBalance: number;
  readonly totalUnpaidDocs: number;
  /** The part of the balance that no open document explains. */
  readonly openingDebtRemaining: number;
  readonly coveredOpeningDebt: number;
  /** Negative when the partner ends up with an advance. */
  readonly projectedPartnerBalance: number;
}

export interface SelectedSettlementAllocationPlan extends SettlementAllocationPlan {
  readonly canSubmit: boolean;
  readonly error: string | null;
  readonly selectedUnpaidTotal: number;
  /**
   * Counted even when everything open is selected; it then raises no error and is simply the
   * advance.
   */
  readonly missingAmount: number;
  readonly allSelected: boolean;
  /** The selected documents that the amount didn't reach. */
  readonly zeroAllocationKeys: readonly string[];
}

export interface SettlementAllocationParams {
  readonly amount: number;
  /** What the partner owes in the direction of the settlement. */
  readonly partnerBalance: number;
  readonly candidates: readonly SettlementCandidate[];
}

export function settlementCandidateKey(row: {
  readonly orderTable: string;
  readonly billNo: string;
}): string {
  // The table is part of the key, so one bill number used in two tables gives two keys.
  return `${row.orderTable}:${row.billNo}`;
}

export interface FifoOrdered {
  readonly billNo: string;
  readonly billDate: DateValue;
  readonly createdAt: DateValue;
}

export function compareSettlementCandidatesFifo(left: FifoOrdered, right: FifoOrdered): number {
  // A later comparison decides when the earlier ones find no difference. Bill numbers compare as
  // text, and documents with equal dates and the same number in different tables keep the order
  // they were passed in.
  return (
    toTimestampMs(left.billDate) - toTimestampMs(right.billDate) ||
    toTimestampMs(left.createdAt) - toTimestampMs(right.createdAt) ||
    left.billNo.localeCompare(right.billNo)
  );
}

export function totalOpenCents(candidates: readonly SettlementCandidate[]): number {
  return candidates.reduce((sum, { unpaidAmount }) => sum + openCents(unpaidAmount), 0);
}

/** Spends an amount on documents in the order given, each up to what is open on it. */
export function allocateToDocuments(
  cents: number,
  candidates: readonly SettlementCandidate[],
): DocumentAllocations {
  const allocations: SettlementAllocationLine[] = [];
  // The caller below passes at least 0, since the covered opening debt is capped at the amount.
  // With 150 to spend on documents of 100 and 250, the first takes 100 and is settled, the second
  // takes 50 and keeps 200 open.
  let remaining = cents;
  for (const candidate of candidates) {
    if (remaining <= 0) break;
    const unpaid = openCents(candidate.unpaidAmount);
    // Without this, a document with nothing open would get a line of zero and count as fully
    // settled.
    if (unpaid === 0) continue;
    const allocated = Math.min(remaining, unpaid);
    remaining -= allocated;
    const { id, billNo, orderTable, documentType } = candidate;
    allocations.push({
      id,
      billNo,
      orderTable,
      ...(documentType && { documentType }),
      allocatedAmount: centsToUnit(allocated),
      unpaidBefore: centsToUnit(unpaid),
      unpaidAfter: centsToUnit(unpaid - allocated),
      fullySettled: allocated === unpaid,
    });
  }
  // A line exists only for a positive allocation, so those not fully settled are the partial ones.
  const fullySettledCount = allocations.filter(({ fullySettled }) => fullySettled).length;
  return {
    allocations,
    allocatedDocsTotal: centsToUnit(cents - remaining),
    fullySettledCount,
    partiallySettledCount: allocations.length - fullySettledCount,
    unallocatedExcess: centsToUnit(remaining),
  };
}

/** Opening debt is covered first, then the oldest documents. */
export function planAutoSettlementAllocation(params: SettlementAllocationParams): SettlementAllocationPlan {
  return planSettlementAllocation(params);
}

function planSettlementAllocation(
  params: SettlementAllocationParams,
  selection?: SettlementSelection,
): SettlementAllocationPlan {
  const amount = openCents(params.amount);
  // A negative amount counts as 0, but the balance keeps its sign because the partner may already
  // hold an advance: -20 less a receipt of 10 becomes -30.
  const balance = toCents(params.partnerBalance);
  const totalUnpaid = totalOpenCents(params.candidates);
  // Measured against all candidates, not just the selected ones, so that leaving a document out
  // doesn't turn its unpaid part into opening debt. A balance of 500 against 350 unpaid gives 150;
  // a balance below the unpaid total gives 0.
  const openingDebt = Math.max(0, balance - totalUnpaid);
  // Without a selection the comparison with false fails, so an automatic plan covers the opening
  // debt.
  const covered = selection?.includeOpeningDebt === false ? 0 : Math.min(amount, openingDebt);
  const selected = selection && new Set(selection.orderKeys);
  // The filter makes a new array, so sorting in place leaves the caller's candidates in their
  // order.
  const payable = params.candidates
    .filter((candidate) => !selected || selected.has(settlementCandidateKey(candidate)))
    .sort(compareSettlementCandidatesFifo);
  // openingDebtRemaining is the debt before this settlement and isn't reduced by
  // coveredOpeningDebt. Covered debt, allocated documents and excess add up to the amount.
  return {
    amount: centsToUnit(amount),
    partnerBalance: centsToUnit(balance),
    totalUnpaidDocs: centsToUnit(totalUnpaid),
    openingDebtRemaining: centsToUnit(openingDebt),
    coveredOpeningDebt: centsToUnit(covered),
    ...allocateToDocuments(amount - covered, payable),
    projectedPartnerBalance: centsToUnit(balance - amount),
  };
}

export function planSelectedSettlementAllocation(
  params: SettlementAllocationParams & { readonly selection: SettlementSelection },
): SelectedSettlementAllocationPlan {
  const { selection } = params;
  const plan = planSettlementAllocation(params, selection);
  const open = params.candidates.filter(({ unpaidAmount }) => toCents(unpaidAmount) > 0);
  const openKeys = new Set(open.map(settlementCandidateKey));
  const selectedKeys = new Set(selection.orderKeys);
  const selected = open.filter((candidate) => selectedKeys.has(settlementCandidateKey(candidate)));

  const amount = toCents(plan.amount);
  const openingDebt = toCents(plan.openingDebtRemaining);
  const selectedTotal = totalOpenCents(selected) + (selection.includeOpeningDebt ? openingDebt : 0);
  // An opening debt of 0 needn't be included, and with nothing open at all an empty selection
  // counts as complete, which lets the money in as an advance.
  const allSelected = selected.length === open.length && (openingDebt === 0 || selection.includeOpeningDebt);
  const missing = Math.max(0, amount - selectedTotal);

  // The set drops repeats, so a smaller size means that a key came twice.
  const isStale =
    selectedKeys.size < selection.orderKeys.length || selection.orderKeys.some((key) => !openKeys.has(key));
  // The shortage is waived once nothing is left to select. With 350 of documents and 150 of
  // opening debt, 600 passes when all of it is selected and leaves 100 over, but asks for 250 more
  // when the opening debt is left out.
  const error = selectionError({ amount, isStale, missing: allSelected ? 0 : missing });

  const allocatedKeys = new Set(plan.allocations.map(settlementCandidateKey));
  return {
    ...plan,
    canSubmit: error === null,
    error,
    selectedUnpaidTotal: centsToUnit(selectedTotal),
    missingAmount: centsToUnit(missing),
    allSelected,
    zeroAllocationKeys: selected
      .sort(compareSettlementCandidatesFifo)
      .map(settlementCandidateKey)
      .filter((key) => !allocatedKeys.has(key)),
  };
}

function selectionError(choice: {
  readonly amount: number;
  readonly isStale: boolean;
  readonly missing: number;
}): string | null {
  // The first failing check wins: a bad amount hides a stale selection, and a stale selection
  // hides a shortage, whose figure would rest on outdated keys.
  if (choice.amount <= 0) return '请先填写有效收付款金额';
  if (choice.isStale) return '所选单据已变化，请重新选单';
  if (choice.missing > 0)
    return `所选未结金额不足，还需选择 ${formatCurrencyFixed(centsToUnit(choice.missing))}`;
  return null;
}

/** Only receipts and payments entered by hand can be allocated; those written with a document settle that document. */
export function isAllocatableManualSettlement(params: {
  readonly direction: SettlementDirection;
  readonly referenceType?: string | null | undefined;
  readonly amount: number;
  readonly receiptKind?: string | null | undefined;
  readonly isCancelled: boolean;
}): boolean {
  if (params.isCancelled || toCents(params.amount) <= 0) return false;
  if (params.receiptKind === STORED_VALUE_TOP_UP) return false;
  // The reference type has to fit the direction, so a payment marked manual_receipt is refused.
  return params.referenceType === (params.direction === 'receipt' ? 'manual_receipt' : 'manual_payment');
}

export function resolveDefaultSettlementAllocationMode(params: {
  readonly hasHandoffOrders: boolean;
  readonly direction: SettlementDirection;
  readonly retailMode?: boolean | null | undefined;
}): SettlementAllocationMode {
  // Retail mode matters for receipts alone, and a null or absent flag counts as off.
  const isRetailReceipt = params.direction === 'receipt' && params.retailMode === true;
  return params.hasHandoffOrders || isRetailReceipt ? 'manual' : 'auto';
}
