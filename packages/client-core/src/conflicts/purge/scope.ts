/*
 * Finds the local rows that a last-resort purge has to take for the conflicts that are still open.
 * It starts from the intents behind the conflicts and widens each to its documents, its product or
 * the owner of its row. If that gives nothing, the rows that the conflicts name are looked up and
 * widened instead. Order keys, made of table, bill number and tenant, lead from a row to the
 * unsynced rows of its whole document.
 */
import type { Database, Model } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { buildConflictKey } from '../../sync/index.ts';
import { documentsToRollBack, ownerOfRow } from '../escalation/index.ts';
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
  // One open conflict is enough to bring in an intent, even if its other conflicts are settled.
  const implicated = intents.filter(({ conflictKeys }) => conflictKeys.some((key) => remaining.has(key)));
  const scope = [...new Set(implicated.flatMap((intent) => collectRecordsOfIntent(database, intent)))];
  // Intents can also come up empty, such as one for a product without a local business id, and
  // then the conflicts' own rows are tried.
  if (scope.length > 0) return scope;
  const rows = fetchRowLevelPurgeRecords(database, remainingConflicts);
  return [...new Set(rows.flatMap((row) => collectRecordsOfRow(database, row)))];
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
  // A conflict may name a table that isn't stored here. It then finds no row, and the other
  // conflicts go on.
  const collection = database.collections.get(table);
  const row = collection?.findRow(id);
  return collection && row ? [collection.modelOf(row)] : [];
}

export function orderKeysOfModel({ raw, collection }: Model): OrderAggregateKey[] {
  return orderKeysFromRecord(raw, collection.table.name);
}

function collectRecordsOfIntent(database: Database, intent: PendingIntent): Model[] {
  const { dirtyScope } = intent;
  if (dirtyScope.kind === 'product') return collectProductRecords(database, intent);
  if (dirtyScope.kind === 'lww') {
    const rows = findRecord(database, dirtyScope.table, dirtyScope.localId);
    return rows.flatMap((row) => collectRecordsOfRow(database, row));
  }
  const { table, billNo, tenantId } = dirtyScope;
  // A document can't be found without all three parts of its key, so such an intent adds no rows.
  if (!isOrderTable(table) || !billNo || !tenantId) return [];
  return collectRecordsForOrderKeys(database, [{ orderTable: table, billNo, tenantId }]);
}

/** The documents that can't be without the row, or else the aggregate that it is a part of. */
function collectRecordsOfRow(database: Database, row: Model): Model[] {
  // The owner comes first, so that a row that is only a part leads to the documents of the whole.
  const owner = ownerOfRow(database, row);
  const ofDocuments = collectRecordsForOrderKeys(database, documentsToRollBack(database, owner));
  return ofDocuments.length > 0 ? ofDocuments : [owner];
}

function collectRecordsForOrderKeys(database: Database, keys: readonly OrderAggregateKey[]): Model[] {
  return [...orderKeysToMap(keys).values()].flatMap(({ orderTable, billNo, tenantId }) =>
    listOrderAggregateGroups(collectUnsyncedOrderAggregate(database, billNo, orderTable, tenantId)).flat(),
  );
}

/** A product with all that hangs on it. */
function collectProductRecords(database: Database, { dirtyScope }: PendingIntent): Model[] {
  // The children name their product by its business id, so without one there is nothing to search
  // by.
  if (dirtyScope.kind !== 'product' || !dirtyScope.localBusinessId) return [];
  const { localBusinessId, tenantId } = dirtyScope;
  const children = PRODUCT_AGGREGATE_CHILD_BINDINGS.map(({ table, fkColumn }) => [table, fkColumn] as const);
  // The product is matched by its own business_id and each child by its foreign key, all with the
  // same value.
  return [['products', 'business_id'] as const, ...children].flatMap(([table, column]) =>
    fetchUnsyncedRecords(database, table, column, localBusinessId, tenantId),
  );
}
