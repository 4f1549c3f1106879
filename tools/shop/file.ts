import { randomUUID } from 'node:crypto';
import { existsSync, renameSync, rmSync } from 'node:fs';
import { DEFAULT_STATISTICS_SQL, MOBILE_MODEL_CLASSES, schema } from '@marwinto/client-core/database';
import type { ShopRow } from '@marwinto/local-server/books';
import { type AnyRow, Database, quoteIdentifier, Storage } from '@marwinto/object-store';
import type { GeneratedShop } from './generate.ts';

/** Nothing is kept for a rollback: a file that is not complete is thrown away. */
const BULK_PRAGMAS = ['journal_mode = off', 'synchronous = off', 'cache_size = -500000', 'threads = 4'];

/** Writes a whole business into a new database file, at a rate near that of bare SQLite. */
export function writeShopFile(file: string, shop: GeneratedShop): void {
  if (existsSync(file)) throw new Error(`${file} exists already`);
  // Others may be writing the same shop at this moment.
  const unfinished = `${file}.${randomUUID()}`;
  try {
    writeInBulk(unfinished, shop);
    renameSync(unfinished, file);
  } finally {
    rmSync(unfinished, { force: true });
  }
}

function writeInBulk(file: string, shop: GeneratedShop): void {
  const storage = new Storage({ file, schema });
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
}

function insertAll(storage: Storage, shop: GeneratedShop): void {
  const database = new Database(storage, MOBILE_MODEL_CLASSES);
  for (const { rows, changes = [] } of shop.events()) {
    for (const { table, values } of rows) {
      const { sql } = database.collectionNamed(table);
      sql.insert(storage, { ...sql.emptyRow, _status: 'synced', ...values } as AnyRow);
    }
    for (const change of changes) update(storage, change);
  }
}

function update(storage: Storage, { table, values: { id, ...changed } }: ShopRow): void {
  const assignments = Object.keys(changed).map((name) => `${quoteIdentifier(name)} = ?`);
  const params = [...Object.values(changed), id].map((value) => value ?? null);
  storage.run(`update ${quoteIdentifier(table)} set ${assignments} where id = ?`, params);
}
