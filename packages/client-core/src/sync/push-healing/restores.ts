/*
 * Undoes local changes that the server has refused, either by reviving deleted rows or by writing
 * the server's copy over them. Both exported functions list the wanted rows and pass `restore` a
 * lookup, which finds a row and returns a function that prepares its model. `restore` runs the
 * lookups in the read step of one write transaction and the prepared functions in its write step,
 * so a row that can't be found drops out before anything is written.
 */
import type { Database, Model } from '@marwinto/object-store';
import { keysToSnakePlain, type SyncRecord } from '@marwinto/shared/sync';
import { authorizeSystemSyncWrite, dbWriteTransaction } from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';
import { type RejectedIds, toStoredRecord } from '../helpers/index.ts';
import { applyServerRecordToRaw } from '../mutation-plan/index.ts';

export interface RestoreFailure {
  readonly tableName: string;
  readonly id: string;
  readonly error: unknown;
}

/**
 * Each wanted row is counted once, so `restored` and the number of failures add up to the rows
 * wanted. Snapshots without an id or a server copy are not among them.
 */
export interface RestoreResult {
  readonly restored: number;
  readonly failures: readonly RestoreFailure[];
}

/** A row as the server has it, in wire form. */
export interface ServerSnapshot {
  readonly tableName: string;
  readonly id: string;
  readonly serverRecord?: SyncRecord | undefined;
}

const log = createLogger('SyncUtils');

/** Brings rows back that the server refuses to see deleted. */
export function restoreRejectedDeletes(
  database: Database,
  rejectedDeletes: RejectedIds,
): Promise<RestoreResult> {
  const wanted = Object.entries(rejectedDeletes).flatMap(([tableName, ids]) =>
    ids.map((id) => ({ tableName, id })),
  );
  return restore(database, wanted, 'delete', ({ tableName, id }) => {
    const collection = database.collectionNamed(tableName);
    const row = collection.findRow(id);
    // The throw is caught in `restore` and becomes the failure of this row alone.
    if (!row) throw new Error(`${tableName}/${id} not found`);
    const model = collection.modelOf(row);
    return () =>
      model.prepareUpdate(({ raw }) => {
        // A deletion may be held in this flag or in the status, so both are reset, whichever was
        // used.
        raw.is_deleted = false;
        raw._status = 'synced';
      });
  });
}

/** Replaces changes that the server refuses by the server's copies. Never fails as a whole. */
export async function restoreRejectedUpdatesFromServer(
  database: Database,
  snapshots: readonly ServerSnapshot[],
): Promise<RestoreResult> {
  const wanted = snapshots.filter(({ id, serverRecord }) => id && serverRecord);
  try {
    return await restore(database, wanted, 'update', ({ tableName, id, serverRecord = {} }) => {
      const collection = database.collectionNamed(tableName);
      const row = collection.findRow(id);
      if (!row) {
        // The row is missing here, so it is created from the server's copy. The snapshot's id is
        // spread last and wins over one in the record.
        const { row: stored } = toStoredRecord(collection, keysToSnakePlain(serverRecord));
        return () => collection.prepareCreateFromRaw({ ...stored, id });
      }
      const model = collection.modelOf(row);
      return () =>
        model.prepareUpdate((restored) => {
          applyServerRecordToRaw(restored, serverRecord);
          // Set after the server's fields, so that this status is the one that stays.
          restored.raw._status = 'synced';
        });
    });
  } catch (error) {
    // Reached when the transaction itself fails, not a single lookup: every wanted row is then
    // reported with the same error. `restoreRejectedDeletes` has no such catch and rejects
    // instead.
    return { restored: 0, failures: wanted.map(({ tableName, id }) => ({ tableName, id, error })) };
  }
}

/** Restores each row by itself, so that a failed one doesn't stop the others. The writer marks all as synchronised. */
async function restore<Wanted extends Pick<ServerSnapshot, 'tableName' | 'id'>>(
  database: Database,
  wanted: readonly Wanted[],
  refused: 'delete' | 'update',
  find: (row: Wanted) => () => Model,
): Promise<RestoreResult> {
  if (wanted.length === 0) return { restored: 0, failures: [] };
  return dbWriteTransaction(database, {
    authority: authorizeSystemSyncWrite('sync_replay'),
    read: () => {
      const preparations: (() => Model)[] = [];
      const failures: RestoreFailure[] = [];
      for (const row of wanted) {
        const { tableName, id } = row;
        try {
          // Only the lookup runs here, and its errors are kept per row. The function it returns
          // waits for the write step.
          preparations.push(find(row));
        } catch (error) {
          log.warn(`[SYNC] Failed to restore rejected ${refused} ${tableName}/${id}`, error);
          failures.push({ tableName, id, error });
        }
      }
      return { preparations, failures };
    },
    writeSync: ({ preparations, failures }, transaction) => {
      // An error while preparing or adding a model isn't caught per row, so it fails the whole
      // call to `restore`.
      transaction.add(preparations.map((prepare) => prepare()));
      return { restored: preparations.length, failures };
    },
  });
}
