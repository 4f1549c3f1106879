import { describe, expect, it } from 'vitest';
import {
  PartnerArFlow,
  Receipt,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SettlementAllocation,
  StockMovement,
} from '../database/index.ts';
import { WALK_IN } from '../sales/testing/counter.ts';
import { TestExchangeCounter } from './testing/exchange-counter.ts';

const sum = (values: readonly (number | null)[]) =>
  values.reduce<number>((total, value) => total + (value ?? 0), 0);

describe('an exchange in the local books', () => {
  it('takes goods back at the cost at which they left, gives others out, and can be undone', async () => {
    const desk = await TestExchangeCounter.open();
    const shirt = { ...(await desk.counter.stock('A1', 4, 100)), unitPrice: 50 };
    const hat = { ...(await desk.counter.stock('B1', 3, 10)), unitPrice: 30 };
    const originalOrderId = await desk.sell([{ ...shirt, quantity: 4 }], { billNo: 'SO-1', paidAmount: 200 });
    const exchange = await desk.exchange([shirt], [{ ...hat, quantity: 3 }], {
      originalOrderId,
      paidAmount: 25,
    });

    expect(exchange).toMatchObject({ netAmount: 40, paidAmount: 25, status: 'confirmed', totalQuantity: 4 });
    const [sold] = desk.database.storage.all<{ id: string }>('select id from sales_order_details');
    expect(desk.rows(SalesExchangeReturnDetail)).toMatchObject([
      { exchange_id: exchange.id, sequence: 1, total_cost: 25, original_detail_id: sold?.id },
    ]);
    expect(desk.rows(SalesExchangeOutDetail)).toMatchObject([{ total_cost: 10, amount: 90 }]);
    expect(desk.rows(Receipt).at(-1)).toMatchObject({ bill_no: 'RCT-EX-1', amount: 25 });
    const moved = () => desk.rows(StockMovement).filter((row) => row.reference_no === 'EX-1');
    expect(moved().map((row) => [row.type, row.quantity, row.total_cost])).toEqual([
      ['sale_return', 1, 25],
      ['sale', -3, -10],
    ]);

    const cancelled = await desk.cancel();
    expect(cancelled).toMatchObject({ status: 'cancelled', sequence: 2, cancelledReason: '' });
    expect(
      sum(moved().map((row) => row.quantity * (row.sku_business_id === hat.skuBusinessId ? 1 : 100))),
    ).toBe(0);
    expect(sum(moved().map((row) => row.total_cost))).toBe(0);
    expect(desk.rows(Receipt).at(-1)).toMatchObject({ bill_no: 'RCT-CAN-EX-1', amount: -25 });
    const owed = desk.rows(PartnerArFlow).filter((row) => row.reference_no === 'EX-1');
    expect(sum(owed.map((row) => row.amount))).toBe(0);
    expect(desk.rows(SalesExchangeReturnDetail)).toMatchObject([
      { is_latest: false },
      { is_latest: true, sequence: 2, event_type: 'cancelled', exchange_id: cancelled.id },
    ]);
    await expect(desk.cancel()).rejects.toThrow('换货单不可作废');
  });

  it('settles what the customer owes with what he is not refunded, until it is cancelled', async () => {
    const desk = await TestExchangeCounter.open();
    const shirt = { ...(await desk.counter.stock('A1', 9, 9)), unitPrice: 80 };
    await desk.sell([shirt], { billNo: 'SO-OLD', paidAmount: 60 });
    const originalOrderId = await desk.sell([shirt], { billNo: 'SO-1', paidAmount: 40 });
    await desk.exchange([shirt], [], { originalOrderId, paidAmount: -30 });

    const allocations = () =>
      desk.rows(SettlementAllocation).map((row) => [row.order_bill_no, row.amount, row.source_type]);
    const credited = [
      ['SO-1', 40, 'sales_exchange_return'],
      ['SO-OLD', 10, 'sales_exchange_return'],
    ];
    expect(allocations()).toEqual(credited);
    await desk.cancel();
    expect(allocations().slice(2)).toEqual(
      credited.map(([bill, amount, source]) => [bill, -Number(amount), source]),
    );
  });

  it('takes back no more than was sold, over all exchanges of the sale', async () => {
    const desk = await TestExchangeCounter.open();
    const shirt = { ...(await desk.counter.stock('A1', 5, 5)), unitPrice: 10 };
    const originalOrderId = await desk.sell([{ ...shirt, quantity: 5 }], { paidAmount: 50 });
    const giveBack = (quantity: number, billNo: string) =>
      desk.exchange([{ ...shirt, quantity }], [], { originalOrderId, billNo, paidAmount: -10 * quantity });

    await giveBack(3, 'EX-1');
    await expect(giveBack(3, 'EX-2')).rejects.toThrow(
      'return quantity exceeds original detail limit: 退货数量超过原销售单可退数量（原售 5，累计退货 6）',
    );
    await giveBack(2, 'EX-2');
    await desk.cancel('EX-1');
    await giveBack(3, 'EX-3');
  });

  it('tells the lines of one SKU apart when they say which one comes back', async () => {
    const desk = await TestExchangeCounter.open();
    const shirt = { ...(await desk.counter.stock('A1', 3, 9)), unitPrice: 10 };
    const originalOrderId = await desk.sell(
      [
        { ...shirt, quantity: 2 },
        { ...shirt, unitPrice: 12 },
      ],
      { paidAmount: 32 },
    );
    const sold = desk.database.storage.all<{ id: string; quantity: number }>(
      'select id, quantity from sales_order_details order by sort_order',
    );
    const lines = sold.map(({ id, quantity }) => ({ ...shirt, quantity, originalDetailId: id }));
    await desk.exchange(lines, [], { originalOrderId, paidAmount: -30 });
    expect(desk.rows(SalesExchangeReturnDetail).map((row) => row.original_detail_id)).toEqual(
      sold.map(({ id }) => id),
    );
  });

  it.each<[string, Parameters<TestExchangeCounter['exchangeOf']>[2], string]>([
    [
      'that the walk-in customer leaves open',
      { customerId: WALK_IN, paidAmount: -5 },
      '散户退换货必须当场结清',
    ],
    [
      'by somebody who may not take back',
      { permissions: ['sales.create'] },
      '无权限操作：创建销售换货单需要',
    ],
    ['with a refund that is too large', { paidAmount: -11 }, '实退金额不能大于应退金额'],
  ])('refuses one %s, and leaves no trace', async (_, exchange, message) => {
    const desk = await TestExchangeCounter.open();
    const shirt = { ...(await desk.counter.stock('A1', 5, 5)), unitPrice: 10 };
    await expect(desk.exchange([shirt], [], exchange)).rejects.toThrow(message);
    expect(desk.rows(SalesExchange)).toEqual([]);
    expect(desk.rows(StockMovement)).toHaveLength(1);
  });
});
