/*
 * Tests that database files of older versions reach the present schema with their rows intact or
 * converted as intended. Each test builds an old file with createHistoricalFile, fills it, closes
 * it and opens the same path again as a Storage with the migrations, which upgrades it on opening.
 * The result is compared with a new database through structureOf, or with the expected rows
 * through queries. The helpers at the end share the path in `file`, which is renewed for each
 * test.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Migration, readFileVersion, type SqlRow, Storage, sql } from '@marwinto/object-store';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { schema } from '../schema.ts';
import { createHistoricalFile } from '../testing/historical-file.ts';
import { migrations } from './index.ts';

let folder: string;
let file: string;

// A real file is needed, since the upgrade happens when a second Storage opens what the first has
// left on disk. A new folder for each test keeps versions from mixing.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'migrations-'));
  file = join(folder, 'catalog.db');
});

afterEach(() => rmSync(folder, { recursive: true }));

/** The versions whose files tills may still have, up to the one before the present. */
const RECENT = Array.from({ length: schema.version - 23 }, (_, index) => 23 + index);

// The new database is built straight from the schema without any step, so a column, index or
// statistic that was added to the models but not to a step, or the other way round, shows up here.
it.each([9, 16, 20, ...RECENT])('makes a file of version %i equal to a new one', (version) => {
  createHistoricalFile(file, version).close();
  const migrated = new Storage({ file, schema, migrations });
  const fresh = new Storage({ file: ':memory:', schema });
  expect(migrated.migratedFrom).toBe(version);
  expect(structureOf(migrated)).toEqual(structureOf(fresh));
  migrated.close();
});

// The steps after version 21 only add tables, columns and indexes, so rows from version 23 on must
// come through unchanged, including _status and _changed, which mark what is still to be sent.
it.each(RECENT)('keeps every row of version %i as it waits to be synchronised', (version) => {
  const old = createHistoricalFile(file, version);
  const rows = new Map(tablesOf(old).map((table) => [table, fillRow(old, table)]));
  old.close();

  const migrated = new Storage({ file, schema, migrations });
  // Guards the loop below, which would pass without checking anything if no tables were found.
  expect(rows.size).toBeGreaterThan(50);
  // Matching against a list of one demands exactly one row in each table, while columns added by
  // later steps are allowed.
  for (const [table, row] of rows) expect(migrated.all(`select * from ${table}`)).toMatchObject([row]);
  migrated.close();
});

// The failing step comes last, after the real ones have done their work. That the file still
// reports version 23 shows that the whole upgrade is undone together and not just the step that
// failed.
it('leaves the old file usable when a step fails', () => {
  const old = createHistoricalFile(file, 23);
  const row = fillRow(old, 'products');
  old.close();

  const mistake = sql('update products set no_such_column = 1');
  const failing: Migration = { toVersion: schema.version, actions: [mistake] };
  expect(() => new Storage({ file, schema, migrations: [...migrations, failing] })).toThrow('no_such_column');
  expect(readFileVersion(file)).toBe(23);

  // The same file must then upgrade normally, with its row still there.
  const migrated = new Storage({ file, schema, migrations });
  expect(migrated.all('select * from products')).toMatchObject([row]);
  migrated.close();
});

// Later steps add this same column and this same table. They have to accept what exists, keep its
// values and supply the columns that the narrow table lacks, rather than fail on a duplicate.
it('takes over tables and columns that an older program has added in its own way', () => {
  const old = createHistoricalFile(file, 24);
  old.execute(
    'alter table sales_exchanges add column payment_method text',
    `insert into sales_exchanges (id, payment_method) values ('exchange', 'cash')`,
    'create table customer_asset_flows (id text primary key not null, _status text, _changed text, tenant_id text)',
  );
  old.close();

  const migrated = new Storage({ file, schema, migrations });
  expect(structureOf(migrated)).toEqual(structureOf(new Storage({ file: ':memory:', schema })));
  expect(migrated.all('select payment_method from sales_exchanges')).toEqual([{ payment_method: 'cash' }]);
  migrated.close();
});

