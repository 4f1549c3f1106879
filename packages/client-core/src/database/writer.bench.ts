/*
 * Measures two writes against a file that already holds about two million rows: a sale of 20 lines
 * by a seller, and 10,000 projection rows by the system. Filling comes first, as the size of the
 * indexes affects the cost of an insert. The sale is compared with the same kind of rows inserted
 * over a second connection, and both writes are reported against a limit in milliseconds.
 */
import { DatabaseSync } from 'node:sqlite';
import { generateId, type Model } from '@marwinto/object-store';
import { measureEach, report } from '@marwinto/tools/bench';
import { SkuInventoryBalance } from './schema/projections.ts';
import { authorizeSeller, openTemporaryDatabase, prepareSale, SELLER, SHOP, TENANT } from './testing/shop.ts';
import { authorizeSystemSyncWrite } from './write-authority.ts';
import { dbWriter } from './writer.ts';

const MOVEMENTS = 1_000_000;
const LINES_OF_A_SALE = 20;
const ROWS_OF_A_BUILD = 10_000;

const { database, file, close } = openTemporaryDatabase();
const { storage } = database;

/** Adds `count` old rows to a table of documents or ledgers; `n` counts them. */
function fill(table: string, count: number, values: Readonly<Record<string, string>>): void {
  // The values are SQL expressions and not data, so texts carry their own quotes. `values` is
  // spread last and can replace a default.
  const row = {
    id: 'random_id',
    _status: `'synced'`,
    _changed: `''`,
    tenant_id: `'${TENANT}'`,
    shop_id: `'${SHOP}'`,
    is_deleted: '0',
    created_at: '1.7e12 + n * 1000',
    ...values,
  };
  // Ids are random, so that a new row meets the same scattered indexes as in a real shop.
  const randomId = `lower(hex(randomblob(4)) || '-' || hex(randomblob(2)) || '-4000-8000-' || hex(randomblob(6)))`;
  // The counter runs from 0 to `count - 1`. Each `random_id` is replaced by the whole expression,
  // so two random columns of one row differ.
  storage.execute(`
    insert into ${table} (${Object.keys(row).join(', ')})
    with recursive counter (n) as (select 0 union all select n + 1 from counter where n + 1 < ${count})
    select ${Object.values(row).join(', ').replaceAll('random_id', randomId)} from counter`);
}

// SQLite drops the remainder when it divides integers, so rows 0 to 19 share `SO-0` and rows 20 to
// 39 `SO-1`: a million rows make 50,000 bills.
fill('stock_movements', MOVEMENTS, {
  sku_business_id: 'random_id',
  quantity: '-2',
  type: `'sale'`,
  reference_type: `'sales'`,
  reference_no: `'SO-' || n / ${LINES_OF_A_SALE}`,
  operated_by: `'${SELLER}'`,
  occurred_at: '1.7e12 + n * 1000',
});
fill('sales_order_details', MOVEMENTS, {
  sku_business_id: 'random_id',
  product_business_id: 'random_id',
  bill_no: `'SO-' || n / ${LINES_OF_A_SALE}`,
  sequence: '1',
  is_latest: '1',
});
fill('partner_ar_flows', MOVEMENTS / LINES_OF_A_SALE, {
  partner_type: `'customer'`,
  partner_id: 'random_id',
  reference_no: `'SO-' || n`,
  occurred_at: '1.7e12 + n * 1000',
});

const bare = new DatabaseSync(file);
// A negative cache size counts in KiB, so this is 64 MiB.
bare.exec('pragma synchronous = full; pragma cache_size = -65536');

function newSale(): Model[] {
  const skus = Array.from({ length: LINES_OF_A_SALE }, () => ({
    skuId: generateId(),
    productId: generateId(),
  }));
  return prepareSale(database, `SO-${generateId()}`, skus);
}

/** The same rows by the plainest means, without any of the checks. */
function insertBare(models: readonly Model[]): void {
  bare.exec('begin immediate');
  for (const { collection, raw } of models) {
    const columns = Object.keys(raw);
    const places = columns.map(() => '?').join(', ');
    // `node:sqlite` can't bind booleans, so `true` is stored as 1.
    const values = Object.values(raw).map((value) => (typeof value === 'boolean' ? Number(value) : value));
    bare
      .prepare(`insert into ${collection.table.name} (${columns.join(', ')}) values (${places})`)
      .run(...values);
  }
  bare.exec('commit');
}

const seller = await authorizeSeller();
const plain = await measureEach(() => {
  insertBare(newSale());
  // These rows are prepared in `database` but stored over the other connection, so `database`
  // never commits them and its set is emptied by hand.
  database.uncommitted.clear();
});
/**
 * `newSale` runs inside both measurements, so the cost of preparing the rows is part of both
 * results.
 */
const sale = await measureEach(() =>
  dbWriter(database, () => ({ ops: newSale(), result: undefined }), seller),
);
report(`commit a sale of ${LINES_OF_A_SALE} lines`, sale, {
  maxMs: 15,
  beside: { name: 'bare', measured: plain },
});

const system = authorizeSystemSyncWrite('projection_rebuild');
const build = await measureEach(
  () =>
    dbWriter(
      database,
      () => {
        const balances = database.collection(SkuInventoryBalance);
        const ops = Array.from({ length: ROWS_OF_A_BUILD }, () =>
          balances.prepareCreate((balance) => {
            balance.tenantId = TENANT;
            balance.shopId = SHOP;
            balance.skuBusinessId = generateId();
            balance.productBusinessId = generateId();
            balance.quantity = 1;
          }),
        );
        return { ops, result: undefined };
      },
      system,
    ),
  { rounds: 10, warmUp: 2 },
);
report(`store ${ROWS_OF_A_BUILD.toLocaleString('en')} rows of a projection`, build, { maxMs: 500 });

// Closed before `close` removes the folder with the file that this connection has open.
bare.close();
close();
