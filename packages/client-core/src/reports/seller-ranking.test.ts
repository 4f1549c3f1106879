/*
 * Checks the two lists of the seller ranking, top sellers and slow sellers, and the bills that can
 * be opened from each. Helpers store products, bills and lines in a fresh database per test, and
 * read asks for the ranking of a single day with every permission unless told otherwise. The clock
 * stands at NOON, which bill dates and arrival days are counted from. Many tests change rows after
 * a first read and read again, so the order of their steps matters.
 */
import type { Database } from '@marwinto/object-store';
import type { ReportFilter } from '@marwinto/shared/bridge';
import { buildDeletedSupplierName } from '@marwinto/shared/statements';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  Product,
  ProductCategory,
  ProductSku,
  ProductSupplier,
  PurchaseOrder,
  PurchaseOrderDetail,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
  StockMovement,
  Supplier,
} from '../database/index.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { readProductDocuments } from './product-documents.ts';
import { readSellerRanking } from './seller-ranking.ts';
import { readSlowSellerDocuments } from './slow-sellers.ts';
import { DAY, line, NOON, order, runtimeOf, scopeOf } from './testing/documents.ts';

const DAY_MS = 86_400_000;
const read = (
  database: Database,
  filter: Partial<ReportFilter> = {},
  permissions: readonly string[] = ['*'],
) =>
  readSellerRanking(database, scopeOf(permissions), runtimeOf(database), {
    startDay: DAY,
    endDay: DAY,
    ...filter,
  });