describe('prices of packs become prices of pieces', () => {
  const pack = { is_pack_price: 1, pack_ratio: 12 };

  // Only rows with is_pack_price 1 and a ratio of at least 2 change: 120 / 12 = 10, and 100 / 12
  // is rounded to 8 decimals. An empty price stays empty. A unit_cost_snapshot is divided only
  // where total_cost is null, so 60 stays 60 beside a total of 5 and becomes 5 without one. The
  // supplier row needs is_latest 1 because a later step deletes rows with 0.
  it.each([
    ['sales_order_details', { ...pack, unit_price: 120 }, { unit_price: 10 }],
    ['sales_order_details', { ...pack, unit_price: 100 }, { unit_price: 8.33333333 }],
    ['sales_order_details', { ...pack, unit_price: null }, { unit_price: null }],
    ['sales_order_details', { ...pack, pack_ratio: 1, unit_price: 120 }, { unit_price: 120 }],
    ['sales_order_details', { ...pack, is_pack_price: 0, unit_price: 120 }, { unit_price: 120 }],
    [
      'purchase_return_details',
      { ...pack, unit_cost_snapshot: 60, total_cost: 5 },
      { unit_cost_snapshot: 60, total_cost: 5 },
    ],
    ['purchase_return_details', { ...pack, unit_cost_snapshot: 60 }, { unit_cost_snapshot: 5 }],
    ['inventory_transfer_details', { ...pack, unit_cost_snapshot: 60 }, { unit_cost_snapshot: 5 }],
    ['stock_movements', { ...pack, unit_cost: 12, unit_price: 24 }, { unit_cost: 1, unit_price: 2 }],
    ['product_sku_suppliers', { ...pack, is_latest: 1, supplier_price: 36 }, { supplier_price: 3 }],
  ])('in %s: %o', (table, row, expected) => {
    // The _status must come out as it went in: converting a price is no change that the sync marks
    // should show.
    const migrated = migrate(16, { [table]: [{ id: 'row', _status: 'updated', ...row }] });
    expect(migrated.all(`select * from ${table}`)).toMatchObject([{ ...expected, _status: 'updated' }]);
    migrated.close();
  });

  // Products and SKUs hold no ratio of their own, so it comes from product_unit_conversions by
  // tenant and product. Ratio 12 wins here: 20 is newer but deleted, and 1 is newest but below 2.
  // So 60 becomes 5 and 120 becomes 10. The hat has no conversion and the other tenant's coat may
  // not borrow this one, so both keep their prices.
  it('by the conversion of the product that changed last', () => {
    const goods = { tenant_id: 't', is_latest: 1, is_pack_price: 1, cost_price: 60, retail_price: 120 };
    const conversion = { tenant_id: 't', product_business_id: 'coat', is_deleted: 0 };
    const migrated = migrate(16, {
      products: [
        { ...goods, id: 'coat', business_id: 'coat' },
        { ...goods, id: 'without a pack', business_id: 'hat' },
        { ...goods, id: 'of another tenant', business_id: 'coat', tenant_id: 'other' },
      ],
      product_skus: [{ ...goods, id: 'coat-red', business_id: 'coat-red', product_business_id: 'coat' }],
      product_unit_conversions: [
        { ...conversion, id: '1', pack_ratio: 10, last_modified: 1 },
        { ...conversion, id: '2', pack_ratio: 12, last_modified: 2 },
        { ...conversion, id: '3', pack_ratio: 20, last_modified: 3, is_deleted: 1 },
        { ...conversion, id: '4', pack_ratio: 1, last_modified: 4 },
      ],
    });
    const prices = 'select id, cost_price, retail_price from';
    expect(migrated.all(`${prices} products union all ${prices} product_skus order by id`)).toEqual([
      { id: 'coat', cost_price: 5, retail_price: 10 },
      { id: 'coat-red', cost_price: 5, retail_price: 10 },
      { id: 'of another tenant', cost_price: 60, retail_price: 120 },
      { id: 'without a pack', cost_price: 60, retail_price: 120 },
    ]);
    migrated.close();
  });
});

