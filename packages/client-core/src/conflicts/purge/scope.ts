import type { Database, Model } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { buildConflictKey } from '../../sync/index.ts';
import type { PendingIntent } from '../intents/index.ts';
import { readLocalRecordId } from '../orders/cases/index.ts';
import {
  collectUnsyncedOrderAggregate,
  fetchUnsyncedRecords,
  isOrderTable,
  listOrderAggregateGroups,
  type OrderAggregateKey,
  orderKeysFromRecord,
  orderKeysToMap,
} from '../orders/index.ts';
import { PRODUCT_AGGREGATE_CHILD_BINDINGS } from '../products/references/index.ts';

/** The rows behind conflicts that nothing could settle, with the whole documents that they belong to. */
export function resolveConflictPurgeScope(
  database: Database,
  intents: readonly PendingIntent[],
  remainingConflicts: readonly SyncConflict[],
): Model[] {
  const remaining = new Set(remainingConflicts.map(buildConflictKey));
  const implicated = intents.filter(({ conflictKeys }) => conflictKeys.some((key) => remaining.has(key)));
  const products = implicated.flatMap((intent) => collectProductRecords(database, intent));
  const keys = implicated.flatMap((intent) => orderKeysOfIntent(database, intent));
  const scope = [...new Set([...products, ...collectRecordsForOrderKeys(database, keys)])];
  if (scope.length > 0) return scope;

  const rows = fetchRowLevelPurgeRecords(database, remainingConflicts);
  const ofRows = collectRecordsForOrderKeys(database, rows.flatMap(orderKeysOfModel));
  return ofRows.length > 0 ? ofRows : rows;
}

/** Just the rows that the conflicts name. */
export function fetchRowLevelPurgeRecords(database: Database, conflicts: readonly SyncConflict[]): Model[] {
  const rows = conflicts.flatMap((conflict) => {
    const id = conflict.type === 'unique_constraint_merge' ? conflict.localId : readLocalRecordId(conflict);
    return findRecord(database, conflict.table, id);
  });
  return [...new Set(rows)];
}

function findRecord(database: Database, table: string, id: string): Model[] {
  const collection = database.collections.get(table);
  const row = collection?.findRow(id);
  return collection && row ? [collection.modelOf(row)] : [];
}

export function orderKeysOfModel({ raw, collection }: Model): OrderAggregateKey[] {
  return orderKeysFromRecord(raw, collection.table.name);
}

function orderKeysOfIntent(database: Database, { dirtyScope }: PendingIntent): OrderAggregateKey[] {
  if (dirtyScope.kind === 'lww') {
    return findRecord(database, dirtyScope.table, dirtyScope.localId).flatMap(orderKeysOfModel);
  }
  if (dirtyScope.kind === 'product') return [];
  const { table, billNo, tenantId } = dirtyScope;
  return isOrderTable(table) && billNo && tenantId ? [{ orderTable: table, billNo, tenantId }] : [];
}

function collectRecordsForOrderKeys(database: Database, keys: readonly OrderAggregateKey[]): Model[] {
  return [...orderKeysToMap(keys).values()].flatMap(({ orderTable, billNo, tenantId }) =>
    listOrderAggregateGroups(collectUnsyncedOrderAggregate(database, billNo, orderTable, tenantId)).flat(),
  );
}

/** A product with all that hangs on it. */
function collectProductRecords(database: Database, { dirtyScope }: PendingIntent): Model[] {
  if (dirtyScope.kind !== 'product' || !dirtyScope.localBusinessId) return [];
  const { localBusinessId, tenantId } = dirtyScope;
  const children = PRODUCT_AGGREGATE_CHILD_BINDINGS.map(({ table, fkColumn }) => [table, fkColumn] as const);
  return [['products', 'business_id'] as const, ...children].flatMap(([table, column]) =>
    fetchUnsyncedRecords(database, table, column, localBusinessId, tenantId),
  );
}
