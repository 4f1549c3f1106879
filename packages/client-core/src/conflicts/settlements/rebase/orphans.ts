/*
 * Finds pending allocations that name a version of a document which can no longer be found, and
 * groups them by document. Reading, grouping and the anchor check change nothing, so it can be
 * called again inside a write, narrowed to one document.
 */
import type { Database } from '@marwinto/object-store';
import type { SettlementOrderTable } from '@marwinto/shared/finance';
import { isSettledTable, loadSettlementHeaderAnchors } from '../../../reads/index.ts';
import { type AllocationRow, fetchActiveUnsyncedLedgerRows, type SettledOrder } from '../linked/index.ts';

/** Allocations that were made for versions of a document which are gone, in the order of those. */
export interface OrphanGroup extends SettledOrder {
  readonly table: SettlementOrderTable;
  readonly rows: readonly AllocationRow[];
}

export function collectOrphanUnsyncedLedgerRows(
  database: Database,
  order?: SettledOrder,
): { readonly scanned: number; readonly groups: readonly OrphanGroup[] } {
  const pending = fetchActiveUnsyncedLedgerRows(database, order);
  // Rows that name neither a sequence nor an event stand alone and can't lose their version. They
  // still count as scanned.
  const tied = pending.filter((row) => row.order_sequence !== null || row.order_event_id);
  const byOrder = Map.groupBy(tied, (row) =>
    JSON.stringify([row.order_table, row.tenant_id, row.order_bill_no]),
  );
  const groups = [...byOrder.values()].flatMap((ofOrder) => toOrphanGroup(database, ofOrder));
  return { scanned: pending.length, groups };
}

function toOrphanGroup(database: Database, ofOrder: readonly AllocationRow[]): OrphanGroup[] {
  const [first] = ofOrder;
  if (!first || !isSettledTable(first.order_table)) return [];
  const { order_table: table, tenant_id: tenantId, order_bill_no: billNo } = first;
  const eventIds = ofOrder.flatMap((row) => row.order_event_id || []);
  const anchors = loadSettlementHeaderAnchors(database, table, tenantId, eventIds, [billNo]);
  // A row is kept here unless its event leads to a header with its own bill number. Sequences 6, 4
  // and 5 come out as 4, 5 and 6, so that money is put back in the order in which it was given.
  const rows = ofOrder
    .filter((row) => anchors.get(row.order_event_id ?? '') !== billNo)
    .sort((one, other) => (one.order_sequence ?? 0) - (other.order_sequence ?? 0));
  return rows.length > 0 ? [{ table, tenantId, billNo, rows }] : [];
}
