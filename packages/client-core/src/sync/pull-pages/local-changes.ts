import type { AnyCollection, Database } from '@marwinto/object-store';
import type { SyncChangeSet, SyncRecord } from '@marwinto/shared/sync';
import { isSyncManifestTable } from '@marwinto/shared/tables';
import { ensureTableChanges, type PulledChanges } from '../helpers/index.ts';
import { type LeftOutRecord, tellOfLeftOut } from './left-out.ts';
import { RecordReader, UnfitRecordError } from './record-reader.ts';

const readers = new WeakMap<AnyCollection, RecordReader>();

/** Finds a table that the server may change. Other tables are this device's own, whatever a page says. */
export function findSynchronisedCollection(
  { collections }: Database,
  table: string,
): AnyCollection | undefined {
  return isSyncManifestTable(table) ? collections.get(table) : undefined;
}

/**
 * A page as the local tables can hold it. Unknown tables and unfit records are left out: the server would send such a
 * record again and again, and everything after it would never arrive.
 */
export function toLocalPullChanges(database: Database, page: SyncChangeSet, tenantId: string): PulledChanges {
  const changes: PulledChanges = {};
  const leftOut: LeftOutRecord[] = [];
  for (const [table, { created, updated, deleted }] of Object.entries(page)) {
    const collection = findSynchronisedCollection(database, table);
    if (!collection) continue;
    const read = (records: readonly SyncRecord[]) => readRecords(collection, records, tenantId, leftOut);
    Object.assign(ensureTableChanges(changes, table), {
      created: read(created),
      updated: read(updated),
      deleted: [...deleted],
    });
  }
  tellOfLeftOut(database, tenantId, leftOut);
  return changes;
}

export function recordReaderOf(collection: AnyCollection): RecordReader {
  const reader = readers.get(collection) ?? new RecordReader(collection);
  readers.set(collection, reader);
  return reader;
}

function readRecords(
  collection: AnyCollection,
  records: readonly SyncRecord[],
  tenantId: string,
  leftOut: LeftOutRecord[],
): SyncRecord[] {
  const reader = recordReaderOf(collection);
  const rows: SyncRecord[] = [];
  for (const record of records) {
    try {
      rows.push(reader.readRow(record, tenantId));
    } catch (error) {
      if (!(error instanceof UnfitRecordError)) throw error;
      leftOut.push({ table: collection.table.name, record, reason: error.message });
    }
  }
  return rows;
}
