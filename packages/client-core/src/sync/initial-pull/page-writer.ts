import { setImmediate } from 'node:timers/promises';
import {
  type AnyCollection,
  applyRemoteChanges,
  type Database,
  sqliteErrorName,
} from '@marwinto/object-store';
import type { SyncPullResponse, SyncRecord } from '@marwinto/shared/sync';
import { APPEND_ONLY_TABLES } from '../helpers/index.ts';
import {
  findLeftOut,
  findSynchronisedCollection,
  type LeftOutRecord,
  recordReaderOf,
  tellOfLeftOut,
  throwIfCancelled,
  toLocalPullChanges,
  UnfitRecordError,
} from '../pull-pages/index.ts';

/** After this many records other work has its turn. */
export const SYNC_PULL_APPLY_CHUNK_RECORDS = 999;

export interface PageTarget {
  readonly database: Database;
  readonly tenantId: string;
  readonly resetCount: number;
  readonly signal: AbortSignal | undefined;
}

/** Stores the rows of a page. Nearly all of them are new, and go straight from the record into their table. */
export async function applyInitialPullPage(target: PageTarget, page: SyncPullResponse): Promise<void> {
  const { database, resetCount, signal } = target;
  for (const [table, { created, updated, deleted }] of Object.entries(page.changes)) {
    const collection = findSynchronisedCollection(database, table);
    if (!collection) continue;
    const incoming = [...created, ...updated];
    const known: SyncRecord[] = [];
    for (let start = 0; start < incoming.length; start += SYNC_PULL_APPLY_CHUNK_RECORDS) {
      const chunk = incoming.slice(start, start + SYNC_PULL_APPLY_CHUNK_RECORDS);
      throwIfCancelled(signal);
      await database.write(() => {
        throwIfCancelled(signal);
        database.assertNotResetSince(resetCount);
        known.push(...insertNewRows(target, collection, chunk));
      }, 'sync-initial-paged-apply');
      // Lets other work run, such as the arrival of the next page.
      await setImmediate();
    }
    if (known.length + deleted.length > 0) {
      await mergeKnownRows(target, { [table]: { created: [], updated: known, deleted } });
    }
  }
}

/** Inserts the new rows, and returns the records whose rows are there already. */
function insertNewRows(
  { database, tenantId }: PageTarget,
  collection: AnyCollection,
  records: readonly SyncRecord[],
): SyncRecord[] {
  const { storage } = database;
  const reader = recordReaderOf(collection);
  const sql = insertSqlOf(collection);
  const known: SyncRecord[] = [];
  const leftOut: LeftOutRecord[] = [];
  storage.bulkStep(() => {
    for (const record of records) {
      try {
        if (storage.run(sql, reader.readValues(record, tenantId)) === 0) known.push(record);
      } catch (error) {
        const isRefusal = error instanceof UnfitRecordError || sqliteErrorName(error) === 'SQLITE_CONSTRAINT';
        if (!isRefusal || !(error instanceof Error)) throw error;
        leftOut.push({ table: collection.table.name, record, reason: error.message });
      }
    }
  });
  tellOfLeftOut(database, tenantId, leftOut);
  return known;
}

const insertSqls = new WeakMap<AnyCollection, string>();

function insertSqlOf(collection: AnyCollection): string {
  const made = insertSqls.get(collection);
  if (made) return made;
  const { quotedName, selected, columns } = collection.sql;
  const places = ['?', '?', '?', ...columns.map(() => '?')].join(', ');
  const sql = `insert into ${quotedName} (${selected}) values (${places}) on conflict (id) do nothing`;
  insertSqls.set(collection, sql);
  return sql;
}

/** Merges records whose rows exist: the page was interrupted before, or the rows have been changed here since. */
async function mergeKnownRows(
  { database, tenantId, resetCount }: PageTarget,
  changes: SyncPullResponse['changes'],
): Promise<void> {
  const local = toLocalPullChanges(database, changes, tenantId);
  await database.write(() => {
    database.assertNotResetSince(resetCount);
    const refused = applyRemoteChanges(database, local, { appendOnlyTables: APPEND_ONLY_TABLES });
    tellOfLeftOut(database, tenantId, findLeftOut(local, refused));
  }, 'sync-initial-paged-apply');
}