describe('of several live rows of one product', () => {
  const head = { tenant_id: 't', business_id: 'coat', is_latest: 1, is_deleted: 0, _status: 'synced' };

  // The cases follow the order of ranking. The sync status counts first, with 'created' before
  // 'updated' before 'synced', whatever the times say: an update at 9 loses to a creation without
  // a time. Then the greater last_modified wins, and between equals the lower rowid, which is the
  // row inserted first.
  it.each([
    [
      'the one that the server lacks',
      'second',
      { _status: 'updated', last_modified: 9 },
      { _status: 'created' },
    ],
    ['the one changed here', 'second', { last_modified: 9 }, { _status: 'updated', last_modified: 1 }],
    ['the one that the server changed last', 'second', { last_modified: 8 }, { last_modified: 9 }],
    ['the earlier of equal ones', 'first', {}, {}],
  ])('stays %s', (_, survivor, first, second) => {
    const migrated = migrate(19, {
      products: [
        { ...head, id: 'first', ...first },
        { ...head, id: 'second', ...second },
      ],
    });
    expect(migrated.all('select id from products')).toEqual([{ id: survivor }]);
    migrated.close();
  });

  // Rows with is_latest 0 go first, even 'old coat' with the newest time. Then 'coat' and 'red'
  // win by last_modified. The alert on 'lost red' moves to 'red', whose product_id moves from
  // 'lost coat' to 'coat'. The alert on 'old red' has no SKU left to follow and is deleted.
  it('and of one SKU, alerts and SKUs follow the one that stays', () => {
    const sku = { ...head, business_id: 'coat-red', product_business_id: 'coat', product_id: 'lost coat' };
    const migrated = migrate(18, {
      products: [
        { ...head, id: 'lost coat', last_modified: 1 },
        { ...head, id: 'coat', last_modified: 2 },
        { ...head, id: 'old coat', is_latest: 0, last_modified: 3 },
        { ...head, id: 'nameless 1', business_id: '' },
        { ...head, id: 'nameless 2', business_id: '' },
      ],
      product_skus: [
        { ...sku, id: 'lost red', last_modified: 1 },
        { ...sku, id: 'red', last_modified: 2 },
        { ...sku, id: 'old red', is_latest: 0 },
      ],
      stock_alerts: [
        { id: 'follows', sku_id: 'lost red' },
        { id: 'stays', sku_id: 'red' },
        { id: 'goes with its SKU', sku_id: 'old red' },
      ],
    });
    expect(migrated.all('select id from products')).toEqual([
      { id: 'coat' },
      { id: 'nameless 1' },
      { id: 'nameless 2' },
    ]);
    expect(migrated.all('select id, product_id from product_skus')).toEqual([
      { id: 'red', product_id: 'coat' },
    ]);
    expect(migrated.all('select id, sku_id from stock_alerts')).toEqual([
      { id: 'follows', sku_id: 'red' },
      { id: 'stays', sku_id: 'red' },
    ]);
    migrated.close();
  });
});

/** Brings rows of an old version to the present one. */
function migrate(version: number, tables: Readonly<Record<string, readonly SqlRow[]>>): Storage {
  const old = createHistoricalFile(file, version);
  for (const [table, rows] of Object.entries(tables)) for (const row of rows) insert(old, table, row);
  old.close();
  return new Storage({ file, schema, migrations });
}

/** Stores a row that has a value in every column. */
function fillRow(storage: Storage, table: string): SqlRow {
  const columns = storage.all<{ name: string; type: string }>(`select name, type from pragma_table_info(?)`, [
    table,
  ]);
  // A text column gets its own name as its value, so a migration that mixed up two of them would
  // be noticed. The type is lowered first because its case may differ between files.
  const values = columns.map(({ name, type }) => [name, type.toLowerCase() === 'text' ? name : 1]);
  // The sync columns come after the spread so that they replace the generated values.
  const row: SqlRow = { ...Object.fromEntries(values), _status: 'updated', _changed: 'remark,status' };
  insert(storage, table, row);
  return row;
}

function insert(storage: Storage, table: string, row: SqlRow): void {
  // Object.keys and Object.values run in the same order, which keeps each value with its column.
  // Names are written into the statement because SQLite can bind only values.
  const values = Object.values(row);
  storage.run(
    `insert into ${table} (${Object.keys(row).join(', ')}) values (${values.map(() => '?').join(', ')})`,
    values,
  );
}

function tablesOf(storage: Storage): string[] {
  return storage
    .all<{ name: string }>(
      `select name from sqlite_master where type = 'table' and name not in ('local_storage', 'sqlite_stat1')`,
    )
    .map(({ name }) => name);
}

/** Tables with their columns, indexes with their keys and statistics, in an order that doesn't depend on their age. */
function structureOf(storage: Storage): object {
  // Sorting by name matters because `alter table` puts new columns at the end, while a new table
  // has them in the order of the model. Only names and types are compared, not defaults or
  // nullability.
  const columns = storage.all(
    `select t.name as "table", c.name, lower(c.type) as type
    from sqlite_master t, pragma_table_info(t.name) c
    where t.type = 'table' and t.name not like 'sqlite_%' order by 1, 2`,
  );
  // The filter on c.key drops the rowid that SQLite appends to an index. Each key column is joined
  // with its direction, so a descending column reads as its name and 1, an ascending one as its
  // name and 0.
  const indexes = storage.all(
    `select i.name, i.tbl_name, l."unique", l.partial, group_concat(c.name || c.desc) as key
    from sqlite_master i, pragma_index_list(i.tbl_name) l, pragma_index_xinfo(i.name) c
    where i.type = 'index' and l.name = i.name and c.key group by i.name order by 1`,
  );
  const statistics = storage.all('select idx, stat from sqlite_stat1 order by 1');
  return { columns, indexes, statistics };
}
