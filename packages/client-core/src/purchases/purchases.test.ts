/*
 * Runs purchases and returns through a stock room and checks the rows, stock and debts they leave
 * behind. Each test starts with a newly opened room and a shirt that has one SKU, red in M, at a
 * retail price of 50. Many of the expected figures follow from the helper that builds two lines of
 * that shirt, which come to 53 at its default price.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import {
  Payment,
  ProductSku,
  ProductSkuSupplier,
  ProductSupplier,
  PurchaseOrder,
  PurchaseOrderDetail,
  PurchaseReturnDetail,
  StockMovement,
  Supplier,
} from '../database/index.ts';
import { SHOP, TENANT } from '../database/testing/shop.ts';
import { MANAGER, StockRoom, SUPPLIER } from '../inventory/testing/stock-room.ts';
import { queryPartnerAccountBalance } from '../reads/index.ts';
import { listPurchaseOrdersPage, listPurchaseReturnsPage } from './desk/index.ts';

let room: StockRoom;
let shirt: string;
beforeEach(async () => {
  room = await StockRoom.open();
  shirt = await room.catalogue.addProduct('A1', { specMode: 'multi', skus: ['红/M'], retailPrice: 50 });
});

/**
 * Asks anew at each call. A positive balance is what the shop owes the supplier.
 */
const owed = () =>
  queryPartnerAccountBalance(room.database, {
    tenantId: TENANT,
    shopId: SHOP,
    partnerType: 'supplier',
    partnerId: SUPPLIER,
  });

/** Two red shirts of a known size, and three of a new one. */
const shirts = (price = 10) => ({
  productBusinessId: shirt,
  quantity: 5,
  unitPrice: price,
  allocations: [
    { skuBusinessId: room.skuOf(shirt, '红/M'), quantity: 2, unitPrice: price },
    {
      skuBusinessId: 'new',
      quantity: 3,
      unitPrice: price + 1,
      registration: { colorName: '红', sizeName: 'XL' },
    },
  ],
});

