/*
 * Reads the lines of the bills in scope with one query, groups them by bill number in memory and
 * adds up their costs.
 */
import type { Database } from '@marwinto/object-store';
import { resolveLineTotalCost } from '@marwinto/shared/cost';
import { safeAdd } from '@marwinto/shared/money';
import { activeLinesWhere, type DocumentScope } from './document-sums.ts';

/** The cost of each bill's goods, with an entry for every bill that has lines. */
export function readBillCosts(
  { storage }: Database,
  scope: DocumentScope,
  headers: string,
  details: string,
): ReadonlyMap<string, number> {
  const isOfScope = activeLinesWhere(headers, scope);
  // `details` becomes part of the SQL text itself, so it must be a fixed table name; the values of
  // the condition travel as parameters.
  const lines = storage.all<{
    billNo: string;
    quantity: number;
    totalCost: number | null;
    unitCost: number | null;
  }>(
    `select d.bill_no as billNo, d.quantity, d.total_cost as totalCost, d.unit_cost_snapshot as unitCost
    from ${details} d where ${isOfScope.sql}`,
    isOfScope.params,
  );
  const byBill = Map.groupBy(lines, ({ billNo }) => billNo);
  // A lookup of a bill without lines yields undefined, not 0.
  return new Map(
    Array.from(byBill, ([billNo, ofBill]) => [billNo, safeAdd(...ofBill.map(resolveLineTotalCost))]),
  );
}
