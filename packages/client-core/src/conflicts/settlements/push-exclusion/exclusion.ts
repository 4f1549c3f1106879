/*
 * Sifts the created and updated allocations of a push in place, and leaves its other changes as
 * they are. Rows are grouped by tenant and table, because the lookup of attached rows takes one of
 * each at a time.
 */
import type { AnyRow, ChangeSet, Database } from '@marwinto/object-store';
import { isSettledTable, keepAttached } from '../../../reads/index.ts';
import type { AllocationRow } from '../linked/index.ts';

/** Leaves allocations out of a push when their document, or its version, isn't here. They wait for another version. */
export function excludeOrphanSettlementLedgerRows(database: Database, changes: ChangeSet): void {
  const allocations = changes.settlement_allocations;
  if (!allocations) return;
  allocations.created = keepAnchored(database, allocations.created);
  allocations.updated = keepAnchored(database, allocations.updated);
}

function keepAnchored(database: Database, rows: readonly AnyRow[]): AnyRow[] {
  const byOrders = Map.groupBy(rows as readonly AllocationRow[], (row) =>
    JSON.stringify([row.tenant_id, row.order_table]),
  );
  const anchored = new Set<AnyRow>(
    [...byOrders.values()].flatMap((ofTable) => {
      const [{ tenant_id: tenantId, order_table: table } = { tenant_id: '', order_table: '' }] = ofTable;
      return isSettledTable(table) ? keepAttached({ database, tenantId }, table, ofTable) : [];
    }),
  );
  // Matches the row objects themselves, so the lookup has to hand back the same objects. Filtering
  // the input also keeps its order.
  return rows.filter((row) => anchored.has(row));
}
