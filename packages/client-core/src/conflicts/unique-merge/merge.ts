/*
 * Lets the server's row take over from local rows that stand for the same thing. Inside one write
 * transaction, conflicts are read into plans, and the plans become an adoption of the server's
 * row, rewires of the rows that named the local one, and deletions. A conflict that fails while it
 * is read or prepared becomes an error message and drops out, while the others go on. Open carts
 * and notices to the user follow after the transaction, based on the merges that it returned.
 */
import type { Database, Model } from '@marwinto/object-store';
import { keysToSnakePlain } from '@marwinto/shared/sync';
import { authorizeSystemSyncWrite, dbWriteTransaction } from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';
import {
  addSyncNotices,
  applyServerRecordToRaw,
  assignPlanField,
  noticeOfRow,
  toStoredRecord,
} from '../../sync/index.ts';
import { applyRewireCartMaps } from '../products/references/index.ts';
import { PARTNER_MERGE_TABLES } from './dependencies.ts';
import { type MergeConflict, type PreparedMerge, readMerge } from './read.ts';

export interface MergeResult {
  /**
   * Counts conflicts, not server rows: two local colours that give way to the same server row
   * count as 2.
   */
  readonly merged: number;
  readonly errors: readonly string[];
}

/** The fields by which the user knows a partner. */
const PROFILE = ['name', 'phone', 'address', 'remark'] as const;

const log = createLogger('MergeUtils');

/**
 * Merges rows that two devices have created although only one may exist: the server's row takes the place of the local
 * one, in all rows that name it. All merges are stored together.
 */
export async function handleMergeConflicts(
  database: Database,
  conflicts: readonly MergeConflict[],
): Promise<MergeResult> {
  // Conflicts of other types are passed over without an error. If none is left, no transaction is
  // opened.
  const wanted = conflicts.filter(({ type }) => type === 'unique_constraint_merge');
  if (wanted.length === 0) return { merged: 0, errors: [] };
  log.info(`[MERGE] Processing ${wanted.length} merge conflict(s)...`);
  const errors: string[] = [];
  // Yields a list with the result, or an empty one after a failure, so that flatMap drops a failed
  // read and destructuring a failed preparation gives undefined.
  const attempt = <Result>(step: () => Result, describe: (message: string) => string): Result[] => {
    try {
      return [step()];
    } catch (error) {
      const message = describe(messageOf(error));
      log.warn(`[MERGE] ${message}`, error);
      errors.push(message);
      return [];
    }
  };
  try {
    const merges = await dbWriteTransaction(database, {
      authority: authorizeSystemSyncWrite('sync_replay', { mode: 'systemReconcile' }),
      read: () =>
        wanted.flatMap((conflict) =>
          attempt(
            () => readMerge(database, conflict),
            (message) => message,
          ),
        ),
      writeSync: (merges, transaction) => {
        // Several local rows may give way to one of the server.
        const adopted = new Map<string, Model>();
        // Twins `one` and `two` of the colour `server` share the key `colors/server`, so the
        // server's row is prepared once and not written twice in a batch. A merge whose adoption
        // fails is filtered out here, which keeps its dependants from being pointed at a row that
        // was not stored and its twin from being deleted.
        const done = merges.filter((merge) => {
          const { conflict, serverId } = merge;
          const key = `${conflict.table}/${serverId}`;
          const [row] = attempt(
            () => adopted.get(key) ?? prepareAdoption(merge),
            (message) => `Failed prepare ${conflict.table}/${conflict.localId}: ${message}`,
          );
          if (row) adopted.set(key, row);
          return row !== undefined;
        });
        transaction.add([...adopted.values()], prepareRewires(done), prepareDeletions(done));
        return done;
      },
    });
    // A partner that the server already knew stays in the database, so carts that name him need no
    // new id.
    const replaced = merges.filter(isReplacedPartner);
    applyRewireCartMaps(
      replaced.map(({ conflict, serverId }) => ({ partnerIdMap: new Map([[conflict.localId, serverId]]) })),
    );
    tellOfReplacedPartners(database, merges);
    log.info(`[MERGE] Completed: ${merges.length} merged, ${errors.length} error(s)`);
    return { merged: merges.length, errors };
  } catch (error) {
    log.error('[MERGE] Batch commit failed', error);
    return { merged: 0, errors: [...errors, `batch commit failed: ${messageOf(error)}`] };
  }
}