// Only Date is faked; timers stay real, so asynchronous work isn't held up by a stopped clock.
beforeEach(() => void vi.useFakeTimers({ now: NOON, toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

/** Stores a product with its SKUs, each with some stock. */
async function stock(database: Database, id: string, quantities: readonly number[], product: object = {}) {
  await storeCurrentRows(database, Product, { business_id: id, code: id, spec_mode: 'multi', ...product });
  for (const [index, quantity] of quantities.entries()) {
    const sku_business_id = `${id}-${index + 1}`;
    await storeCurrentRows(database, ProductSku, { business_id: sku_business_id, product_business_id: id });
    await storeCurrentRows(database, StockMovement, { sku_business_id, type: 'purchase', quantity });
  }
}

/**
 * Books goods on the product's first SKU. The code on the line differs from the one in the
 * catalogue, so a test can tell which of the two a report shows.
 */
const lineOf = (billNo: string, product: string, amount: number, quantity: number, change: object = {}) =>
  line(billNo, amount, quantity, {
    product_business_id: product,
    sku_business_id: `${product}-1`,
    product_code: 'of the day',
    ...change,
  });

describe('the top sellers', () => {
  async function openShop(): Promise<Database> {
    const database = openTestDatabase();
    await storeCurrentRows(database, ProductCategory, { id: 'shirts', name: '衬衫' });
    await storeCurrentRows(database, Supplier, { id: 'S2', name: '李厂' });
    await stock(database, 'A', [4, 5], { category_id: 'shirts', code: 'A-new' });
    await stock(database, 'B', [1]);
    const link = { product_business_id: 'A' };
    // A has two suppliers, and the ranking is expected to name the default one, S2.
    await storeCurrentRows(
      database,
      ProductSupplier,
      { ...link, business_id: '1', supplier_id: 'S1' },
      { ...link, business_id: '2', supplier_id: 'S2', is_default: true },
    );
    // The lines of bill 1 come to 300 before its discount of 30. A bill whose total, discount and
    // lines disagree would make the ranking fail.
    await storeCurrentRows(
      database,
      SalesOrder,
      order('1', 300, { discount_amount: 30, final_amount: 270 }),
      order('2', 500),
    );
    await storeCurrentRows(
      database,
      SalesOrderDetail,
      lineOf('1', 'A', 200, 2),
      lineOf('1', 'A', 100, 1, { sku_business_id: 'A-2' }),
      lineOf('2', 'B', 500, 1),
    );
    // 160 out, less 100 returned and 10 discount, gives the net 50. The discount is expected to
    // fall on the goods that went out, not on those that came back.
    await storeCurrentRows(database, SalesExchange, {
      bill_no: 'X',
      bill_date: NOON,
      out_total_amount: 160,
      return_total_amount: 100,
      discount_amount: 10,
      net_amount: 50,
    });
    await storeCurrentRows(database, SalesExchangeOutDetail, lineOf('X', 'A', 160, 2));
    await storeCurrentRows(database, SalesExchangeReturnDetail, lineOf('X', 'B', 100, 1));
    return database;
  }

  it('are products with what they brought after discounts and returns', async () => {
    const { topSellers } = await read(await openShop());
    // A sold 2 + 1 + 2 = 5 pieces. B sold one and got one back, so its quantity is 0, yet 500 -
    // 100 = 400 remains because the returned piece was worth less.
    expect(topSellers).toEqual([
      {
        productBusinessId: 'A',
        productCode: 'A-new',
        categoryName: '衬衫',
        supplierName: '李厂',
        quantity: 5,
        outQuantity: 5,
        returnQuantity: 0,
        // 300 less 30, and 160 less 10.
        salesAmount: 420,
        profit: 395,
        inventory: 9,
        skuCount: 2,
      },
      expect.objectContaining({
        productCode: 'B',
        categoryName: '未分类',
        supplierName: null,
        quantity: 0,
        outQuantity: 1,
        returnQuantity: 1,
        salesAmount: 400,
      }),
    ]);
  });

  // Without the right to see profit, a wish to sort by it falls back to the amount, and the filter
  // in the answer says so. The right to view sales alone gives no products.
  it.each([
    [{ sortBy: 'profit' }, ['*'], 'profit', ['B', 'A']],
    [{ sortBy: 'profit' }, ['reports.product.view'], 'amount', ['A', 'B']],
    [{}, ['reports.product.view'], 'quantity', ['A', 'B']],
    [{}, ['reports.sales.view'], 'quantity', []],
  ] as const)('for %j and %j are ranked by %s', async (filter, permissions, sortBy, expected) => {
    const database = await openShop();
    // Cheap to buy, so that it earns more although it brings less.
    database.storage.run(`update sales_order_details set total_cost = 300 where product_business_id = 'A'`);
    // A brings 420 and B 400, but with a cost of 300 on both order lines of A it earns less than
    // B. So the order differs between profit and amount.
    const ranking = await read(database, filter, permissions);
    expect(ranking.filter.sortBy).toBe(sortBy);
    expect(ranking.topSellers.map(({ productBusinessId }) => productBusinessId)).toEqual(expected);
    const isOwner = permissions[0] === '*';
    // Profit and inventory must both be null for anyone but the owner. An empty list passes as
    // well, since every holds when there is nothing to check.
    expect(ranking.topSellers.every(({ profit, inventory }) => (profit ?? inventory) === null)).toBe(
      !isOwner,
    );
  });

  it('are the sums of their bills', async () => {
    const database = await openShop();
    // Leaves only the SKU ids to tell whose order lines these are, as the product code is the same
    // on all of them. The exchange lines keep their product.
    database.storage.run(`update sales_order_details set product_business_id = ''`);
    // This bill is stored after the update and keeps its product, so only its date, a day too
    // early, leaves it out.
    await storeCurrentRows(database, SalesOrder, order('3', 9, { bill_date: NOON - DAY_MS }));
    await storeCurrentRows(database, SalesOrderDetail, lineOf('3', 'A', 9, 1));
    const list = (productId: string, permissions: readonly string[] = ['*']) =>
      readProductDocuments(database, scopeOf(permissions), { startDay: DAY, endDay: DAY }, productId);
    // 270 and 150 make up the 420 that the ranking shows for A. The profit of 255 is 270 less a
    // cost of 15 for three pieces.
    expect(list('A')).toEqual([
      {
        billNo: '1',
        documentType: 'sales_order',
        customerName: '散客',
        billDate: NOON,
        quantity: 3,
        salesAmount: 270,
        profit: 255,
      },
      expect.objectContaining({ billNo: 'X', documentType: 'sales_exchange', quantity: 2, salesAmount: 150 }),
    ]);
    // A return counts against the product in full: one piece and 100 less, while its cost of 5
    // comes back, hence -95.
    expect(list('B')).toMatchObject([{ salesAmount: 500 }, { quantity: -1, salesAmount: -100, profit: -95 }]);
    const rights = ['reports.product.view', 'reports.sales.view'];
    expect(list('A', rights)[0]).toMatchObject({ salesAmount: 270, profit: null });
    // Each right alone is refused; the bills of a product need both.
    for (const right of rights) expect(() => list('A', [right])).toThrow('无权查看商品单据');
  });

  it('name a deleted supplier as his bills do', async () => {
    const database = await openShop();
    database.storage.run(`update suppliers set name = ?, is_deleted = 1`, [buildDeletedSupplierName('S2')]);
    const nameOf = async () => (await read(database)).topSellers[0]?.supplierName;
    // The supplier's row now holds only the name given on deletion, and no bill knows him yet.
    // Once a purchase order carries his old name, that one is shown.
    expect(await nameOf()).toBe('未知供应商');
    await storeCurrentRows(database, PurchaseOrder, {
      bill_no: 'P',
      supplier_id: 'S2',
      supplier_name: '李厂',
    });
    expect(await nameOf()).toBe('李厂');
  });

  it('are not built from bills that do not add up', async () => {
    const database = await openShop();
    // A bill over 10 without any lines makes the whole ranking fail, with its number in the error.
    // The matching line below settles it, and the same read succeeds.
    await storeCurrentRows(database, SalesOrder, order('bad', 10));
    await expect(read(database)).rejects.toMatchObject({ billNo: 'bad' });
    await storeCurrentRows(database, SalesOrderDetail, lineOf('bad', 'A', 10, 1));
    await expect(read(database)).resolves.toBeDefined();
    // Its lines come to the total, but the customer was asked for less without a discount.
    await storeCurrentRows(database, SalesOrder, order('worse', 10, { final_amount: 9 }));
    await storeCurrentRows(database, SalesOrderDetail, lineOf('worse', 'A', 10, 1));
    await expect(read(database)).rejects.toMatchObject({ billNo: 'worse' });
  });
});

describe('the slow sellers', () => {
  const daysAgo = (days: number) => NOON - days * DAY_MS;

  async function buy(database: Database, product: string, days: number) {
    const billNo = `${product}@${days}`;
    await storeCurrentRows(database, PurchaseOrder, { bill_no: billNo, bill_date: daysAgo(days) });
    const { total_cost: _, ...goods } = lineOf(billNo, product, 10, 1);
    await storeCurrentRows(database, PurchaseOrderDetail, goods);
  }

  // The time is part of the bill number, so several sales of one product stay separate bills.
  async function sell(database: Database, product: string, at: number, quantity: number) {
    const billNo = `${product}:${at}`;
    await storeCurrentRows(database, SalesOrder, order(billNo, 10, { bill_date: at }));
    await storeCurrentRows(database, SalesOrderDetail, lineOf(billNo, product, 10, quantity));
  }

  it('came in a while ago and have sold least since', async () => {
    const database = openTestDatabase();
    // The default window is 15 to 60 days, so 14 and 61 fall just outside and 15 just inside. The
    // product without stock has nothing left to sell and is left out.
    for (const [product, days] of Object.entries({
      new: 14,
      edge: 15,
      slow: 30,
      old: 61,
      empty: 30,
      again: 40,
    })) {
      await stock(database, product, [product === 'empty' ? 0 : 8], { cost_price: 3 });
      await buy(database, product, days);
    }
    // The latest purchase counts, so this one makes the product two days old instead of 40 and
    // takes it off the list.
    await buy(database, 'again', 2);
    await sell(database, 'edge', daysAgo(15), 2);
    // One millisecond before the goods came in, so these five don't count; the two sold at that
    // very moment do.
    await sell(database, 'edge', daysAgo(15) - 1, 5);
    await sell(database, 'slow', daysAgo(1), 1);

    // The range is still the single day, yet purchases and sales from weeks before count, because
    // slow sellers go by the days since arrival.
    const { slowSellers, filter } = await read(database);
    expect(filter).toMatchObject({ arrivalDaysMin: 15, arrivalDaysMax: 60 });
    expect(slowSellers).toMatchObject([
      {
        productCode: 'slow',
        salesQuantity: 1,
        arrivalDays: 30,
        inventory: 8,
        costPrice: 3,
        supplierName: '',
      },
      { productCode: 'edge', salesQuantity: 2, lastPurchaseDate: new Date(daysAgo(15)).toISOString() },
    ]);
    // The bills keep to the same start as the ranking: the sale just before the arrival is missing
    // here too.
    const list = (permissions: readonly string[]) =>
      readSlowSellerDocuments(database, scopeOf(permissions), { ...filter, productBusinessId: 'edge' });
    expect(list(['*'])).toEqual([
      {
        billNo: `edge:${daysAgo(15)}`,
        documentType: 'sales_order',
        billDate: daysAgo(15),
        customerName: '散客',
        quantity: 2,
      },
    ]);
    // These rights are enough for the slow sellers themselves, as the next reads show, but not for
    // their bills.
    expect(() => list(['reports.product.view', 'sensitive.inventory.view'])).toThrow('无权查看商品单据');

    const keeper = ['reports.product.view', 'sensitive.inventory.view'];
    // The cost stays hidden from a user who may see the stock. Without the right to the stock
    // there is no list at all.
    expect((await read(database, {}, keeper)).slowSellers).toMatchObject([{ costPrice: null }, {}]);
    expect((await read(database, {}, ['reports.product.view'])).slowSellers).toEqual([]);
    // With the window widened to 100 days, the product that came in 61 days ago joins the other
    // two.
    expect((await read(database, { arrivalDaysMax: 100 })).slowSellers).toHaveLength(3);
  });

  // A negative minimum falls back to 15. 20.9 is cut to 20, and a maximum of 10 below it gives way
  // to 60. A minimum of 70 lies above the default maximum and raises it to 70, so the window never
  // turns around in these cases.
  it.each([
    [{ arrivalDaysMin: -3 }, 15, 60],
    [{ arrivalDaysMin: 20.9, arrivalDaysMax: 10 }, 20, 60],
    [{ arrivalDaysMin: 70 }, 70, 70],
  ])('with %j came in %i to %i days ago', async (filter, arrivalDaysMin, arrivalDaysMax) => {
    expect((await read(openTestDatabase(), filter)).filter).toMatchObject({ arrivalDaysMin, arrivalDaysMax });
  });
});