describe('a purchase', () => {
  it('brings goods, new SKUs, prices and a debt', async () => {
    // The goods come to 2 × 10 + 3 × 11 = 53. Less the discount of 3 that is 50, and with 20 paid
    // the order is partly settled and 30 stays owed.
    const billNo = await room.buy([shirts()], { discountAmount: 3, paidAmount: 20 });
    const medium = room.skuOf(shirt, '红/M');
    const large = room.skuOf(shirt, '红/XL');
    expect(room.rows(PurchaseOrder)).toMatchObject([
      {
        bill_no: billNo,
        total_amount: 53,
        final_amount: 50,
        paid_amount: 20,
        status: 'partial',
        sequence: 1,
      },
    ]);
    expect(room.rows(PurchaseOrderDetail)).toMatchObject([
      { sku_business_id: medium, sequence: 1, quantity: 2, amount: 20, size_name: 'M', barcode: null },
      { sku_business_id: large, sequence: 2, quantity: 3, amount: 33, size_name: 'XL' },
    ]);
    expect([await room.stockOf(medium), await room.stockOf(large)]).toEqual([2, 3]);
    // The new size costs what its own line says and has the retail price of the shirt.
    expect(room.rows(ProductSku).find((sku) => sku.business_id === large)).toMatchObject({
      cost_price: 11,
      retail_price: 50,
    });
    // The product's link takes the price of its last line, 11, while each SKU's link has the price
    // of its own line.
    expect(room.rows(ProductSupplier)).toMatchObject([{ supplier_price: 11, is_default: true }]);
    expect(room.rows(ProductSkuSupplier).map((link) => link.supplier_price)).toEqual([10, 11]);
    expect(owed()).toBe(30);
    expect(room.rows(Payment)).toHaveLength(1);

    // The same lines again, at 12 and 13. The size XL is registered a second time, yet there are
    // still two SKU links, so the purchase finds the SKU that the first one made.
    await room.buy([shirts(12)]);
    expect(room.rows(ProductSupplier)).toMatchObject([{ supplier_price: 13, event_type: 'price_updated' }]);
    expect(room.rows(ProductSkuSupplier).map((link) => link.supplier_price)).toEqual([12, 13]);
  });

  it('is taken back whole', async () => {
    const billNo = await room.buy([shirts()], { paidAmount: 20 });
    // A bill number that is in use is refused, even for other goods at another price.
    await expect(
      room.runtime.purchaseOrders.create({
        ...MANAGER,
        operatedBy: MANAGER.userId,
        billNo,
        supplierId: SUPPLIER,
        supplierName: '李厂',
        items: [
          {
            productBusinessId: shirt,
            productCode: 'A1',
            skuBusinessId: room.skuOf(shirt, '红/M'),
            quantity: 1,
            unitPrice: 1,
          },
        ],
      }),
    ).rejects.toThrow(`单号 ${billNo} 已存在`);
    await room.void(billNo);
    expect(await room.stockOf(room.skuOf(shirt, '红/M'))).toBe(0);
    // Before this 33 was owed, 53 less the 20 paid. A balance of 0, not -20, shows that the
    // payment is taken back too.
    expect(owed()).toBe(0);
    // Cancelling adds versions. The header goes from sequence 1 to 2 and the lines from 1 and 2 to
    // 2 and 3, each one up from its own. The lines point to the cancelled header's id, not to the
    // first one's.
    const versions = room.rows(PurchaseOrderDetail).filter((line) => line.is_latest);
    const [head] = room.rows(PurchaseOrder).filter((order) => order.is_latest);
    expect(head).toMatchObject({ status: 'cancelled', sequence: 2 });
    expect(versions).toMatchObject([
      { sequence: 2, event_type: 'cancelled', order_id: head?.id },
      { sequence: 3, event_type: 'cancelled', order_id: head?.id },
    ]);
    await expect(room.void(billNo)).rejects.toThrow('该进货单已作废');
  });

  it.each([
    ['no goods', 0, {}, '请至少添加一个进退商品'],
    ['too much discount', 1, { discountAmount: 53.01 }, '优惠金额不能超过进货总额'],
    ['too much money', 1, { discountAmount: 53, paidAmount: 0.01 }, '请核对实付金额'],
  ])('is refused with %s', async (_, lines, order, message) => {
    // A count of 0 cuts the goods to an empty list. The others total 53, so a discount of 53.01 is
    // one cent too high, and after a discount of 53 nothing is left to pay, not even 0.01.
    await expect(room.buy([shirts()].slice(0, lines), order)).rejects.toThrow(message);
  });

  it('takes goods by weight', async () => {
    const tea = await room.catalogue.addProduct('T1', { measureUnit: 'kg' });
    await room.buy([{ productBusinessId: tea, quantity: 1.25, unitPrice: 80 }]);
    expect(await room.stockOf(room.skuOf(tea))).toBe(1.25);
    expect(room.rows(PurchaseOrderDetail)).toMatchObject([
      { amount: 100, pack_unit_name: 'kg', pack_ratio: null },
    ]);
  });

  // The bill gets the early date, but the stock is costed in the order of entry. One of two shirts
  // at 10 is sold, the other is joined by one at 40, and the two then leave for 50. Costed by its
  // date, the late entry would have come before the first sale and made it cost 20 instead of 10.
  it('that is dated back comes in now', async () => {
    const skuBusinessId = room.skuOf(shirt, '红/M');
    const line = (quantity: number, unitPrice: number) => ({
      productBusinessId: shirt,
      quantity,
      unitPrice,
      allocations: [{ skuBusinessId, quantity, unitPrice }],
    });
    await room.buy([line(2, 10)]);
    await room.sell([line(1, 99)]);
    // Only Date is faked, so real timers still run for the awaited calls. Months count from 0: the
    // clock stands in March and the bill is dated in January, with the clock's time of day.
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 9, 15, 30) });
    await room.buy([line(1, 40)], { businessCalendarDay: '2026-01-01' });
    vi.useRealTimers();
    await room.sell([line(2, 99)]);
    expect(room.rows(PurchaseOrder)[1]?.bill_date).toBe(new Date(2026, 0, 1, 15, 30).getTime());
    expect(room.rows(StockMovement).map((row) => row.total_cost)).toEqual([20, -10, 40, -50]);
  });

  it('leaves nothing behind when its supplier is gone', async () => {
    room.database.storage.run('update suppliers set is_deleted = 1');
    // Counted beforehand because the goods include a new size, which a refused purchase must not
    // leave registered.
    const skus = room.rows(ProductSku).length;
    await expect(room.buy([shirts()])).rejects.toThrow('供应商「李厂」已删除');
    expect(room.rows(Supplier)).toHaveLength(1);
    expect(room.rows(ProductSku)).toHaveLength(skus);
    expect(room.rows(StockMovement)).toEqual([]);
  });
});

