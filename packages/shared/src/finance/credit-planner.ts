/*
 * Plans how money is spread over a partner's unpaid documents, without writing anything. One plan
 * spends a single return credit, another links unallocated sources to open documents, and the
 * reconciliation summary explains a balance that differs from the unpaid total. Amounts are turned
 * into cents for the arithmetic and go out through centsToUnit. The backfill plan and the summary
 * share backfillCap, so the amount reported as reconcilable follows the same limit as the plan.
 */
import type { DateValue } from '../calendar/business-day.ts';
import { toCents } from '../money/amount.ts';
import { centsToUnit } from '../money/sql-amounts.ts';
import { STORED_VALUE_TOP_UP } from '../retail/settlement.ts';
import {
  allocateToDocuments,
  compareSettlementCandidatesFifo,
  type DocumentAllocations,
  type FifoOrdered,
  type SettlementCandidate,
  type SettlementOrderTable,
  totalOpenCents,
} from './allocation-planner.ts';
import { openCents } from './arithmetic.ts';

export interface ReturnCreditAllocationPlan extends DocumentAllocations {
  readonly creditAmount: number;
  readonly totalUnpaidDocs: number;
}

/** Money or credit on a partner's account that can be allocated to documents. */
export interface SettlementSource {
  readonly billNo: string;
  /** The bill number by which allocation rows name the source. */
  readonly sourceBillNo: string;
  readonly billDate: DateValue;
  readonly createdAt: DateValue;
  readonly amount: number;
  readonly allocatedAmount: number;
  readonly receiptKind?: string | null | undefined;
  /** The document that the source should settle first. */
  readonly preferredOrderBillNo?: string | null | undefined;
}

export interface BackfillSettlementStep {
  readonly sourceBillNo: string;
  readonly orderId: string;
  readonly orderBillNo: string;
  readonly orderTable: SettlementOrderTable;
  readonly documentType?: string;
  readonly amount: number;
  /**
   * Whether this step brought the document's unpaid amount to 0, counting the earlier steps of the
   * same plan.
   */
  readonly fullySettled: boolean;
}

export interface BackfillSettlementPlan {
  /** The unpaid total of the open documents less what the partner owes: the most that may be allocated. */
  readonly cap: number;
  readonly totalUnallocatedSources: number;
  readonly totalUnpaidDocs: number;
  readonly totalAllocated: number;
  readonly settledOrderCount: number;
  readonly steps: readonly BackfillSettlementStep[];
}

/** Why a partner's balance differs from the unpaid total of the open documents. */
export interface PartnerBalanceReconciliationSummary {
  readonly partnerBalance: number;
  readonly totalUnpaidDocs: number;
  readonly hasGap: boolean;
  readonly gapAmount: number;
  readonly openingDebtPart: number;
  readonly unallocatedSourcePart: number;
  readonly otherCreditOrReturnPart: number;
  readonly reconcilableAmount: number;
}

/** The document that the return was made against comes first, then the oldest. */
export function planReturnCreditAllocation(params: {
  readonly creditAmount: number;
  readonly preferredOrderBillNo?: string | null | undefined;
  readonly candidates: readonly SettlementCandidate[];
}): ReturnCreditAllocationPlan {
  const credit = openCents(params.creditAmount);
  // After trimming, a blank bill number matches nothing, so the order is then purely oldest first.
  const preferredBillNo = params.preferredOrderBillNo?.trim();
  const isPreferred = ({ billNo }: SettlementCandidate) => !!preferredBillNo && billNo === preferredBillNo;
  const preferred = params.candidates.filter(isPreferred);
  // filter returns a new array, so sorting it below leaves the caller's candidates in their order.
  const others = params.candidates.filter((candidate) => !isPreferred(candidate));
  return {
    creditAmount: centsToUnit(credit),
    totalUnpaidDocs: centsToUnit(totalOpenCents(params.candidates)),
    ...allocateToDocuments(credit, [...preferred, ...others.sort(compareSettlementCandidatesFifo)]),
  };
}

/**
 * Working state of one plan run: remaining is in cents and shrinks as amounts are linked, while
 * item stays untouched.
 */
interface Remainder<Item> {
  readonly item: Item;
  remaining: number;
}

