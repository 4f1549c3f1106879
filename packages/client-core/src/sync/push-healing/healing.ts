/*
 * Finds created and updated rows in the tables that are never pushed and marks them as
 * synchronised. Storage is changed first, in one transaction over all tables, and the collections
 * are then refreshed with the same rows.
 */
import type { Database } from '@marwinto/object-store';
import { SYNC_PUSH_DENY_TABLES } from '@marwinto/shared/tables';
import { createLogger } from '../../diagnostics/index.ts';

const log = createLogger('SyncUtils');

/** Rows that the server takes from no device must not wait for ever. Returns how many were marked. */
export async function markPushDeniedLocalChangesAsSynced(database: Database): Promise<number> {
  const waiting = findWaitingRows(database);
  if (waiting.length === 0) return 0;
  await database.write(() => {
    const { storage } = database;
    storage.transaction(() => {
      for (const { collection, rows } of waiting) {
        collection.sql.markSynced(
          storage,
          rows.map(({ id }) => id),
        );
      }
    });
    // This comes after the transaction, so that a failure in storage throws before any collection
    // is told that its rows are synchronised.
    for (const { collection, rows } of waiting) {
      collection.refresh(rows.map((row) => ({ ...row, _status: 'synced', _changed: '' })));
    }
  }, 'sync-heal-push-denied');
  const total = waiting.reduce((sum, { rows }) => sum + rows.length, 0);
  log.warn('[SYNC] Healed push-denied local-only rows stuck in pending sync state', { total });
  return total;
}

function findWaitingRows(database: Database) {
  return [...SYNC_PUSH_DENY_TABLES].flatMap((table) => {
    const collection = database.collections.get(table);
    if (!collection) return [];
    // Rows with the status deleted aren't looked for, so they keep it and don't count in the
    // total.
    const rows = (['created', 'updated'] as const).flatMap((status) =>
      collection.sql.readByStatus(database.storage, status),
    );
    return rows.length > 0 ? [{ collection, rows }] : [];
  });
}
