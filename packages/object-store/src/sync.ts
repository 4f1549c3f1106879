import { normalise } from './column.ts';
import type { AnyCollection, Database } from './database.ts';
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
type RemoteRecord = Readonly<Record<string, unknown>>;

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
  /** What has been added since the last pull, which the server must send in full. */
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

/**
 * Brings the server's changes into the tables, all or none. Columns that were changed here and not yet pushed keep
 * their values, and a row deleted here stays deleted. Only inside `write`.
 */
export function applyRemoteChanges(database: Database, changes: RemoteChanges): void {
  database.assertWriting();
  const tables = Object.entries(changes).map(([table, change]) => ({
    ...change,
    collection: database.collectionNamed(table),
  }));
  const merged = database.storage.transaction(() => {
    // Rows go before others come, so that a row may take over the unique key of one that the server has removed.
    for (const { collection, deleted } of tables) collection.sql.delete(database.storage, deleted);
    return tables.map(({ collection, created, updated, deleted }) => {
      const removed = new Set<unknown>(deleted);
      return {
        collection,
        rows: merge(
          collection,
          [...created, ...updated].filter(({ id }) => !removed.has(id)),
        ),
      };
    });
  });
  for (const { collection, rows } of merged) collection.refresh(rows);
}

/** Answers the merged rows of which somebody holds the model. */
function merge(collection: AnyCollection, records: readonly RemoteRecord[]): AnyRow[] {
  const { sql, database } = collection;
  const unknown = new Map<string, RemoteRecord>();
  const held: AnyRow[] = [];
  for (let start = 0; start < records.length; start += ROWS_MERGED_AT_ONCE) {
    const some = records
      .slice(start, start + ROWS_MERGED_AT_ONCE)
      .map((record) => ({ id: idOf(collection, record), record }));
    const rows = new Map(
      sql
        .readByIds<AnyRow>(
          database.storage,
          some.map(({ id }) => id),
        )
        .map((row) => [row.id, row]),
    );
    for (const { id, record } of some) {
      const local = rows.get(id);
      if (!local) unknown.set(id, { ...unknown.get(id), ...record });
      if (!local || local._status === 'deleted') continue;
      const row = withRemoteValues(collection, local, record);
      sql.update(database.storage, local, row);
      rows.set(id, row);
      if (collection.held(id)) held.push(row);
    }
  }
  for (const record of unknown.values()) {
    sql.insert(database.storage, collection.rowFrom({ ...record, _status: 'synced', _changed: '' }));
  }
  return held;
}

function withRemoteValues({ sql }: AnyCollection, local: AnyRow, record: RemoteRecord): AnyRow {
  const row = { ...local };
  const changedHere = new Set(local._changed.split(','));
  for (const { name, column } of sql.columns) {
    const value = record[name];
    if (value !== undefined && !changedHere.has(name)) row[name] = normalise(value, column, sql.name, name);
  }
  return row;
}

function idOf({ table }: AnyCollection, { id }: RemoteRecord): string {
  if (typeof id !== 'string' || !id) throw new Error(`A record for ${table.name} has no id`);
  return id;
}

function readNumber(database: Database, key: string): number | null {
  const text = database.storage.getLocal(key);
  return text === null ? null : Number(text);
}
