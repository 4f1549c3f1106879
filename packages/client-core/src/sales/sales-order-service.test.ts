import type { RetailPointsSettings } from '@marwinto/shared/server-api';
import { asPiecePrice } from '@marwinto/shared/units';
import { describe, expect, it, vi } from 'vitest';
import { SalesOrder } from '../database/index.ts';
import { SHOP } from '../database/testing/shop.ts';
import type { SalesOrderCreateInput, SalesOrderItem } from './create-input.ts';
import { TestCounter, WALK_IN } from './testing/counter.ts';

const points: Partial<RetailPointsSettings> = { enabled: true, earnYuan: 100 };

describe('a sale goes', () => {
  it.each<[string, 'local' | 'online', boolean, Partial<SalesOrderCreateInput>, Partial<SalesOrderItem>]>([
    ['paid in cash', 'local', false, {}, {}],
    ['paid from stored value', 'online', false, { paymentMethod: 'balance' }, {}],
    ['that redeems points', 'online', false, { pointsUsed: 100 }, {}],
    ['that earns points', 'online', true, {}, {}],
    ['too small to earn points', 'local', true, { discountAmount: 1 }, {}],
    ['without a price', 'online', true, {}, { unitPrice: undefined }],
    [
      'with a price from the history',
      'local',
      true,
      {},
      { unitPrice: undefined, linePricing: { history: asPiecePrice(99) } },
    ],
    ['to the walk-in customer', 'local', true, { customerId: WALK_IN }, {}],
  ])('%s: %s', async (_, channel, retail, sale, line) => {
    const counter = await TestCounter.open({ retail, points });
    const input = counter.saleOf([{ quantity: 1, unitPrice: 100, ...line }], sale);
    expect(counter.service.resolveCreateSaleRouting(input).route.channel).toBe(channel);
  });
});

describe('a sale that the server books', () => {
  const result = {
    saleId: 'sale',
    billNo: 'SO-9',
    totalAmount: 20,
    totalQuantity: 1,
    discount: 0,
    pointsRedeemed: 0,
    pointsEarned: 0,
    finalAmount: 20,
    paidAmount: 20,
    status: 'completed',
    printSnapshot: { billDate: '2026-01-01T04:00:00.000Z', customerName: '张三', paymentMethod: 'balance' },
  };
  const sale = {
    paymentMethod: 'balance',
    paidAmount: 20,
    billDate: new Date(2026, 0, 1, 23, 59),
    clientRequestId: 'A0000000-0000-4000-8000-0000000000AA',
  };

  it('is sent once with its SKUs, and not written here', async () => {
    const execute = vi.fn(async () => result);
    const counter = await TestCounter.open({ retail: true, execute });
    const line = { ...(await counter.stock('A1', 1, 1)), unitPrice: 20 };
    await expect(counter.sell([line], sale)).resolves.toMatchObject({
      id: 'sale',
      billNo: 'SO-9',
      billDate: new Date('2026-01-01T04:00:00.000Z'),
      pointsDiscountAmount: 0,
    });
    expect(execute.mock.calls).toMatchObject([
      [
        'retail.createSale',
        { businessDate: '2026-01-01', items: [{ skuBusinessId: line.skuBusinessId, unitPrice: 20 }] },
        { shopId: SHOP, idempotencyKey: 'a0000000-0000-4000-8000-0000000000aa' },
      ],
    ]);
    expect(counter.rows(SalesOrder)).toEqual([]);
  });

  it('waits until the server knows its new goods', async () => {
    const synchronise = vi.fn(async () => undefined);
    const execute = vi.fn(async () => {
      expect(synchronise).toHaveBeenCalledOnce();
      return result;
    });
    const counter = await TestCounter.open({ retail: true, execute, synchronise });
    await counter.sell([{ ...(await counter.stock('A1', 1, 1)), unitPrice: 20 }], sale);
    expect(execute).toHaveBeenCalledOnce();
  });

  it('is refused offline, where a cash sale goes on', async () => {
    const counter = await TestCounter.open({ retail: true });
    const line = { ...(await counter.stock('A1', 1, 1)), unitPrice: 20 };
    counter.catalogue.isOffline = true;
    await expect(counter.sell([line], sale)).rejects.toThrow(
      /^当前处于离线模式，仅支持销售开单。请恢复网络后再试。\n.*可改选散户/,
    );
    await expect(counter.sell([line], { paidAmount: 20 })).resolves.toMatchObject({ status: 'completed' });
  });

  it('is not advised to go to another customer while the server may have booked it', async () => {
    const execute = vi.fn().mockRejectedValue(new TypeError('fetch failed'));
    const counter = await TestCounter.open({ retail: true, execute });
    const line = { ...(await counter.stock('A1', 1, 1)), unitPrice: 20 };
    await expect(counter.sell([line], sale)).rejects.toThrow('本单待确认');
    counter.catalogue.isOffline = true;
    await expect(counter.sell([line], sale)).rejects.toThrow('本单待确认');
  });
});
