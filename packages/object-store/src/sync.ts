import { normalise, UnfitValueError } from './column.ts';
import type { AnyCollection, Database } from './database.ts';
import { sqliteErrorName } from './files.ts';
import { migrationsBetween, type SchemaAdditions, schemaAdditions } from './migrations.ts';
import type { AnyRow } from './table.ts';

/** The changes of one table: whole rows, and the ids of deleted ones. */
export interface TableChanges {
  created: AnyRow[];
  updated: AnyRow[];
  deleted: string[];
}

/** Changes by table name; a table without changes may be missing. */
export type ChangeSet = Record<string, TableChanges>;

/** Changes from the server: records may lack columns and hold keys that are none. */
export type RemoteChanges = Readonly<
  Record<
    string,
    {
      readonly created: readonly RemoteRecord[];
      readonly updated: readonly RemoteRecord[];
      readonly deleted: readonly string[];
    }
  >
>;
export interface RemoteRecord {
  readonly [column: string]: unknown;
}

const LAST_PULLED_AT = 'sync.last-pulled-at';
const LAST_PULLED_VERSION = 'sync.last-pulled-schema-version';
const ROWS_MERGED_AT_ONCE = 1000;

/** The server time of the last completed pull; null before the first one. */
export function getLastPulledAt(database: Database): number | null {
  return readNumber(database, LAST_PULLED_AT);
}

export function setLastPulledAt(database: Database, timestamp: number): void {
  database.storage.setLocal(LAST_PULLED_AT, String(timestamp));
}

/** The schema version that the last completed pull was made with. */
export function getLastPulledSchemaVersion(database: Database): number | null {
  return readNumber(database, LAST_PULLED_VERSION);
}

export function setLastPulledSchemaVersion(database: Database, version: number): void {
  database.storage.setLocal(LAST_PULLED_VERSION, String(version));
}

export interface PullSchema {
  readonly schemaVersion: number;
  /** The additions to the schema since the last pull: the server must send these tables and columns in full. */
  readonly migration: (SchemaAdditions & { readonly from: number }) | null;
  /** Whether the commit of this pull must record the schema version. */
  readonly shouldSaveSchemaVersion: boolean;
}

export function getPullSchema(database: Database): PullSchema {
  const { schema, migrations } = database.storage;
  const schemaVersion = schema.version;
  if (!getLastPulledAt(database)) return { schemaVersion, migration: null, shouldSaveSchemaVersion: true };
  const from = getLastPulledSchemaVersion(database) ?? 1;
  if (from >= schemaVersion) return { schemaVersion, migration: null, shouldSaveSchemaVersion: false };
  const additions = schemaAdditions(migrationsBetween(migrations, from, schemaVersion));
  return { schemaVersion, migration: { from, ...additions }, shouldSaveSchemaVersion: true };
}

/** Everything that waits to be pushed. */
export function collectLocalChanges(database: Database): ChangeSet {
  const changes: ChangeSet = {};
  const { storage } = database;
  for (const [table, collection] of database.collections) {
    const created = collection.sql.readByStatus(storage, 'created');
    const updated = collection.sql.readByStatus(storage, 'updated');
    const deleted = collection.deletedIds();
    if (created.length + updated.length + deleted.length > 0) changes[table] = { created, updated, deleted };
  }
  return changes;
}

/**
 * After a push: marks the rows of the set as synced and removes the deleted ones for good. Rows that were changed
 * since they were collected, and those whose ids are rejected, stay pending. Only inside `write`.
 */
export function markChangesAsSynced(
  database: Database,
  changes: ChangeSet,
  rejectedIds: Readonly<Record<string, readonly string[]>> = {},
): void {
  database.assertWriting();
  const { storage } = database;
  const marked = storage.transaction(() =>
    Object.entries(changes).map(([table, { created, updated, deleted }]) => {
      const collection = database.collectionNamed(table);
      const { sql } = collection;
      const rejected = new Set(rejectedIds[table]);
      const pushed = new Map([...created, ...updated].map((row) => [row.id, row]));
      const unchanged = sql
        .readByIds<AnyRow>(
          storage,
          [...pushed.keys()].filter((id) => !rejected.has(id)),
        )
        .filter((row) => sql.isSame(row, pushed.get(row.id) ?? row));
      sql.markSynced(
        storage,
        unchanged.map(({ id }) => id),
      );
      sql.deleteMarked(
        storage,
        deleted.filter((id) => !rejected.has(id)),
      );
      return {
        collection,
        rows: unchanged.map((row): AnyRow => ({ ...row, _status: 'synced', _changed: '' })),
      };
    }),
  );
  for (const { collection, rows } of marked) collection.refresh(rows);
}

export interface ApplyOptions {
  /** Tables whose rows never change once they are written: the server's copy replaces whatever is here. */
  readonly appendOnlyTables?: ReadonlySet<string>;
}

/** A record of the server that no row can hold, and why. */
export interface RefusedRecord {
  readonly table: string;
  readonly id: unknown;
  readonly reason: string;
}

