import { existsSync, renameSync, rmSync } from 'node:fs';
import { DEFAULT_STATISTICS_SQL, MOBILE_MODEL_CLASSES, schema } from '@marwinto/client-core/database/schema';
import { type AnyRow, Database, quoteIdentifier, Storage, type Value } from '@marwinto/object-store';
import type { GeneratedShop } from './generate.ts';
import type { ShopRow } from './rows.ts';

/** Nothing is kept for a rollback: until the file is complete it goes by another name. */
const BULK_PRAGMAS = ['journal_mode = off', 'synchronous = off', 'cache_size = -500000', 'threads = 4'];

/** Writes a whole business into a new database file, at nearly the speed of bare SQLite. */
export function writeShopFile(file: string, shop: GeneratedShop): void {
  if (existsSync(file)) throw new Error(`${file} exists already`);
  const unfinished = `${file}.unfinished`;
  rmSync(unfinished, { force: true });
  const storage = new Storage({ file: unfinished, schema });
  try {
    for (const pragma of BULK_PRAGMAS) storage.run(`pragma ${pragma}`);
    // To sort an index once takes far less time than to keep it sorted.
    const indexes = storage.all<{ name: string; sql: string }>(
      `select name, sql from sqlite_master where type = 'index' and sql is not null`,
    );
    storage.execute(...indexes.map(({ name }) => `drop index ${quoteIdentifier(name)}`));
    storage.transaction(() => insertAll(storage, shop));
    storage.execute(...indexes.map(({ sql }) => sql), DEFAULT_STATISTICS_SQL);
    storage.run('pragma journal_mode = wal');
  } finally {
    storage.close();
  }
  renameSync(unfinished, file);
}

function insertAll(storage: Storage, shop: GeneratedShop): void {
  const { collections } = new Database(storage, MOBILE_MODEL_CLASSES);
  const inserts = Object.fromEntries(
    Array.from(collections, ([table, { sql }]) => [table, insertInto(storage, table, sql.emptyRow)]),
  );
  for (const { rows, changes = [] } of shop.events()) {
    for (const { table, values } of rows) inserts[table]?.(values);
    for (const change of changes) update(storage, change);
  }
}

function insertInto(storage: Storage, table: string, emptyRow: Readonly<AnyRow>) {
  const defaults = Object.entries<Value>({ ...emptyRow, _status: 'synced' });
  const names = defaults.map(([name]) => quoteIdentifier(name));
  const sql = `insert into ${quoteIdentifier(table)} (${names}) values (${names.map(() => '?')})`;
  return (values: ShopRow['values']) => {
    storage.run(
      sql,
      defaults.map(([name, value]) => values[name] ?? value),
    );
  };
}

function update(storage: Storage, { table, values: { id, ...changed } }: ShopRow): void {
  const assignments = Object.keys(changed).map((name) => `${quoteIdentifier(name)} = ?`);
  const params = [...Object.values(changed), id].map((value) => value ?? null);
  storage.run(`update ${quoteIdentifier(table)} set ${assignments} where id = ?`, params);
}
