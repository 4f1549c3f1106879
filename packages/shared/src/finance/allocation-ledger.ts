import { safeAdd } from '../money/amount.ts';
import { centsToUnit } from '../money/sql-amounts.ts';
import type { SettlementDirection } from '../tables/manifest-entries.ts';
import { readCents } from './arithmetic.ts';

/**
 * How much of a receipt, payment or return credit was applied to which document. A row with an order sequence is
 * baked into the paid amount of that version of the document's header; one without stands in this ledger alone.
 */
export interface SettlementLedgerRow {
  readonly sourceBillNo: string;
  readonly orderTable: string;
  readonly orderBillNo: string;
  /** Absent: counts for either direction. */
  readonly direction?: string | null | undefined;
  /** Negative when it takes an allocation back. */
  readonly amount?: number | string | null | undefined;
  readonly orderSequence?: number | null | undefined;
  readonly sourceType?: string | null | undefined;
  readonly isDeleted?: boolean | null | undefined;
}

/** What one source pays of one document. */
export interface LinkedAllocation {
  readonly sourceBillNo: string;
  readonly amount: number;
  readonly kind: SettlementDirection;
  readonly sourceType?: string;
  /** The part that no header includes; absent when there is none. */
  readonly decoupledAmount?: number;
  /** Present when no header includes any of it. */
  readonly orderSequence?: null;
}

export interface SettlementBreakdown {
  readonly linkedAllocations: readonly LinkedAllocation[];
  readonly linkedTotal: number;
}

/** Reversed sources count too: the header's paid amount still includes them. */
export function sumHeaderBakedLinked(
  rows: readonly SettlementLedgerRow[],
  kind: SettlementDirection,
): number {
  return centsToUnit(sumCents(activeRowsForKind(rows, kind).filter(isHeaderBaked)));
}

export function sumHeaderBakedLinkedByOrder({
  ledgerRows,
  kind,
}: {
  readonly ledgerRows: readonly SettlementLedgerRow[];
  readonly kind: SettlementDirection;
}): Map<string, number> {
  return mapByOrder(ledgerRows, (rows) => sumHeaderBakedLinked(rows, kind));
}

/** `rows` are those of one document. */
export function buildSettlementBreakdownFromLedger(
  rows: readonly SettlementLedgerRow[],
  kind: SettlementDirection,
  { cancelledSources }: { readonly cancelledSources?: ReadonlySet<string> | undefined } = {},
): SettlementBreakdown {
  const counted = activeRowsForKind(rows, kind).filter(
    ({ sourceBillNo }) => !cancelledSources?.has(sourceBillNo),
  );
  const linkedAllocations = [...Map.groupBy(counted, ({ sourceBillNo }) => sourceBillNo)]
    .map(([sourceBillNo, rowsOfSource]) => linkedAllocation(sourceBillNo, rowsOfSource, kind))
    .filter(({ amount }) => amount > 0);
  return { linkedAllocations, linkedTotal: safeAdd(...linkedAllocations.map(({ amount }) => amount)) };
}

export function buildSettlementBreakdownsFromRows({
  ledgerRows,
  kind,
  cancelledSources,
}: {
  readonly ledgerRows: readonly SettlementLedgerRow[];
  readonly kind: SettlementDirection;
  readonly cancelledSources?: ReadonlySet<string> | undefined;
}): Map<string, SettlementBreakdown> {
  return mapByOrder(ledgerRows, (rows) =>
    buildSettlementBreakdownFromLedger(rows, kind, { cancelledSources }),
  );
}

/** What the rows leave allocated of one source, whatever their direction and document. */
export function netLinkedAllocationFromLedger(
  rows: readonly SettlementLedgerRow[],
  sourceBillNo: string,
): number {
  const own = rows.filter((row) => !row.isDeleted && row.sourceBillNo === sourceBillNo);
  return centsToUnit(Math.max(0, sumCents(own)));
}

/** The sale that a receipt was only ever allocated to, as long as it still pays something of it. */
export function resolveExclusiveReceiptSale(
  rows: readonly SettlementLedgerRow[],
  sourceBillNo: string,
): string | undefined {
  const own = rows.filter(
    (row) => !row.isDeleted && row.sourceBillNo === sourceBillNo && row.direction === 'receipt',
  );
  const [first] = own;
  if (first?.orderTable !== 'sales_orders') return undefined;
  const isExclusive = own.every(
    ({ orderTable, orderBillNo }) => orderTable === first.orderTable && orderBillNo === first.orderBillNo,
  );
  return isExclusive && sumCents(own) > 0 ? first.orderBillNo : undefined;
}

/** Rows that stand in the ledger alone come first. */
function activeRowsForKind(
  rows: readonly SettlementLedgerRow[],
  kind: SettlementDirection,
): SettlementLedgerRow[] {
  return rows
    .filter(({ isDeleted, direction }) => !isDeleted && (!direction || direction === kind))
    .toSorted((left, right) => (left.orderSequence ?? 0) - (right.orderSequence ?? 0));
}

function isHeaderBaked({ orderSequence }: SettlementLedgerRow): boolean {
  return typeof orderSequence === 'number';
}

function sumCents(rows: readonly SettlementLedgerRow[]): number {
  return rows.reduce((sum, { amount }) => sum + readCents(amount), 0);
}

function linkedAllocation(
  sourceBillNo: string,
  rows: readonly SettlementLedgerRow[],
  kind: SettlementDirection,
): LinkedAllocation {
  const decoupled = rows.filter((row) => !isHeaderBaked(row));
  const sourceType = rows.find((row) => row.sourceType != null)?.sourceType;
  return {
    sourceBillNo,
    amount: centsToUnit(sumCents(rows)),
    kind,
    ...(sourceType && { sourceType }),
    ...(decoupled.length > 0 && { decoupledAmount: centsToUnit(sumCents(decoupled)) }),
    ...(decoupled.length === rows.length && { orderSequence: null }),
  };
}

function mapByOrder<Result>(
  rows: readonly SettlementLedgerRow[],
  resultOf: (rowsOfOrder: readonly SettlementLedgerRow[]) => Result,
): Map<string, Result> {
  const results = new Map<string, Result>();
  for (const [orderBillNo, rowsOfOrder] of Map.groupBy(rows, (row) => row.orderBillNo)) {
    results.set(orderBillNo, resultOf(rowsOfOrder));
  }
  return results;
}
