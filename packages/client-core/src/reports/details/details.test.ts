/*
 * Checks the reports that go down to bills, colours and sizes. Before each case a new database
 * gets one product with one SKU and its stock, and the clock is set to NOON; the sales cases add
 * orders and an exchange. Red and blue goods share the SKU, so the cases show that goods are told
 * apart by the colour and size on their lines as well. Some cases then change stored rows by SQL
 * to stand for incomplete data.
 */
import type { Database } from '@marwinto/object-store';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  InventoryCheck,
  InventoryCheckDetail,
  InventoryTransfer,
  InventoryTransferDetail,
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
} from '../../database/index.ts';
import { OTHER_SHOP, SHOP, TENANT } from '../../database/testing/shop.ts';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import { line, NOON, order, runtimeOf } from '../testing/documents.ts';
import { getSpuSalesRanking } from '../top-sellers.ts';
import {
  getCheckSkuDifferences,
  getOrderList,
  getProductPurchaseRanking,
  getProductSalesRanking,
  getPurchaseSkuDetails,
  getSalesReturnAnalysis,
  getSkuSalesDetails,
  getSlowMovingSkuSalesDetails,
  getTransferSkuDetails,
} from './index.ts';

const DAY_MS = 86_400_000;
/**
 * The scope sets no dates; a case that needs them adds its own.
 */
const scope = { tenantId: TENANT, shopId: SHOP };
const red = { color_name: '红', size_name: 'M' };
const blue = { color_name: '蓝', size_name: '' };
const goods = (billNo: string, amount: number, quantity: number, change: object = {}) => {
  const { total_cost: _, ...rest } = line(billNo, amount, quantity, change);
  return rest;
};

/**
 * Shared by the cases but replaced before each one, so what a case changes by SQL doesn't carry
 * over.
 */
let database: Database;

/** One product whose single SKU was registered in red and in blue, with 8 in stock. */
beforeEach(async () => {
  // Only `Date` is faked, so timers go on as usual and asynchronous work isn't held up. The set
  // time makes ages in days predictable.
  vi.useFakeTimers({ now: NOON, toFake: ['Date'] });
  database = openTestDatabase();
  await storeCurrentRows(database, Product, { business_id: 'P', code: 'A1', spec_mode: 'single' });
  await storeCurrentRows(database, ProductSku, { business_id: 'P-1', product_business_id: 'P', sku: 'A1__' });
  await storeCurrentRows(database, StockMovement, { sku_business_id: 'P-1', type: 'purchase', quantity: 8 });
  // Comes after the movement is stored and before a case runs: the readers are called
  // synchronously, and the ranking expects an inventory of 8.
  await runtimeOf(database).inventory.ensureProjectionReadyForTenant(TENANT);
});
// Gives back the real clock, or later tests in the same process would go on with the faked one.
afterEach(() => void vi.useRealTimers());

