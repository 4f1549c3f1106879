import { describe, expect, it } from 'vitest';
import {
  CustomerAssetFlow,
  PartnerArFlow,
  Receipt,
  SalesOrder,
  SalesOrderDetail,
  StockMovement,
} from '../database/index.ts';
import { CUSTOMER, SHOP, TENANT } from '../database/testing/shop.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import type { SalesOrderCreateInput } from './create-input.ts';
import { TestCounter } from './testing/counter.ts';

describe('a sale in the local books', () => {
  it('moves goods and money together', async () => {
    const counter = await TestCounter.open();
    const shirt = await counter.stock('A1', 3, 10);
    const day = new Date(2026, 0, 1);
    const order = await counter.sell(
      [
        { ...shirt, quantity: 1, unitPrice: 20 },
        { ...shirt, quantity: 2, unitPrice: 15.5 },
      ],
      { billDate: day, discountAmount: 1, paidAmount: 50, remark: '送货' },
    );

    const billNo = 'SO-20260101-120000-abc';
    expect(counter.rows(SalesOrder)).toMatchObject([
      {
        id: order.id,
        bill_no: billNo,
        sequence: 1,
        event_type: 'created',
        status: 'completed',
        total_quantity: 3,
        total_amount: 51,
        discount_amount: 1,
        final_amount: 50,
        paid_amount: 50,
        customer_name: null,
      },
    ]);
    const soldOn = new Date(counter.rows(SalesOrder)[0]?.bill_date ?? 0);
    expect(soldOn.toDateString()).toBe(day.toDateString());

    // The second line takes what the first has left of the stock's value.
    expect(counter.rows(SalesOrderDetail)).toMatchObject([
      { order_id: order.id, sequence: 1, quantity: 1, amount: 20, total_cost: 3.33, color_name: '均色' },
      {
        order_id: order.id,
        sequence: 2,
        quantity: 2,
        amount: 31,
        total_cost: 6.67,
        unit_cost_snapshot: 3.335,
      },
    ]);
    expect(counter.rows(StockMovement).slice(1)).toMatchObject([
      { quantity: -1, total_cost: -3.33, reference_no: billNo, occurred_at: soldOn.getTime() },
      { quantity: -2, total_cost: -6.67 },
    ]);
    expect(counter.rows(Receipt)).toMatchObject([
      { bill_no: `RCT-${billNo}`, amount: 50, customer_name: '张三', remark: '送货' },
    ]);
    expect(counter.rows(PartnerArFlow).map((row) => row.amount)).toEqual([50, -50]);
    expect(counter.rows(CustomerAssetFlow)).toEqual([]);
  });

  it.each([
    [0, 'confirmed', [20]],
    [5, 'partial', [20, -5]],
  ])('with %d of 20 paid is %s', async (paidAmount, status, flows) => {
    const counter = await TestCounter.open();
    const order = await counter.sell([{ ...(await counter.stock('A1', 1, 1)), unitPrice: 20 }], {
      paidAmount,
    });
    expect(order.status).toBe(status);
    expect(counter.rows(PartnerArFlow).map((row) => row.amount)).toEqual(flows);
  });

  it('sells goods by weight', async () => {
    const counter = await TestCounter.open();
    const tea = await counter.stock('茶', 10, 100, { measureUnit: 'kg' });
    await counter.sell([{ ...tea, quantity: 0.25, unitPrice: 80 }]);
    expect(counter.rows(SalesOrderDetail)).toMatchObject([
      { quantity: 0.25, amount: 20, is_pack_price: false, pack_ratio: null, pack_unit_name: 'kg' },
    ]);
  });

  it.each<[string, Partial<SalesOrderCreateInput>, string]>([
    ['whose number is taken', { billNo: 'SO-0' }, '单号 SO-0 已存在，不可重复创建'],
    [
      'to a customer who is gone',
      { customerId: 'a0000000-0000-4000-8000-0000000000ff', customerName: '李四' },
      '客户「李四」已删除，请重新选择客户。',
    ],
    ['that is paid twice', { paidAmount: 21 }, '实收金额不能大于应收金额'],
    ['by somebody who may not sell', { permissions: [] }, '无权限操作：创建销售单需要'],
  ])('refuses one %s, and leaves no trace', async (_, sale, message) => {
    const counter = await TestCounter.open();
    await storeCurrentRows(counter.catalogue.database, SalesOrder, { bill_no: 'SO-0', status: 'cancelled' });
    const line = { ...(await counter.stock('A1', 1, 1)), unitPrice: 20 };
    await expect(counter.sell([line], sale)).rejects.toThrow(message);
    expect(counter.rows(SalesOrder)).toHaveLength(1);
    expect(counter.rows(StockMovement)).toHaveLength(1);
  });

  it('is settled in full where the tenant says so', async () => {
    const counter = await TestCounter.open({ retail: true });
    const line = { ...(await counter.stock('A1', 1, 1)), unitPrice: 20 };
    await expect(counter.sell([line], { paidAmount: 19 })).rejects.toThrow('零售单据须全额结清');
    await expect(counter.sell([line], { paidAmount: 20 })).resolves.toMatchObject({ status: 'completed' });
  });
});

it('the rows of a sale can be captured instead', async () => {
  const counter = await TestCounter.open({ retail: true });
  await storeCurrentRows(counter.catalogue.database, CustomerAssetFlow, {
    customer_id: CUSTOMER,
    asset_type: 'stored_value',
    flow_type: 'grant',
    delta: 50,
  });
  const line = { ...(await counter.stock('A1', 1, 1)), unitPrice: 20 };
  const captured: unknown[] = [];
  const sale = counter.saleOf([line], { paymentMethod: 'balance', paidAmount: 20 });
  const order = await counter.service.prepareOrCreateSale(sale, {}, (ops) => {
    captured.push(...ops.map(({ collection, raw }) => [collection.table.name, raw.tenant_id, raw.shop_id]));
  });
  expect(order).toMatchObject({ billNo: sale.billNo });
  expect(captured).toEqual(
    ['sales_orders', 'stock_movements', 'customer_asset_flows', 'sales_order_details'].map((table) => [
      table,
      TENANT,
      SHOP,
    ]),
  );
  expect(counter.rows(SalesOrder)).toEqual([]);
});