/** Stores the server's row. One that was deleted there is restored when somebody has just created it again here. */
function prepareAdoption({ conflict, collection, serverId, serverCopy, twin }: PreparedMerge): Model {
  const { serverRecord } = conflict;
  // Server records may come with camelCase keys such as `isDeleted`; the check of `is_deleted`
  // below needs the stored form.
  const { row: stored } = toStoredRecord(collection, keysToSnakePlain(serverRecord));
  const isRevived = stored.is_deleted === true && twin !== null && twin.raw.is_deleted !== true;
  // A revival is a local change that the server has yet to learn, so it is marked as an update of
  // `is_deleted`. Otherwise the row equals the server's and has nothing to push.
  const syncFields = isRevived
    ? ({ is_deleted: false, _status: 'updated', _changed: 'is_deleted' } as const)
    : ({ _status: 'synced', _changed: '' } as const);
  if (!serverCopy) return collection.prepareCreateFromRaw({ ...stored, id: serverId, ...syncFields });
  return serverCopy.prepareUpdate((row) => {
    applyServerRecordToRaw(row, serverRecord);
    // Has to come after the server's fields are applied, or a deleted record would overwrite the
    // revival.
    Object.assign(row.raw, syncFields);
  });
}

/** One update for each row, however many merges it depends on. */
function prepareRewires(merges: readonly PreparedMerge[]): Model[] {
  // Grouped by row, then by column. A SKU with colour `one` and size `size` turns up in two
  // merges, yet gets one update that sets both `color_id` and `size_id`. The key is the Model
  // object itself, so this counts on the queries returning the same object for the same row.
  const assignments = new Map<Model, Map<string, string>>();
  for (const { dependants, serverId } of merges) {
    for (const { column, rows } of dependants) {
      for (const row of rows) {
        const ofRow = assignments.get(row) ?? new Map<string, string>();
        assignments.set(row, ofRow.set(column, serverId));
      }
    }
  }
  return Array.from(assignments, ([row, columns]) =>
    row.prepareUpdate((changed) => {
      for (const [column, serverId] of columns) assignPlanField(changed, column, serverId);
    }),
  );
}

function prepareDeletions(merges: readonly PreparedMerge[]): Model[] {
  const rows = merges.flatMap(({ twin, openingFlows, conflict }) => {
    // A partner that the server knows is kept, because his synced bills still name him. Twins in
    // other tables go whatever their status, as their synced dependants were moved too.
    const isReplaced = twin && (!PARTNER_MERGE_TABLES.has(conflict.table) || twin.raw._status === 'created');
    return isReplaced ? [twin, ...openingFlows] : openingFlows;
  });
  // Two conflicts may name the same local row; the set has it destroyed once.
  return [...new Set(rows)].map((row) => row.prepareDestroyPermanently());
}

/** Whether the merge replaces a partner whom only this till knew. */
function isReplacedPartner({ conflict, twin }: PreparedMerge): boolean {
  return PARTNER_MERGE_TABLES.has(conflict.table) && twin?.raw._status === 'created';
}

/** Tells the user that a partner whom he has just created is now found under the other till's name. */
function tellOfReplacedPartners(database: Database, merges: readonly PreparedMerge[]): void {
  const partners = merges.flatMap(({ conflict, twin, openingFlows: [flow] }) => {
    const { table, serverRecord } = conflict;
    if (!twin || !PARTNER_MERGE_TABLES.has(table)) return [];
    const isReplaced = twin.raw._status === 'created';
    // Empty local fields lose nothing and don't count. With '王姐', '139', '' here and '红', '139',
    // '东街' on the server, only the name differs. The field names are single words, so they read
    // the same in either key style.
    const isOther = (column: string) => twin.raw[column] && twin.raw[column] !== serverRecord[column];
    // A lost opening balance takes precedence over lost profile data, and is reported even for a
    // partner who stays.
    const lost = (flow && '期初余额') || (isReplaced && PROFILE.some(isOther) && '资料');
    if (!lost) return [];
    const reason = `其他设备已建立同一往来单位「${serverRecord.name}」，本机填写的${lost}未保存，请核对`;
    return [{ ...noticeOfRow(table, twin.raw, reason), id: flow?.id ?? twin.id }];
  });
  addSyncNotices(database, partners);
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