describe('sales', () => {
  /** 20 red ones for 200 less 20, and an exchange of 3 of them for 4 blue ones. */
  beforeEach(async () => {
    // Order 2 amounts to 0 and has no lines: it shows in the list of bills but adds nothing to the
    // rankings.
    await storeCurrentRows(
      database,
      SalesOrder,
      order('1', 200, { discount_amount: 20, final_amount: 180, customer_id: 'C' }),
      order('2', 0, { bill_date: NOON + 1, customer_name: '王姐' }),
    );
    await storeCurrentRows(database, SalesOrderDetail, line('1', 200, 20, red));
    // The customer pays the difference of 40 - 30 = 10, while the reports count both sides
    // separately.
    await storeCurrentRows(database, SalesExchange, {
      bill_no: 'X',
      bill_date: NOON,
      out_total_amount: 40,
      return_total_amount: 30,
      net_amount: 10,
    });
    await storeCurrentRows(database, SalesExchangeOutDetail, line('X', 40, 4, blue));
    await storeCurrentRows(database, SalesExchangeReturnDetail, line('X', 30, 3, red));
  });

  it('are listed by bill', () => {
    // The later bill comes first, and the exchange isn't listed as an order. A customer_id makes
    // the buyer a member even without a name, whereas a mere name leaves him a guest. Bill 1 earns
    // 180 - 20 × 5 = 80.
    expect(getOrderList(database, scope)).toMatchObject([
      { billNo: '2', customerType: 'guest', customerName: '王姐', profit: 0 },
      {
        billNo: '1',
        customerType: 'member',
        customerName: '散客',
        salesAmount: 180,
        costAmount: 100,
        profit: 80,
      },
    ]);
    expect(getOrderList(database, scope, 'amount', 1)).toMatchObject([{ billNo: '1' }]);
  });

  it('are ranked by colour and size', () => {
    // Red has 20 - 3 = 17 pieces, sales of 180 - 30 = 150 and costs of 100 - 15 = 85, which leaves
    // 65.
    const [first, second] = getSkuSalesDetails(database, 'P', scope);
    expect(first).toMatchObject({
      sku: 'A1__',
      colorName: '红',
      sizeName: 'M',
      quantity: 17,
      outQuantity: 20,
      returnQuantity: 3,
      salesAmount: 150,
      costAmount: 85,
      profit: 65,
    });
    expect(second).toMatchObject({
      colorName: '蓝',
      sizeName: null,
      quantity: 4,
      salesAmount: 40,
      profit: 20,
    });
    expect(getSkuSalesDetails(database, 'Q', scope)).toEqual([]);

    // The ranking has one row for each colour and size, so the single SKU appears twice.
    const ranked = getProductSalesRanking(database, scope, 'profit');
    expect(ranked.map(({ profit }) => profit)).toEqual([65, 20]);
    expect(ranked[0]).toMatchObject({ productCode: 'A1', categoryName: '未分类', inventory: 8 });
    // A limit of 0 means no rows, not that there is no limit.
    expect(getProductSalesRanking(database, scope, 'quantity', 0)).toEqual([]);
  });

  it('count old lines, which say neither their product nor what they have cost in all', () => {
    // The product must now be found through the SKU and the cost from 4 apiece. Only order lines
    // change; those of the exchange keep their total cost.
    database.storage.run(
      `update sales_order_details set product_business_id = '', total_cost = null, unit_cost_snapshot = 4`,
    );
    // 20 × 4 = 80 for the order less 15 for what came back makes 65.
    expect(getSkuSalesDetails(database, 'P', scope)[0]).toMatchObject({ quantity: 17, costAmount: 65 });
    // The product has 17 + 4 = 21 pieces, sales of 150 + 40 = 190 and costs of 65 + 20 = 85. Red
    // and blue count as two in skuCount although they share one SKU.
    const [product] = getSpuSalesRanking(database, scope, 'quantity', 1);
    expect(product).toMatchObject({ productBusinessId: 'P', quantity: 21, skuCount: 2, profit: 190 - 85 });
  });

  // These are SQL literals that go into the statement as they stand, so null becomes a real NULL
  // and not a text.
  it.each([`''`, 'null'])('are not ranked with a line whose SKU is %s', (sku) => {
    database.storage.run(`update sales_exchange_out_details set sku_business_id = ${sku}`);
    // One such line stops the whole ranking, since leaving it out would make the totals too low
    // without a sign of it.
    expect(() => getSpuSalesRanking(database, scope, 'quantity', 1)).toThrow('Missing report SKU identity');
    // Limited to bill 1, the scope doesn't reach the exchange, neither its broken line nor its
    // return. So all 20 pieces count.
    const others = { ...scope, billNos: ['1'] };
    expect(getSpuSalesRanking(database, others, 'quantity', 1)).toMatchObject([{ quantity: 20 }]);
  });

  it('tell what comes back most', () => {
    // The rate sets the 3 pieces that came back against the 24 that went out, 20 red and 4 blue.
    expect(getSalesReturnAnalysis(database, scope)).toMatchObject({
      overview: { returnQuantity: 3, returnAmount: 30, returnRate: 0.125 },
      topReturnSkus: [{ productCode: '', colorName: '红', returnQuantity: 3, returnAmount: 30 }],
      topReturnColors: [{ name: '红' }],
      topReturnSizes: [{ name: 'M' }],
    });
    // Lines without a colour are gathered under a name of their own instead of being dropped.
    database.storage.run('update sales_exchange_return_details set color_name = null, size_name = null');
    expect(getSalesReturnAnalysis(database, scope)).toMatchObject({
      topReturnColors: [{ name: '未登记', returnQuantity: 3 }],
    });
  });

  it('of a slow seller count from the moment at which it came in', async () => {
    const arrivedAt = NOON - 30 * DAY_MS;
    await storeCurrentRows(database, PurchaseOrder, { bill_no: 'P', bill_date: arrivedAt });
    await storeCurrentRows(database, PurchaseOrderDetail, goods('P', 0, 8));
    // The two sides of the border: a sale at the very moment of arrival counts, one a millisecond
    // earlier doesn't.
    await storeCurrentRows(
      database,
      SalesOrder,
      order('on', 10, { bill_date: arrivedAt }),
      order('before', 10, { bill_date: arrivedAt - 1 }),
    );
    await storeCurrentRows(database, SalesOrderDetail, line('on', 10, 1, red), line('before', 10, 1, red));
    const read = (change: object = {}) =>
      getSlowMovingSkuSalesDetails(database, { ...scope, productBusinessId: 'P', ...change });
    // The sale 'on' brings red to 20 - 3 + 1 = 18 pieces and 180 - 30 + 10 = 160.
    expect(read()).toMatchObject([{ quantity: 18, salesAmount: 160 }, { quantity: 4 }]);
    // The goods came in 30 days ago, so a maximum of 29 leaves them out; null sets no maximum.
    expect(read({ arrivalDaysMax: 29 })).toEqual([]);
    expect(read({ arrivalDaysMax: null })).toHaveLength(2);
  });
});

