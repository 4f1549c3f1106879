/*
 * Gives up the local side of a conflict on a single row. It first finds the row that owns the
 * refused one, then rolls back whole documents if the row belongs to some; otherwise the row's
 * _status decides between doing nothing, restoring the server's copy and destroying it.
 */
import type { Database, Model } from '@marwinto/object-store';
import { keysToSnakePlain, type SyncRecord } from '@marwinto/shared/sync';
import { type DbMutationPlan, emptyDbMutationPlan, toStoredRecord } from '../../sync/index.ts';
import { type GivingUp, giveUpLocalWork } from '../give-up/index.ts';
import type { DirtyScope, PendingIntent } from '../intents/index.ts';
import { rollbackOrderKeysServerWinsWithArchive } from '../orders/index.ts';
import { documentsToRollBack, ownerOfRow, planDestruction } from './row-owner.ts';

type LwwScope = Extract<DirtyScope, { readonly kind: 'lww' }>;

/** Gives up one row, or the documents that it is a part of. Tells whether it was gone already. */
export async function cleanUpLwwRow(
  database: Database,
  { conflicts }: PendingIntent,
  { table, localId }: LwwScope,
  cause: GivingUp,
): Promise<{ readonly alreadyRemoved?: true }> {
  // True if each conflict is a refused create, and also for an empty list. A row that is missing
  // then counts as already removed.
  const isNew = conflicts.every(
    (conflict) => conflict.type === 'rejected_mutation' && conflict.operation === 'create',
  );
  const collection = database.collectionNamed(table);
  const refused = isNew ? collection.findOptional(localId) : collection.find(localId);
  if (!refused) return { alreadyRemoved: true };

  // From here on the owner counts, not the refused row: for a new flow it can be the receipt or
  // payment that wrote it, and that document's status then decides.
  const row = ownerOfRow(database, refused);
  const documents = documentsToRollBack(database, row);
  if (documents.length > 0) {
    await rollbackOrderKeysServerWinsWithArchive(database, documents, cause.reason, cause.message);
    return {};
  }
  switch (row.raw._status) {
    case 'synced':
      // The server has the row as it is here, so there is nothing to give up.
      return {};
    case 'updated': {
      // The snapshot must have the id of the local row. A serverRecord with another id, such as a
      // twin with the same code, doesn't count, and the error comes before anything is archived or
      // changed.
      const snapshot = findServerSnapshotForLwwIntent(conflicts, table, localId);
      if (!snapshot) {
        throw new Error(`Refusing to destroy synced LWW record ${table}/${localId} without server snapshot`);
      }
      await giveUpLocalWork(database, cause, () => planServerSnapshot(row, snapshot));
      return {};
    }
    // Takes new rows and any status not named above. The plan is made inside the callback, because
    // giveUpLocalWork may ask for it several times.
    default:
      await giveUpLocalWork(database, cause, () => planDestruction(database, row));
      return {};
  }
}

/** The server's copy of the row itself. */
function findServerSnapshotForLwwIntent(
  conflicts: PendingIntent['conflicts'],
  table: string,
  localId: string,
): SyncRecord | undefined {
  const records = conflicts.flatMap((conflict) =>
    conflict.table === table && 'serverRecord' in conflict ? [conflict.serverRecord] : [],
  );
  return records.find((record) => record?.id === localId);
}

function planServerSnapshot(record: Model, snapshot: SyncRecord): DbMutationPlan {
  const { columns } = record.collection.table;
  const { row } = toStoredRecord(record.collection, keysToSnakePlain(snapshot));
  // Keeps just the columns that the local table has, so a field known to the server alone doesn't
  // reach the update.
  const assignments = Object.fromEntries(
    Object.entries(row).filter(([column]) => Object.hasOwn(columns, column)),
  );
  return {
    ...emptyDbMutationPlan(),
    invisibleFieldUpdates: [{ record, assignments }],
    syncStatusRestores: [{ record }],
  };
}
