import { getLastPulledAt, setLastPulledAt, setLastPulledSchemaVersion } from '@marwinto/object-store';
import { clearInitialPullCursor } from '../initial-pull/cursor.ts';
import type { PendingCursor, SyncEngine } from './engine.ts';

/** Stores that the pull is done. Throws without storing anything when another pull came in between. */
export function commitCursor(
  { database }: Pick<SyncEngine, 'database'>,
  cursor: PendingCursor,
): Promise<void> {
  const { storage } = database;
  const label = cursor.clearInitialCursor ? 'sync-initial-paged-commit' : 'sync-commit-cursor';
  return database.write(() => {
    database.assertNotResetSince(cursor.resetCount);
    if ((getLastPulledAt(database) || null) !== (cursor.previousLastPulledAt || null)) {
      throw new Error(
        '[Sync] Concurrent synchronization is not allowed. lastPulledAt advanced while sync was in flight.',
      );
    }
    storage.transaction(() => {
      setLastPulledAt(database, cursor.candidateTimestamp);
      if (cursor.shouldSaveSchemaVersion) setLastPulledSchemaVersion(database, cursor.schemaVersion);
      if (cursor.clearInitialCursor) clearInitialPullCursor(database);
    });
  }, label);
}