// Five at 10 and five at 20 make a stock of ten worth 150, so six leave at 15 each, 90 in all. The
// supplier is charged the 20 each of the return, 120, which brings the debt from 150 to 30.
it('a purchase return leaves at the cost of the stock and settles the source first', async () => {
  const items = (quantity: number, unitPrice: number) => [
    {
      productBusinessId: shirt,
      quantity,
      unitPrice,
      allocations: [{ skuBusinessId: room.skuOf(shirt, '红/M'), quantity, unitPrice }],
    },
  ];
  await room.buy(items(5, 10));
  const source = await room.buy(items(5, 20));
  const originalOrderId = room.rows(PurchaseOrder).find((order) => order.bill_no === source)?.id ?? '';
  const billNo = await room.sendBack(items(6, 20), { originalOrderId, reason: '破损' });
  expect(room.rows(PurchaseReturnDetail)).toMatchObject([
    { quantity: 6, amount: 120, total_cost: 90, unit_cost_snapshot: 15, reason: '破损' },
  ]);
  expect(owed()).toBe(30);
  // Sorting without a comparator goes by text, so 100 comes before 50 in the last expectation.
  const unpaid = async () => {
    const { items: orders } = await listPurchaseOrdersPage(room.database, MANAGER);
    return orders.map((order) => order.unpaidAmount).sort();
  };
  // The 120 first covers the 100 of the source order; the remaining 20 brings the other order from
  // 50 down to 30.
  expect(await unpaid()).toEqual([0, 30]);

  // Cheaper goods came in since, but these come back at what they left for.
  await room.buy(items(10, 1));
  await room.void(billNo);
  // Four shirts worth 60 and ten worth 10 average 5, so six at the current average would come back
  // for 30 instead of 90.
  const restored = room
    .rows(StockMovement)
    .find((row) => row.reference_type === 'purchase_return_cancellation');
  expect(restored).toMatchObject({ quantity: 6, total_cost: 90 });
  // The two orders owe their full 50 and 100 again, beside the 10 of the purchase just made.
  expect(await unpaid()).toEqual([10, 100, 50]);
  await expect(room.void(billNo)).rejects.toThrow('该采购退货单已作废');
});

it('the lists show prices only to those who may see them', async () => {
  const billNo = await room.buy([shirts()], { paidAmount: 20 });
  // Sends back only the two shirts in M, worth 20.
  await room.sendBack([{ ...shirts(), allocations: shirts().allocations.slice(0, 1) }]);
  const viewer = { ...MANAGER, permissions: ['goods.purchase.view'] };
  const [hidden] = (await listPurchaseOrdersPage(room.database, viewer)).items;
  // Amounts are null for this viewer, not 0, while quantities stay visible.
  expect(hidden).toMatchObject({
    billNo,
    finalAmount: null,
    unpaidAmount: null,
    totalQuantity: 5,
    canVoid: false,
  });
  expect(hidden?.lines).toMatchObject([{ unitPrice: null }, { amount: null }]);
  room.synchronise();
  // The search finds the product code A1 in lower case. The return counts as settled along with
  // the payment: 20 + 20 = 40, which leaves 13 of 53.
  const found = await listPurchaseOrdersPage(room.database, MANAGER, 'a1');
  expect(found.items).toMatchObject([
    { finalAmount: 53, paidAmount: 40, unpaidAmount: 13, canVoid: true, settlementTarget: { billNo } },
  ]);
  expect((await listPurchaseReturnsPage(room.database, MANAGER)).items).toMatchObject([{ totalAmount: 20 }]);
  // Without the right to view purchases the list is refused altogether, not just its prices.
  const nobody = { ...MANAGER, permissions: [] };
  await expect(listPurchaseOrdersPage(room.database, nobody)).rejects.toThrow('当前账号无权查看进货单');
});
