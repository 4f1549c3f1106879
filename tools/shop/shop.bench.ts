/*
 * Measures how long it takes to write a generated shop to a database file, beside inserting the
 * same rows with as little work as possible. The first file written supplies the rows for the
 * comparison, so the writing has to be measured first. The shop is generated once, outside the
 * measured rounds.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { schema } from '@marwinto/client-core/database';
import { Storage } from '@marwinto/object-store';
import { measureEach, report } from '@marwinto/tools/bench';
import { generateShop, writeShopFile } from './index.ts';

const shop = generateShop({ skus: 10_000, movements: 100_000 });
const folder = mkdtempSync(join(tmpdir(), 'shop-bench-'));

const written = await measureEach((round) => writeShopFile(join(folder, `shop${round}.db`), shop), {
  rounds: 3,
  warmUp: 1,
});

// The rows as SQLite keeps them, and no more than has to be done to store them again with their indexes.
const source = new DatabaseSync(join(folder, 'shop0.db'), { returnArrays: true });
/**
 * Rows arrive as arrays in column order, which lets them be inserted again without naming columns.
 */
const select = (sql: string) => source.prepare(sql).all() as unknown as SQLInputValue[][];
const tables = select(`select name from sqlite_master where type = 'table' and name not like 'sqlite_%'`);
const contents = tables.map(([name]) => ({ name, rows: select(`select * from ${name}`) }));
/**
 * Indexes that SQLite makes for its own constraints have no SQL and can't be dropped, so they are
 * left out.
 */
const indexes = select(`select name, sql from sqlite_master where type = 'index' and sql is not null`);

const bare = await measureEach(
  (round) => {
    const file = join(folder, `bare${round}.db`);
    // Opened and closed only to create the tables of the schema.
    new Storage({ file, schema }).close();
    const connection = new DatabaseSync(file);
    connection.exec('pragma journal_mode = off; pragma synchronous = off; pragma cache_size = -500000');
    // Dropped before the rows go in and created again afterwards, which spares updating them with
    // each insert.
    for (const [name] of indexes) connection.exec(`drop index "${name}"`);
    connection.exec('begin');
    for (const { name, rows } of contents) {
      const [first] = rows;
      // The first row tells how many placeholders are needed; an empty table has none to offer.
      if (!first) continue;
      const insert = connection.prepare(`insert or replace into ${name} values (${first.map(() => '?')})`);
      for (const row of rows) insert.run(...row);
    }
    connection.exec('commit');
    for (const [, sql] of indexes) connection.exec(String(sql));
    connection.close();
  },
  { rounds: 3, warmUp: 1 },
);
report('generate and write 100,000 movements', written, {
  beside: { name: 'bare inserts', measured: bare },
  maxRatio: 3,
});

// The database is closed before its folder is deleted, since some platforms refuse to remove open
// files.
source.close();
rmSync(folder, { recursive: true });
