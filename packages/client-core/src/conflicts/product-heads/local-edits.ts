import type { AnyRow } from '@marwinto/object-store';
import type { SyncRecord } from '@marwinto/shared/sync';
import { lastModifiedOf, type ProductTable } from './election.ts';

/** The columns that belong to a row itself, and are never carried to another. */
const LINEAGE_COLUMNS: ReadonlySet<string> = new Set([
  '_status',
  '_changed',
  'id',
  'tenant_id',
  'business_id',
  'sequence',
  'event_type',
  'event_id',
  'prev_event_id',
  'is_latest',
  'created_at',
  'last_modified',
  'effective_at',
]);

const TABLE_LINEAGE_COLUMNS: Partial<Record<ProductTable, ReadonlySet<string>>> = {
  product_skus: new Set(['product_id', 'is_pack_price']),
};

/** The values that a row got here and the server hasn't seen. */
export function readLocalEdits(table: ProductTable, row: Readonly<AnyRow>): SyncRecord {
  const changed = row._status === 'created' ? Object.keys(row) : row._changed.split(',').filter(Boolean);
  return Object.fromEntries(
    changed
      .filter((name) => !LINEAGE_COLUMNS.has(name) && !TABLE_LINEAGE_COLUMNS[table]?.has(name))
      .filter((name) => row[name] != null || row._status === 'updated')
      .map((name) => [name, row[name]]),
  );
}

/** The server's head with the edits of this device upon it, which are still to be pushed. The newest edit holds. */
export function buildTransplantedHeadRaw(
  table: ProductTable,
  incoming: SyncRecord,
  editedRows: readonly Readonly<AnyRow>[],
): Partial<AnyRow> {
  const byAge = editedRows.toSorted((one, other) => lastModifiedOf(one) - lastModifiedOf(other));
  const edits: SyncRecord = Object.assign({}, ...byAge.map((row) => readLocalEdits(table, row)));
  return {
    ...incoming,
    ...edits,
    is_latest: true,
    _status: editedRows.some(({ _status }) => _status === 'created') ? 'created' : 'updated',
    _changed: Object.keys(edits).join(','),
  };
}