/** Links money that was never allocated to unpaid documents, the oldest source to the oldest document. */
export function planBackfillSettlementAllocations(params: {
  readonly partnerBalance: number;
  readonly sources: readonly SettlementSource[];
  readonly candidates: readonly SettlementCandidate[];
}): BackfillSettlementPlan {
  const documents = openItems(params.candidates, ({ unpaidAmount }) => toCents(unpaidAmount));
  const sources = openItems(params.sources, unallocatedCents);
  const totalUnpaid = sumRemaining(documents);
  const totalUnallocated = sumRemaining(sources);
  const cap = backfillCap(toCents(params.partnerBalance), totalUnpaid);

  const steps: BackfillSettlementStep[] = [];
  // Both limits bind: with a cap of 30 and 20 unallocated, at most 20 is linked.
  const budget = Math.min(cap, totalUnallocated);
  let left = budget;
  const link = (source: Remainder<SettlementSource>, document: Remainder<SettlementCandidate>): void => {
    const amount = Math.min(left, source.remaining, document.remaining);
    // Zero comes up when the budget is used up or the document was already settled as a source's
    // preferred one; no step is recorded then.
    if (amount === 0) return;
    left -= amount;
    source.remaining -= amount;
    document.remaining -= amount;
    // Comes after the subtraction, because backfillStep reads document.remaining to tell whether
    // the document is settled.
    steps.push(backfillStep(source.item, document, amount));
  };

  // Holds the same Remainder objects as the documents array, so a payment made through a preferred
  // bill number is seen by the oldest-first pass too.
  const documentByBillNo = new Map(documents.map((document) => [document.item.billNo, document]));
  let oldest = 0;
  for (const source of sources) {
    const preferredBillNo = source.item.preferredOrderBillNo?.trim();
    const preferred = preferredBillNo ? documentByBillNo.get(preferredBillNo) : undefined;
    if (preferred) link(source, preferred);
    // Each pass uses up the budget, the source or the document, so the loop ends. A document
    // settled earlier gives a link of 0 and is just stepped over; a partly paid one stays at
    // oldest for the next source.
    while (left > 0 && source.remaining > 0) {
      const document = documents[oldest];
      if (!document) break;
      link(source, document);
      if (document.remaining === 0) oldest += 1;
    }
  }
  return {
    cap: centsToUnit(cap),
    totalUnallocatedSources: centsToUnit(totalUnallocated),
    totalUnpaidDocs: centsToUnit(totalUnpaid),
    totalAllocated: centsToUnit(budget - left),
    settledOrderCount: documents.filter(({ remaining }) => remaining === 0).length,
    steps,
  };
}

/** Oldest first, without those that have nothing left. */
function openItems<Item extends FifoOrdered>(
  items: readonly Item[],
  remainingCents: (item: Item) => number,
): Remainder<Item>[] {
  return items
    .map((item) => ({ item, remaining: remainingCents(item) }))
    .filter(({ remaining }) => remaining > 0)
    .sort((left, right) => compareSettlementCandidatesFifo(left.item, right.item));
}

function unallocatedCents({ receiptKind, amount, allocatedAmount }: SettlementSource): number {
  // A stored value top-up has nothing to allocate, so openItems drops it. An over-allocated source
  // comes out negative and is dropped too, 100 less 120 giving -20.
  return receiptKind === STORED_VALUE_TOP_UP ? 0 : toCents(amount) - openCents(allocatedAmount);
}

function sumRemaining(items: readonly Remainder<unknown>[]): number {
  return items.reduce((sum, { remaining }) => sum + remaining, 0);
}

function backfillStep(
  { sourceBillNo }: SettlementSource,
  { item, remaining }: Remainder<SettlementCandidate>,
  amount: number,
): BackfillSettlementStep {
  return {
    sourceBillNo,
    orderId: item.id,
    orderBillNo: item.billNo,
    orderTable: item.orderTable,
    ...(item.documentType && { documentType: item.documentType }),
    amount: centsToUnit(amount),
    fullySettled: remaining === 0,
  };
}

/**
 * What the documents show beyond the debt in the balance: 80 unpaid with a balance of 50 leaves
 * 30. A negative balance counts as 0, so the cap is then the full 80.
 */
function backfillCap(balance: number, totalUnpaid: number): number {
  return Math.max(0, totalUnpaid - Math.max(0, balance));
}

/**
 * With a balance of 50, 80 unpaid and 20 unallocated, the gap is -30: 20 is put down to the
 * sources, 10 to other credit or returns, and 20 is reconcilable. A positive gap goes wholly to
 * openingDebtPart.
 */
export function buildPartnerBalanceReconciliationSummary(params: {
  readonly partnerBalance: number;
  readonly totalUnpaidDocs: number;
  readonly totalUnallocatedSources: number;
}): PartnerBalanceReconciliationSummary {
  const balance = toCents(params.partnerBalance);
  const unpaid = openCents(params.totalUnpaidDocs);
  const unallocated = openCents(params.totalUnallocatedSources);
  const gap = balance - unpaid;
  const deficit = Math.max(0, -gap);
  const fromSources = Math.min(unallocated, deficit);
  return {
    partnerBalance: centsToUnit(balance),
    totalUnpaidDocs: centsToUnit(unpaid),
    hasGap: gap !== 0,
    gapAmount: centsToUnit(gap),
    openingDebtPart: centsToUnit(Math.max(0, gap)),
    unallocatedSourcePart: centsToUnit(fromSources),
    otherCreditOrReturnPart: centsToUnit(deficit - fromSources),
    reconcilableAmount: centsToUnit(Math.min(unallocated, backfillCap(balance, unpaid))),
  };
}
