/*
 * Checks the summary reports of a period by storing raw documents and comparing the figures that
 * come out. One helper reads the reports of a single day, by default with full rights and for one
 * shop; another fills a shop with orders and exchanges for the cases on sales and on rights. The
 * other cases store their own purchases or stock movements. Goods from the line fixture cost 5
 * apiece, which the profit figures rest on.
 */
import type { Database } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import {
  Color,
  Product,
  ProductSku,
  PurchaseOrder,
  PurchaseOrderDetail,
  PurchaseReturn,
  PurchaseReturnDetail,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
  StockMovement,
  User,
} from '../database/index.ts';
import { OTHER_SHOP, SHOP } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { readBusinessReports } from './business-reports.ts';
import { DAY, line, NOON, order, runtimeOf, scopeOf } from './testing/documents.ts';

const read = (database: Database, permissions: readonly string[] = ['*'], allShops = false) =>
  readBusinessReports(database, scopeOf(permissions), runtimeOf(database), {
    startDay: DAY,
    endDay: DAY,
    allShops,
  });

async function openTradingShop(): Promise<Database> {
  const database = openTestDatabase();
  await storeCurrentRows(database, User, { id: 'U1', name: '林晓燕' });
  // Order C lies in another shop and must not show in the figures. The creator of order B has no
  // User row, so his id has to serve as his name.
  await storeCurrentRows(
    database,
    SalesOrder,
    order('A', 200, { discount_amount: 20, final_amount: 180, created_by: 'U1' }),
    order('B', 50, { created_by: 'gone' }),
    order('C', 1000, { shop_id: OTHER_SHOP, created_by: 'U1' }),
  );
  await storeCurrentRows(
    database,
    SalesOrderDetail,
    line('A', 200, 10),
    line('B', 50, 2),
    line('C', 1000, 1),
  );
  const exchange = { bill_date: NOON, created_by: 'U1' };
  // X hands out 80, takes back 40 and grants 10 off, so 30 is due. Y is a mere return that pays
  // back 20.
  await storeCurrentRows(
    database,
    SalesExchange,
    {
      ...exchange,
      bill_no: 'X',
      out_total_amount: 80,
      return_total_amount: 40,
      discount_amount: 10,
      net_amount: 30,
    },
    { ...exchange, bill_no: 'Y', return_total_amount: 20, net_amount: -20 },
  );
  await storeCurrentRows(database, SalesExchangeOutDetail, line('X', 80, 4));
  await storeCurrentRows(database, SalesExchangeReturnDetail, line('X', 40, 1), line('Y', 20, 1));
  return database;
}

