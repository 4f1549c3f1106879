import { DatabaseSync } from 'node:sqlite';
import { type Database, eq, generateId, type SqlRow, Storage } from '@marwinto/object-store';
import { buildInOutStockQuantitySqlExpressions } from '@marwinto/shared/stock';
import { type Measured, measure, measureEach, report, summarise } from '@marwinto/tools/bench';
import { type OpenShop, openShop } from '@marwinto/tools/shop';
import { createDatabaseLocalStorage } from './database/local-storage.ts';
import { PartnerAccountBalance, SkuInventoryBalance } from './database/schema/projections.ts';
import { schema } from './database/schema/schema.ts';
import { authorizeSeller } from './database/testing/shop.ts';
import { dbWriter } from './database/writer.ts';
import { bindProjectionHintStorage } from './projections/hints.ts';
import { InventoryProjectionService } from './projections/inventory.ts';
import { PartnerAccountProjectionService } from './projections/partner-accounts.ts';

/** The work that staff wait for in a shop with years of history. */

const LINES_OF_A_SALE = 20;
const SALES = 300;
const WARM_UP = 60;

const large = openShop({ skus: 100_000, movements: 1_000_000 });
const small = openShop({ skus: 10_000, movements: 100_000 });
const { database, tenantId } = large;

const opened = await measureEach(() => new Storage({ file: large.file, schema }).close());
report('open the database', opened, { maxMs: 200 });

// Rebuilds

const projections = projectionsOf(large);
const buildStock = () => projections.stock.initialBuildForTenant(tenantId);
const firstBuild = await measureEach(buildStock, { rounds: 1, warmUp: 0 });
const rebuild = await measureEach(buildStock, { rounds: 5 });
const beside = { name: 'its bare sums', measured: await measureBareSums() };
report('add up all stock for the first time', firstBuild, { beside, maxRatio: 3 });
report('add up all stock again', rebuild, { beside, maxRatio: 3 });

/** The projections as the client keeps them while it runs. */
function projectionsOf({ database }: OpenShop) {
  bindProjectionHintStorage(database, createDatabaseLocalStorage(database));
  return {
    stock: new InventoryProjectionService(database),
    accounts: new PartnerAccountProjectionService(database),
  };
}

async function measureBareSums(): Promise<Measured> {
  const { inScaled, outScaled } = buildInOutStockQuantitySqlExpressions({
    quantity: 'quantity',
    type: 'type',
    referenceType: 'reference_type',
  });
  const bare = new DatabaseSync(large.file);
  const sums = bare.prepare(
    `select shop_id, sku_business_id, sum(${inScaled}), sum(${outScaled}) from stock_movements
    where tenant_id = ? and is_deleted = 0 group by shop_id, sku_business_id`,
  );
  const measured = await measureEach(() => sums.all(tenantId), { rounds: 5, warmUp: 1 });
  bare.close();
  return measured;
}

// Single balances

await projections.accounts.initialBuildForTenant(tenantId);
const stocks = database.collection(SkuInventoryBalance);
const someStocks = stocks.query().rows().slice(0, 1000);
const accounts = database.collection(PartnerAccountBalance);
const someAccounts = accounts.query(eq('partner_type', 'customer')).rows().slice(0, 1000);
report(
  `read one SKU's stock`,
  measureNext(someStocks, ({ shop_id, sku_business_id }) =>
    stocks
      .query(eq('tenant_id', tenantId), eq('shop_id', shop_id), eq('sku_business_id', sku_business_id))
      .firstRow(),
  ),
  { maxMs: 1 },
);
report(
  `read one customer's balance`,
  measureNext(someAccounts, ({ shop_id, partner_id }) =>
    accounts
      .query(eq('tenant_id', tenantId), eq('shop_id', shop_id), eq('partner_id', partner_id))
      .firstRow(),
  ),
  { maxMs: 1 },
);

/** Takes another item each time, so that no call finds what the last one has just read. */
function measureNext<Item>(items: readonly Item[], work: (item: Item) => unknown): Measured {
  let next = 0;
  return measure(() => {
    const item = items[next++ % items.length];
    if (item === undefined) throw new Error('There is nothing to read');
    return work(item);
  });
}

// Sales