it('purchases are ranked by product, less what went back', async () => {
  const bought = order('1', 100, { discount_amount: 10, final_amount: 90 }) as Partial<PurchaseOrder['raw']>;
  await storeCurrentRows(database, PurchaseOrder, { ...bought, supplier_id: 'S', supplier_name: '李厂' });
  await storeCurrentRows(database, PurchaseOrderDetail, goods('1', 60, 6, red), goods('1', 40, 4, blue));
  await storeCurrentRows(database, PurchaseReturn, { bill_no: 'R', bill_date: NOON, total_amount: 20 });
  await storeCurrentRows(database, PurchaseReturnDetail, line('R', 20, 5, red));
  // The discount of 10 is shared out by amount, 6 to red and 4 to blue. Red ends at 54 - 20 = 34
  // with 6 - 5 = 1 piece, blue at 36 with 4, and the larger quantity comes first.
  const skus = [
    { colorName: '蓝', quantity: 4, purchaseAmount: 36 },
    { colorName: '红', quantity: 1, purchaseAmount: 34 },
  ];
  expect(getPurchaseSkuDetails(database, 'P', scope)).toMatchObject(skus);
  expect(getProductPurchaseRanking(database, scope)).toMatchObject([
    { productBusinessId: 'P', supplierName: '李厂', quantity: 5, purchaseAmount: 70, skuCount: 2, skus },
  ]);
  // The purchase lines alone lose their SKU; the return line keeps its own, and the ranking must
  // still fail.
  database.storage.run(`update purchase_order_details set sku_business_id = ''`);
  expect(() => getProductPurchaseRanking(database, scope)).toThrow('Missing report SKU identity');
});

it('counts tell what was missing and what was found', async () => {
  const check = { check_date: NOON, status: 'confirmed' } as const;
  // The draft would add a shortage of 10 pieces; only the confirmed count may be reported.
  await storeCurrentRows(
    database,
    InventoryCheck,
    { ...check, bill_no: '1' },
    { ...check, bill_no: 'open', status: 'draft' },
  );
  const counted = { sku_business_id: 'P-1', product_business_id: 'P', cost_price: 12.5 };
  await storeCurrentRows(
    database,
    InventoryCheckDetail,
    { ...counted, ...blue, bill_no: '1', book_quantity: 1, actual_quantity: 2 },
    { ...counted, ...red, bill_no: '1', book_quantity: 10, actual_quantity: 8 },
    { ...counted, ...red, bill_no: 'open', book_quantity: 10, actual_quantity: 0 },
  );
  // The difference is what was counted less what was booked, valued at the cost price on the line:
  // (8 - 10) × 12.5 = -25. Missing goods are negative, found ones positive.
  expect(getCheckSkuDifferences(database, scope)).toMatchObject([
    { colorName: '红', bookQuantity: 10, actualQuantity: 8, diffQuantity: -2, diffAmount: -25 },
    { colorName: '蓝', diffQuantity: 1, diffAmount: 12.5 },
  ]);
  expect(getCheckSkuDifferences(database, { ...scope, startMs: NOON + 1 })).toEqual([]);
});

it('transfers tell what a shop has sent and received', async () => {
  await storeCurrentRows(database, InventoryTransfer, {
    bill_no: 'T',
    bill_date: NOON,
    source_shop_id: SHOP,
    target_shop_id: OTHER_SHOP,
  });
  const moved = { bill_no: 'T', sku_business_id: 'P-1', product_code: 'A1' };
  // Two lines of the same SKU must come out as one row, with 2 + 1 = 3 pieces and 10 + 5.5 = 15.5
  // in cost.
  await storeCurrentRows(
    database,
    InventoryTransferDetail,
    { ...moved, quantity: 2, total_cost: 10 },
    { ...moved, quantity: 1, total_cost: 5.5 },
  );
  expect(getTransferSkuDetails(database, scope)).toMatchObject([{ transferQuantity: 3, transferCost: 15.5 }]);
  // Without a direction the report tells what the shop has sent. The same transfer is incoming
  // only for the target shop.
  expect(getTransferSkuDetails(database, { ...scope, direction: 'in' })).toEqual([]);
  expect(getTransferSkuDetails(database, { ...scope, shopId: OTHER_SHOP, direction: 'in' })).toHaveLength(1);
});