describe('the reports of a period', () => {
  it('tell what was sold, what came back and who sold it', async () => {
    const { filter, salesOverview, returnAnalysis, staffSales } = await read(await openTradingShop());
    expect(filter).toEqual({ startDay: DAY, endDay: DAY, shopId: SHOP });
    // Sales are 180 + 50 + 30 - 20 = 240 for 10 + 2 + 4 - 1 - 1 = 14 pieces, which cost 70. That
    // leaves 170, or 70.83 per cent. Exchanges change the amounts but don't count as orders.
    expect(salesOverview).toEqual({
      salesAmount: 240,
      totalQuantity: 14,
      orderCount: 2,
      costAmount: 70,
      grossProfit: 170,
      profitRate: 70.83,
    });
    // Before discounts and returns, 200 + 50 + 80 = 330 for 16 pieces; less 30 and 60 this gives
    // the same 240 as the overview. The return rate is the fraction 2 / 16, whereas profitRate is
    // a percentage.
    expect(returnAnalysis).toEqual({
      grossSalesQuantity: 16,
      grossSalesAmount: 330,
      discountAmount: 30,
      netAmount: 240,
      returnQuantity: 2,
      returnAmount: 60,
      returnRate: 0.125,
      returnOrderCount: 2,
    });
    // The exchange counts with what went out, less its discount; a mere return doesn't.
    expect(staffSales).toEqual([
      { staffId: 'U1', staffName: '林晓燕', salesAmount: 250, orderCount: 2 },
      { staffId: 'gone', staffName: 'gone', salesAmount: 50, orderCount: 1 },
    ]);
  });

  it('take purchases less discounts and what went back to the supplier', async () => {
    const database = openTestDatabase();
    // The total of 1050 is before the discount. 1000 less the 200 that went back leaves 800, and
    // 10 - 2 = 8 pieces.
    const bought = order('PO', 1050, { discount_amount: 50, final_amount: 1000 });
    await storeCurrentRows(database, PurchaseOrder, bought as Partial<PurchaseOrder['raw']>);
    const { total_cost: _, ...goods } = line('PO', 1050, 10);
    await storeCurrentRows(database, PurchaseOrderDetail, goods);
    await storeCurrentRows(database, PurchaseReturn, { bill_no: 'PR', bill_date: NOON, total_amount: 200 });
    await storeCurrentRows(database, PurchaseReturnDetail, line('PR', 200, 2));
    expect((await read(database)).purchaseOverview).toEqual({
      purchaseAmount: 800,
      purchaseQuantity: 8,
      returnAmount: 200,
      orderCount: 1,
    });
    // This return has no lines to bear out its total. It still lowers the amount by 1, and the
    // report adds a doubt that names the bill.
    await storeCurrentRows(database, PurchaseReturn, { bill_no: 'bad', bill_date: NOON, total_amount: 1 });
    expect((await read(database)).purchaseOverview).toMatchObject({
      purchaseAmount: 799,
      doubt: '单据 bad 的合计与明细不一致，请核对',
    });
  });

  it('value the stock at what each SKU has cost', async () => {
    const database = openTestDatabase();
    // A deleted colour still gives its name to the goods that have it.
    await storeCurrentRows(database, Color, { id: 'red', name: '红', is_deleted: true });
    await storeCurrentRows(database, Product, { business_id: 'P', code: 'A1', cost_price: 20 });
    const sku = { product_business_id: 'P' };
    // 'own' states a cost price of 0, which counts as a price and isn't replaced by the product's
    // 20; 'common' states none and takes the 20. The deleted SKU stays out in spite of its 100
    // pieces.
    await storeCurrentRows(
      database,
      ProductSku,
      { ...sku, business_id: 'own', cost_price: 0, color_id: 'red', sku: 'A1__红' },
      { ...sku, business_id: 'common' },
      { ...sku, business_id: 'deleted', is_deleted: true },
    );
    const moved = (sku_business_id: string, quantity: number, shop_id = SHOP) =>
      ({ sku_business_id, type: 'purchase', quantity, shop_id }) as const;
    await storeCurrentRows(
      database,
      StockMovement,
      moved('own', 7),
      moved('common', -3),
      moved('common', 5, OTHER_SHOP),
      moved('deleted', 100),
    );
    // 7 - 3 = 4 pieces, worth 7 × 0 - 3 × 20 = -60: negative stock lowers the value instead of
    // counting as nothing.
    const ofShop = { totalQuantity: 4, totalValue: -60, skuCount: 2 };
    expect((await read(database)).inventorySummary).toMatchObject({
      ...ofShop,
      topItems: [
        { skuBusinessId: 'own', productCode: 'A1', sku: 'A1__红', colorName: '红', costPrice: 0 },
        { skuBusinessId: 'common', currentQuantity: -3, costPrice: 20, totalValue: -60 },
      ],
    });
    // With the other shop included, 'common' has -3 + 5 = 2 pieces, worth 40.
    expect((await read(database, ['*'], true)).inventorySummary).toMatchObject({ totalValue: 40 });
    // This user asks for all shops but gets his own. He sees quantities, while prices and values
    // are null.
    const keeper = await read(database, ['sensitive.inventory.view'], true);
    expect(keeper.filter.shopId).toBe(SHOP);
    expect(keeper.inventorySummary).toMatchObject({
      ...ofShop,
      totalValue: null,
      topItems: [{ costPrice: null, totalValue: null }, {}],
    });
  });

  it('value goods without a cost price at what they last cost', async () => {
    const database = openTestDatabase();
    // Here the 0 stands on the product and not on a SKU, and the cost is sought in the stock
    // movements instead.
    await storeCurrentRows(database, Product, { business_id: 'P', code: 'A1', cost_price: 0 });
    const moved = (sku_business_id: string, change: Partial<StockMovement['raw']>) =>
      ({
        sku_business_id,
        type: 'purchase',
        quantity: 4,
        occurred_at: 5,
        reference_no: 'PO',
        ...change,
      }) as const;
    for (const business_id of ['unit', 'total', 'free']) {
      await storeCurrentRows(database, ProductSku, { business_id, product_business_id: 'P' });
    }
    // A purchase at 5000, later than the others; the movement with the same reference number and
    // the opposite quantity takes it back.
    const typo = {
      unit_cost: 5000,
      occurred_at: 9,
      reference_no: 'PO-2',
      reference_type: 'purchase',
    } as const;
    // 'unit' takes the 50 of its latest purchase that still holds: the 40 is older, the movement
    // at 8 names no cost and the 5000 was cancelled. 'total' gets 10 / 4 = 2.5 from its total
    // cost, and 'free' has nothing to go by.
    await storeCurrentRows(
      database,
      StockMovement,
      moved('unit', { unit_cost: 50 }),
      moved('unit', { unit_cost: 40, occurred_at: 4 }),
      moved('unit', { quantity: -1, occurred_at: 8 }),
      moved('unit', typo),
      moved('unit', { ...typo, quantity: -4, reference_type: 'purchase_cancellation' }),
      moved('total', { total_cost: 10 }),
      moved('free', {}),
    );
    const { inventorySummary } = await read(database);
    const costs = inventorySummary?.topItems.map((item) => [item.skuBusinessId, item.costPrice]) ?? [];
    expect(Object.fromEntries(costs)).toEqual({ unit: 50, total: 2.5, free: 0 });
    // 'unit' has 4 + 4 - 1 + 4 - 4 = 7 pieces, so the value is 7 × 50 + 4 × 2.5 + 4 × 0 = 360.
    expect(inventorySummary?.totalValue).toBe(360);
  });

  it('hold only what the user may see', async () => {
    const database = await openTradingShop();
    const seller = await read(database, ['reports.sales.view']);
    expect(seller).toMatchObject({
      salesOverview: { salesAmount: 240, costAmount: null, grossProfit: null, profitRate: null },
      purchaseOverview: null,
      financeOverview: null,
      inventorySummary: null,
    });
    // The staff ranking is an empty list where other parts are null. An income of 0 means that no
    // receipt is stored, which isn't the same as a part that may not be seen.
    expect(await read(database, ['reports.account.view'])).toMatchObject({
      salesOverview: null,
      returnAnalysis: null,
      staffSales: [],
      financeOverview: { totalIncome: 0 },
    });
    // The right to purchase prices opens the purchases as well; none are stored, so the count is
    // 0.
    const buyer = await read(database, ['reports.sales.view', 'sensitive.price.purchase']);
    expect(buyer.purchaseOverview).toMatchObject({ orderCount: 0 });
  });
});