const counters = { large: await openCounter(large, projections), small: await openCounter(small) };
const sales: Times = { large: [], small: [] };
const updates: Times = { large: [], small: [] };
for (let sale = 0; sale < SALES; sale++) {
  // Both shops take turns, so that a busy moment of the machine falls on both.
  for (const size of ['large', 'small'] as const) {
    const { sell, update } = counters[size];
    sales[size].push(await timeOf(sell));
    updates[size].push(await timeOf(update));
  }
}
reportBoth(`commit a sale of ${LINES_OF_A_SALE} lines`, sales, 1.2);
reportBoth('bring stock and balances up to date after it', updates, 2);

large.close();
small.close();

type Times = Readonly<Record<'large' | 'small', number[]>>;

async function timeOf(work: () => Promise<void>): Promise<number> {
  const { median } = await measureEach(work, { rounds: 1, warmUp: 0 });
  return median;
}

function reportBoth(name: string, times: Times, maxRatio: number): void {
  const beside = { name: 'with a tenth of the history', measured: middle(times.small) };
  report(name, middle(times.large), { maxMs: 15, beside, maxRatio });
}

/**
 * The times of the fastest fifth. Other work of the machine only ever adds to them, and never the same to both shops,
 * while history itself adds little: a sale touches some 300 pages, of which fewer are in the cache of a larger file.
 */
function middle(times: readonly number[]): Measured {
  const sorted = times.slice(WARM_UP).sort((a, b) => a - b);
  return summarise(sorted.slice(0, sorted.length / 5));
}

async function openCounter(shop: OpenShop, { stock, accounts } = projectionsOf(shop)) {
  const update = async () => {
    await stock.ensureProjectionReadyForTenant(shop.tenantId);
    await accounts.ensureProjectionReadyForTenant(shop.tenantId);
  };
  await update();
  return { update, sell: await prepareSales(shop) };
}

/** Answers a function that sells the goods of an earlier sale again, as its cashier would, and of another each time. */
async function prepareSales({ database, tenantId }: OpenShop): Promise<() => Promise<void>> {
  const sold = database.storage.all<SoldOrder>(
    `select id, bill_no as billNo, shop_id as shopId, operated_by as userId from sales_orders
    where is_latest = 1 and status <> 'cancelled' and payment_method <> 'balance'
      and bill_no in (select bill_no from sales_order_details group by bill_no having count(*) = ?)`,
    [LINES_OF_A_SALE],
  );
  const sales = Array.from({ length: SALES }, (_, index) => {
    const order = sold[index % sold.length];
    if (!order) throw new Error(`The shop has no sale of ${LINES_OF_A_SALE} lines`);
    const { shopId, userId } = order;
    return { rows: copyOfSale(database, order), seller: { tenantId, shopId, userId } };
  });
  return async () => {
    const sale = sales.pop();
    if (!sale) throw new Error('All sales are sold');
    const prepare = () => sale.rows.map(({ collection, row }) => collection.prepareCreateFromRaw(row));
    const authority = await authorizeSeller(sale.seller);
    await dbWriter(database, () => ({ ops: prepare(), result: undefined }), authority);
  };
}

interface SoldOrder {
  readonly id: string;
  readonly billNo: string;
  readonly shopId: string;
  readonly userId: string;
}

/** The rows of a sale under another number, ready to be stored. */
function copyOfSale({ storage, collections }: Database, { id, billNo }: SoldOrder) {
  const orderId = generateId();
  const otherBillNo = `SO-${generateId()}`;
  const isOfSale = `reference_type in ('sale', 'sales') and reference_no = ?`;
  const tables = {
    sales_orders: 'bill_no = ?',
    stock_movements: isOfSale,
    receipts: isOfSale,
    partner_ar_flows: isOfSale,
    sales_order_details: 'bill_no = ?',
  };
  return Object.entries(tables).flatMap(([table, condition]) => {
    const rows = storage.all(`select * from ${table} where ${condition}`, [billNo]);
    const text = JSON.stringify(rows).replaceAll(billNo, otherBillNo).replaceAll(id, orderId);
    const collection = collections.get(table);
    return (JSON.parse(text) as SqlRow[]).flatMap((row) => {
      const isOrder = row.id === orderId;
      return collection
        ? { collection, row: { ...row, id: isOrder ? orderId : generateId(), _status: 'created' } }
        : [];
    });
  });
}
