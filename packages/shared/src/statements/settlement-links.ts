import {
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
  resolvePaymentLinkedBillNos,
  resolveReceiptLinkedBillNos,
  tryBuildPaymentBillNo,
  tryBuildReceiptBillNo,
} from '../documents/bill-number.ts';
import type { SettlementBreakdown } from '../finance/allocation-ledger.ts';
import type { DocumentSettlementFactsInput, EmbeddedCashRow } from '../finance/settlement-facts.ts';
import type { StatementLinkedDocument } from './item.ts';

/** A receipt or a payment. */
export interface StatementMoneyRow {
  readonly id: string;
  readonly billNo: string;
  /** Negative when it takes money back. */
  readonly amount: number;
  readonly referenceType?: string | null;
  /** Several documents are separated by commas. */
  readonly referenceNo?: string | null;
  readonly remark?: string | null;
  readonly isDeleted?: boolean;
}

export type AllocationsBySource = ReadonlyMap<string, ReadonlyMap<string, number>>;

/** The settlements of a statement's documents, read from the settlement ledger. */
export interface StatementSettlements {
  /** By the number of the settled document. */
  readonly orderSettlementBreakdowns?: ReadonlyMap<string, SettlementBreakdown>;
  /** By bill number, the linked settlements that the header's paid amount already includes. */
  readonly headerBakedLinkedByBillNo: ReadonlyMap<string, number>;
  readonly settlementAllocationsBySource?: AllocationsBySource;
  /** The numbers of cancelled documents, also of those outside the statement's period. */
  readonly cancelledLinkedBillNos?: ReadonlySet<string>;
}

export interface SettlementLinkOptions {
  readonly cancelledLinkedBillNos?: ReadonlySet<string>;
  /** How much went to each document. */
  readonly allocationByBillNo?: ReadonlyMap<string, number>;
}

/** By the source's number, then by that of the document. */
export function indexSettlementAllocationsBySource(
  breakdowns: ReadonlyMap<string, SettlementBreakdown>,
): AllocationsBySource {
  const bySource = new Map<string, Map<string, number>>();
  for (const [orderBillNo, { linkedAllocations }] of breakdowns) {
    for (const { sourceBillNo, amount } of linkedAllocations) {
      const ofSource = bySource.get(sourceBillNo) ?? new Map<string, number>();
      bySource.set(sourceBillNo, ofSource.set(orderBillNo, amount));
    }
  }
  return bySource;
}

export function isEmbeddedReceipt(receipt: StatementMoneyRow, billNos: ReadonlySet<string>): boolean {
  return isEmbedded(receipt, billNos, tryBuildReceiptBillNo);
}

export function isEmbeddedPayment(payment: StatementMoneyRow, billNos: ReadonlySet<string>): boolean {
  return isEmbedded(payment, billNos, tryBuildPaymentBillNo);
}

/** Whether the money was written together with one of the documents, which then shows it. */
function isEmbedded(
  { billNo, referenceNo }: StatementMoneyRow,
  billNos: ReadonlySet<string>,
  billNoOf: typeof tryBuildReceiptBillNo,
): boolean {
  if (!referenceNo || !billNos.has(referenceNo)) return false;
  return billNo === billNoOf(referenceNo) || billNo === billNoOf(referenceNo, 'cancel');
}

/** Separates the money that the statement's documents show from the money that stands alone. */
export function splitEmbeddedMoney<Row extends StatementMoneyRow>(
  rows: readonly Row[],
  isPartOfDocument: (row: Row) => boolean,
): { readonly embedded: ReadonlyMap<string, readonly Row[]>; readonly standalone: readonly Row[] } {
  const live = rows.filter(({ isDeleted }) => !isDeleted);
  const embedded = live.filter(isPartOfDocument);
  return {
    embedded: Map.groupBy(embedded, ({ referenceNo }) => referenceNo ?? ''),
    standalone: live.filter((row) => !isPartOfDocument(row)),
  };
}

/** How a document is settled, in the form that its settlement facts are derived from. */
export function settlementOf(
  billNo: string,
  { orderSettlementBreakdowns, headerBakedLinkedByBillNo }: StatementSettlements,
  embedded: ReadonlyMap<string, readonly EmbeddedCashRow[]>,
): Partial<DocumentSettlementFactsInput> {
  return {
    embeddedCashRows: embedded.get(billNo) ?? [],
    linkedAllocations: orderSettlementBreakdowns?.get(billNo)?.linkedAllocations ?? [],
    headerBakedLinked: headerBakedLinkedByBillNo.get(billNo) ?? 0,
  };
}

export function receiptLinks({ billNo, referenceNo }: StatementMoneyRow): readonly string[] {
  return resolveReceiptLinkedBillNos(billNo, referenceNo);
}

export function paymentLinks({ billNo, referenceNo }: StatementMoneyRow): readonly string[] {
  return resolvePaymentLinkedBillNos(billNo, normalizePaymentSourceBillNo(billNo), referenceNo);
}

export function allocationsOfReceipt(
  { billNo }: StatementMoneyRow,
  bySource: AllocationsBySource | undefined,
): ReadonlyMap<string, number> | undefined {
  return bySource?.get(normalizeReceiptSourceBillNo(billNo));
}

export function allocationsOfPayment(
  { billNo }: StatementMoneyRow,
  bySource: AllocationsBySource | undefined,
): ReadonlyMap<string, number> | undefined {
  return bySource?.get(normalizePaymentSourceBillNo(billNo));
}

/** The documents that money has settled. Where allocations are known, what the row itself names doesn't count. */
export function buildLinkedSettlementDocuments(
  linkedBillNos: readonly string[],
  { allocationByBillNo, cancelledLinkedBillNos }: SettlementLinkOptions,
  labelOf: (billNo: string) => string,
): { readonly linkedDocuments: readonly StatementLinkedDocument[]; readonly hasOnlyCancelledLinks: boolean } {
  const candidates = new Set(allocationByBillNo?.size ? allocationByBillNo.keys() : linkedBillNos);
  const linkedDocuments = [...candidates]
    .filter((billNo) => !cancelledLinkedBillNos?.has(billNo))
    .map((billNo) => {
      const amount = allocationByBillNo?.get(billNo) ?? 0;
      return { billNo, label: labelOf(billNo), ...(amount > 0 && { amount }) };
    });
  return { linkedDocuments, hasOnlyCancelledLinks: candidates.size > 0 && linkedDocuments.length === 0 };
}

export function resolveLinkedSettlementDescription(
  linkedCount: number,
  hasOnlyCancelledLinks: boolean,
  remark: string | null | undefined,
  standaloneLabel: string,
): string {
  if (linkedCount > 0) return `关联 ${linkedCount} 笔单据`;
  return hasOnlyCancelledLinks ? '关联单据已作废' : remark || standaloneLabel;
}
