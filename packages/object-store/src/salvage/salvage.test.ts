/*
 * Fills a database once, copies its file and log for the tests that need them, damages the copy
 * and compares what `salvageFile` brings back with the rows that were waiting. The source stays
 * open throughout, because closing the last connection would move the log into the file and remove
 * it. The first test needs that log still full, so it has to run before those that checkpoint the
 * source.
 */
import {
  copyFileSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { boolean, date, number, text } from '../column.ts';
import type { Schema } from '../schema.ts';
import { Storage } from '../storage.ts';
import type { AnyRow, Table } from '../table.ts';
import { salvageFile } from './salvage.ts';

const PAGE = 4096;
const ROWS = 4000;

const sales: Table = {
  name: 'sales',
  columns: { bill_no: text.indexed, amount: number, at: date, is_void: boolean, remark: text.optional },
};
const products: Table = { name: 'products', columns: { code: text, price: number.optional } };
const schema: Schema = { version: 1, tables: [sales, products] };

const folder = mkdtempSync(join(tmpdir(), 'salvage-'));
const file = join(folder, 'copy.db');
let source: Storage;
let waiting: readonly AnyRow[];

beforeAll(() => {
  source = new Storage({ file: join(folder, 'source.db'), schema });
  source.transaction(() => {
    for (let index = 0; index < ROWS; index++) {
      // Of every 40 rows one is created and one updated, which makes 200 waiting rows among 4000.
      const status = ['created', 'updated'][index % 40] ?? 'synced';
      // Each such remark takes 27,000 bytes in UTF-8, so its record continues on several further
      // pages. Every second created row has one.
      const remark = index % 80 === 0 ? '长'.repeat(9000) : null;
      source.run('insert into sales values (?, ?, ?, ?, ?, ?, ?, ?)', [
        `sale-${index}`,
        status,
        status === 'updated' ? 'amount' : '',
        `SO-${index}`,
        index / 4,
        1_780_000_000_000 + index,
        index % 3 === 0,
        remark,
      ]);
      source.run(`insert into products values (?, 'synced', '', ?, ?)`, [`p-${index}`, `A${index}`, index]);
    }
  });
  source.setLocal('attempt', '{"billNo":"SO-1"}');
  // Salvage reads an intact table leaf by leaf in the order of its row ids, so the first test can
  // compare without sorting.
  const rows = source.all(`select * from sales where _status <> 'synced' order by rowid`);
  waiting = rows.map((row) => ({ ...row, is_void: row.is_void === 1 })) as unknown as AnyRow[];
});
afterAll(() => {
  source.close();
  rmSync(folder, { recursive: true });
});

/** The file as it lies there while the program runs: much of it is still in the log alone. */
function copy({ isCheckpointed }: { readonly isCheckpointed: boolean }): void {
  rmSync(`${file}-wal`, { force: true });
  // Empties the log as well. Otherwise its copies of the pages would stand in for the damaged
  // ones.
  if (isCheckpointed) source.all('pragma wal_checkpoint(truncate)');
  for (const end of ['', '-wal']) copyFileSync(join(folder, `source.db${end}`), `${file}${end}`);
}

/**
 * Pages count from 1, so page 1 covers the bytes from 0 up to 4096.
 */
function zero(firstPage: number, pages = 1): void {
  const bytes = readFileSync(file);
  bytes.fill(0, (firstPage - 1) * PAGE, (firstPage - 1 + pages) * PAGE);
  writeFileSync(file, bytes);
}

const rootOf = (name: string) =>
  source.first<{ rootpage: number }>('select rootpage from sqlite_master where name = ?', [name])?.rootpage ??
  0;
const salvagedSales = () => salvageFile(file, schema).waiting.get('sales') ?? [];

it('finds all that waits, also what only the log has', () => {
  copy({ isCheckpointed: false });
  expect(statSync(file).size).toBeLessThan(statSync(`${file}-wal`).size);
  const { waiting: found, local } = salvageFile(file, schema);
  expect(Object.fromEntries(found)).toEqual({ sales: waiting, products: [] });
  expect(local).toEqual(new Map([['attempt', '{"billNo":"SO-1"}']]));
  // With the file empty, the page size and all rows must come from the log alone.
  truncateSync(file);
  expect(salvagedSales()).toEqual(waiting);
});

// With the header overwritten and the log empty, the page size falls back to 4096. The flag `r+`
// changes the first 100 bytes in place, where the default would cut off the rest of the file.
it.each<[string, () => void]>([
  ['the header is overwritten', () => writeFileSync(file, Buffer.alloc(100, 7), { flag: 'r+' })],
  ['the page is lost that leads to all tables', () => zero(1)],
  ['the page is lost that leads to all rows of the table', () => zero(rootOf('sales'))],
  ['an index is lost', () => zero(rootOf('sales_bill_no'))],
])('loses nothing when %s', (_, damage) => {
  copy({ isCheckpointed: true });
  damage();
  // Leaves found outside the tree are added at the end, so the order of the rows may differ.
  const byId = (a: AnyRow, b: AnyRow) => a.id.localeCompare(b.id);
  expect(salvagedSales().toSorted(byId)).toEqual(waiting.toSorted(byId));
});

// The number is the share of waiting rows that must be exceeded: 0.9 of 200 means more than 180.
// The 99 extra bytes make the file end inside a page.
it.each<[string, () => void, number]>([
  ['pages in the middle are full of zeros', () => zero(Math.floor(statSync(file).size / PAGE / 2), 8), 0.9],
  ['the file is cut short', () => truncateSync(file, Math.floor(statSync(file).size / 2) + 99), 0.3],
])('loses only what stood on lost pages when %s', (_, damage, least) => {
  copy({ isCheckpointed: true });
  damage();
  const found = salvagedSales();
  // What is found must match waiting rows exactly, so a garbled row fails even if enough others
  // are there.
  expect(waiting).toEqual(expect.arrayContaining([...found]));
  expect(found.length / waiting.length).toBeGreaterThan(least);
});

it('makes nothing of a file that holds something else', () => {
  rmSync(`${file}-wal`, { force: true });
  // The last two contents mark their pages as inner pages (5) and leaves (13). A leaf full of 13s
  // claims 3341 cells, each at byte 3341, which lies inside the list of cells itself, so all are
  // dropped.
  for (const content of ['', 'x', '\u0005'.repeat(3 * PAGE), '\r'.repeat(3 * PAGE)]) {
    writeFileSync(file, content);
    const { waiting: found, local } = salvageFile(file, schema);
    expect([...found.values(), [...local]].flat()).toEqual([]);
  }
});