/**
 * Brings the server's changes into the tables. Columns that were changed here and not yet pushed keep their values, and a
 * row deleted here stays deleted. Only inside `write`.
 *
 * A record that a table can't hold is left out and answered: the server would send it again and again, and everything
 * after it would never arrive. Any other failure leaves the tables as they were.
 */
export function applyRemoteChanges(
  database: Database,
  changes: RemoteChanges,
  { appendOnlyTables = new Set() }: ApplyOptions = {},
): readonly RefusedRecord[] {
  database.assertWriting();
  const merges = Object.entries(changes).map(([table, change]) => ({
    change,
    merge: new Merge(database.collectionNamed(table), appendOnlyTables.has(table)),
  }));
  database.storage.transaction(() => {
    // Rows go before others come, so that a row may take over the unique key of one that the server has removed.
    for (const { change, merge } of merges) merge.collection.sql.delete(database.storage, change.deleted);
    for (const { change, merge } of merges) {
      const removed = new Set<unknown>(change.deleted);
      merge.add([...change.created, ...change.updated].filter(({ id }) => !removed.has(id)));
    }
  });
  for (const { merge } of merges) merge.collection.refresh(merge.held);
  return merges.flatMap(({ merge }) => merge.refused);
}

/** Brings the server's records into one table. */
class Merge {
  readonly collection: AnyCollection;
  /** The merged rows of which somebody holds the model. */
  readonly held: AnyRow[] = [];
  readonly refused: RefusedRecord[] = [];
  private readonly isAppendOnly: boolean;

  constructor(collection: AnyCollection, isAppendOnly: boolean) {
    this.collection = collection;
    this.isAppendOnly = isAppendOnly;
  }

  add(records: readonly RemoteRecord[]): void {
    const identified = records.filter(hasId);
    for (const { id } of records.filter((record) => !hasId(record))) this.refuse(id, 'The record has no id');
    const unknown = new Map<string, RemoteRecord>();
    for (let start = 0; start < identified.length; start += ROWS_MERGED_AT_ONCE) {
      this.mergeKnown(identified.slice(start, start + ROWS_MERGED_AT_ONCE), unknown);
    }
    const { sql, database } = this.collection;
    for (const [id, record] of unknown) {
      this.attempt(id, () => {
        const row = this.collection.rowFrom({ ...record, _status: 'synced', _changed: '' });
        sql.insert(database.storage, row);
      });
    }
  }

  /** Collects the records of which there is no row yet: an id may come more than once. */
  private mergeKnown(records: readonly IdentifiedRecord[], unknown: Map<string, RemoteRecord>): void {
    const { sql, database } = this.collection;
    const ids = records.map(({ id }) => id);
    const rows = new Map(sql.readByIds<AnyRow>(database.storage, ids).map((row) => [row.id, row]));
    for (const record of records) {
      const { id } = record;
      const local = rows.get(id);
      if (!local) unknown.set(id, { ...unknown.get(id), ...record });
      if (!local || local._status === 'deleted') continue;
      this.attempt(id, () => {
        const row = mergeRemoteRecord(this.collection, local, record, this.isAppendOnly);
        sql.update(database.storage, local, row);
        rows.set(id, row);
        if (this.collection.held(id)) this.held.push(row);
      });
    }
  }

  /** SQLite undoes a refused statement by itself and goes on with the transaction. */
  private attempt(id: string, work: () => void): void {
    try {
      work();
    } catch (error) {
      const isRefusal = error instanceof UnfitValueError || sqliteErrorName(error) === 'SQLITE_CONSTRAINT';
      if (!isRefusal || !(error instanceof Error)) throw error;
      this.refuse(id, error.message);
    }
  }

  private refuse(id: unknown, reason: string): void {
    this.refused.push({ table: this.collection.table.name, id, reason });
  }
}

/** The row that a stored one becomes by a record of the server. Throws when no row can hold the record. */
export function mergeRemoteRecord(
  { sql }: AnyCollection,
  local: AnyRow,
  record: RemoteRecord,
  isAppendOnly = false,
): AnyRow {
  const row = { ...local };
  const changedHere = new Set(isAppendOnly ? [] : local._changed.split(',').filter(Boolean));
  const stillDifferent = new Set(changedHere);
  for (const { name, column } of sql.columns) {
    if (record[name] === undefined) continue;
    const value = normalise(record[name], column, sql.name, name);
    if (!changedHere.has(name)) row[name] = value;
    else if (row[name] === value) stillDifferent.delete(name);
  }
  // The server knows a row that was created here, so it was pushed, even if its answer never came.
  if (isAppendOnly || local._status === 'created') {
    row._changed = [...stillDifferent].join(',');
    row._status = row._changed ? 'updated' : 'synced';
  }
  return row;
}

interface IdentifiedRecord extends RemoteRecord {
  readonly id: string;
}

function hasId(record: RemoteRecord): record is IdentifiedRecord {
  return typeof record.id === 'string' && record.id !== '';
}

function readNumber(database: Database, key: string): number | null {
  const text = database.storage.getLocal(key);
  return text === null ? null : Number(text);
}
