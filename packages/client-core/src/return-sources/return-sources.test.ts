/*
 * Checks what can still be returned from a sale, the points that go with it, and which sales and
 * exchanges are accepted as linked. The database tests each build their own copy of one sale
 * through `shopWithReturn`, so rows added by one don't reach another. Its two versions and three
 * exchanges are chosen so that a wrong version, shop or status changes the expected numbers. The
 * matrix test works on plain objects and needs no database.
 */
import { describe, expect, it } from 'vitest';
import {
  CustomerAssetFlow,
  SalesExchange,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
} from '../database/index.ts';
import { OTHER_SHOP, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import {
  expandRetailCartItems,
  loadActiveLinkedSalesExchanges,
  loadActiveReturnDetails,
  quoteRetailCartReturnPoints,
  type RetailCartItem,
  readRetailReturnSource,
  requireLinkedSalesReturnSource,
} from './index.ts';

/** Three red and one blue for 40 less 4, changed once, of which one red came back. */
async function shopWithReturn() {
  const database = openTestDatabase();
  const sale = { bill_no: 'S', customer_id: 'c', total_amount: 40, discount_amount: 4, final_amount: 36 };
  // Only the opening was paid, by wechat; the later version has 0 paid. The refund method
  // therefore shows which version was read.
  await storeCurrentRows(
    database,
    SalesOrder,
    {
      ...sale,
      id: 's1',
      sequence: 1,
      event_type: 'created',
      is_latest: false,
      paid_amount: 36,
      payment_method: 'wechat',
    },
    { ...sale, id: 's2', sequence: 2, event_type: 'modified', paid_amount: 0 },
  );
  // The sku doubles as `line_business_id`, which makes red1 and red2 versions of one line. All
  // lines share sort order 1, so the id decides their order.
  const line = (id: string, sku: string, quantity: number, change: object = {}) => ({
    id,
    bill_no: 'S',
    line_business_id: sku,
    sku_business_id: sku,
    quantity,
    amount: 10 * quantity,
    event_type: 'created' as const,
    sort_order: 1,
    ...change,
  });
  await storeCurrentRows(
    database,
    SalesOrderDetail,
    line('red1', 'red', 3, { is_latest: false }),
    line('red2', 'red', 3, { event_type: 'modified' }),
    line('blue1', 'blue', 1),
  );
  // Names s1, the superseded header, so a search by the latest id alone would find no exchange.
  const exchange = (bill_no: string, change: object = {}) => ({
    bill_no,
    original_order_id: 's1',
    event_type: 'created' as const,
    return_total_amount: 9,
    net_amount: -9,
    ...change,
  });
  // Just E1 counts for the return source: E2 is cancelled and E3 belongs to another shop.
  await storeCurrentRows(
    database,
    SalesExchange,
    exchange('E1'),
    exchange('E2', { status: 'cancelled', event_type: 'cancelled' }),
    exchange('E3', { shop_id: OTHER_SHOP }),
  );
  // Names red2, the later version, while the result is expected under red1.
  const returned = (bill_no: string, change: object = {}) => ({
    bill_no,
    line_business_id: `${bill_no}-1`,
    original_detail_id: 'red2',
    quantity: 1,
    amount: 9,
    event_type: 'created' as const,
    ...change,
  });
  await storeCurrentRows(
    database,
    SalesExchangeReturnDetail,
    returned('E1'),
    returned('E2', { event_type: 'cancelled' }),
    returned('E3', { shop_id: OTHER_SHOP }),
  );
  return database;
}

describe('the goods of a sale that can come back', () => {
  it('are what no exchange in force has taken back', async () => {
    const database = await shopWithReturn();
    const source = readRetailReturnSource(database, TENANT, SHOP, 's2');
    expect(source.method).toBe('wechat');
    // A tenth is off the bill, so 10 becomes 9 and 30 becomes 27. Blue precedes red because their
    // sort orders are equal.
    expect(source.lines.map(({ original, ...line }) => [original.id, line])).toEqual([
      ['blue1', { net: 9, usedQty: 0, usedAmount: 0 }],
      ['red1', { net: 27, usedQty: 1, usedAmount: 9 }],
    ]);
    expect(source.priorActiveQtyByLine).toEqual(new Map([['red1', 1]]));
    expect(() => readRetailReturnSource(database, TENANT, OTHER_SHOP, 's1')).toThrow('退货原单门店不符');

    const exchanges = loadActiveLinkedSalesExchanges(database, { tenantId: TENANT, billNo: 'S' });
    // This lookup isn't limited to one shop, so E3 is listed here although the return source
    // leaves it out.
    expect(exchanges.map((row) => row.bill_no)).toEqual(['E1', 'E3']);
    expect(loadActiveReturnDetails(database, TENANT, exchanges)).toHaveLength(2);
  });

  it('give back points in proportion', async () => {
    const database = await shopWithReturn();
    // The sale earned 36 points, one for each unit of its final amount. Without this flow the
    // quote would end early with zeros.
    await storeCurrentRows(database, CustomerAssetFlow, {
      asset_type: 'points',
      flow_type: 'grant',
      delta: 36,
      reference_type: 'sales',
      reference_no: 'S',
    });
    const source = readRetailReturnSource(database, TENANT, SHOP, 's1');
    const quote = (quantity: number) =>
      quoteRetailCartReturnPoints(source, [{ skuBusinessId: 'red', originalDetailId: 'red2', quantity }]);
    // E1 took back one red without any points flow. Two more make three red, worth 27 of 36, so
    // all 27 points are due now.
    expect(quote(2)).toEqual({ pointsRefunded: 0, pointsClawedBack: 27 });
    // Three were sold and one is back already, which leaves two.
    expect(() => quote(3)).toThrow('商品或数量超出原单可退范围');
  });
});

it('a return needs a sale that stands', async () => {
  const database = await shopWithReturn();
  // Asked for the old version, it answers with the current header.
  expect(requireLinkedSalesReturnSource(database, TENANT, 's1').id).toBe('s2');
  expect(() => requireLinkedSalesReturnSource(database, TENANT, 'x')).toThrow('原销售单不可用');
  await storeCurrentRows(database, SalesOrder, { id: 'v', bill_no: 'V', status: 'cancelled' });
  expect(() => requireLinkedSalesReturnSource(database, TENANT, 'v')).toThrow(
    '原销售单 V 已作废，不能办理关联退换货',
  );
});

it('each filled cell of a matrix comes back by itself', () => {
  const cell = (sizeName: string, quantity: number) => ({
    key: sizeName,
    colorId: 'c',
    colorName: '红',
    sizeId: sizeName,
    sizeName,
    quantity,
    inventory: 0,
  });
  // The empty M cell must vanish; the other two add up to the 3 of the item.
  const allocations = { s: cell('S', 2), m: cell('M', 0), l: cell('L', 1) };
  const skuState = {
    mode: 'matrix',
    policy: 'optional',
    catalog: { colors: [], sizes: [] },
    allocations,
  } as const;
  const items = expandRetailCartItems<RetailCartItem>([
    { productBusinessId: 'p', skuBusinessId: 'x', quantity: 3, skuState },
  ]);
  // The item's own `skuBusinessId` is dropped, as one id can't stand for several sizes.
  expect(items.map(({ skuBusinessId, sizeName, quantity }) => [skuBusinessId, sizeName, quantity])).toEqual([
    [undefined, 'S', 2],
    [undefined, 'L', 1],
  ]);
});
