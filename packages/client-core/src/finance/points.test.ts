/*
 * Checks that a points adjustment goes to the server in normalised form and leaves no local row,
 * and that a refused one rejects with its message. Each case opens a counter with its own options
 * and builds the service on that counter's offline writes and online trade.
 */
import { describe, expect, it } from 'vitest';
import { CustomerAssetFlow } from '../database/index.ts';
import { CUSTOMER, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { type CounterOptions, TestCounter } from '../sales/testing/counter.ts';
import { PointsService } from './points.ts';

/**
 * The fraction and the padded remark make the normalising visible: -2.9 must become -2, not -3,
 * and the spaces must go.
 */
const request = {
  tenantId: TENANT,
  shopId: SHOP,
  operatedBy: SELLER,
  customerId: CUSTOMER,
  delta: -2.9,
  remark: ' 误发 ',
  permissions: ['customer.points_adjust'],
};

async function openPoints(options: CounterOptions) {
  const counter = await TestCounter.open(options);
  const { offlineWrites } = counter.catalogue;
  return { counter, points: new PointsService({ offlineWrites, onlineTrade: counter.onlineTrade }) };
}

describe('points', () => {
  it('are adjusted by the server in whole numbers', async () => {
    const sent: unknown[] = [];
    const { counter, points } = await openPoints({
      retail: true,
      points: { enabled: true },
      // The answer is fixed, so only the recorded input shows that the delta was cut before it was
      // sent.
      execute: async (name, input) => {
        sent.push([name, input]);
        return { flowId: 'flow', customerId: CUSTOMER, delta: -2, referenceNo: 'PT-1' };
      },
    });
    await expect(points.adjustCustomerPoints(request)).resolves.toMatchObject({
      id: 'flow',
      delta: -2,
      remark: '误发',
      referenceNo: 'PT-1',
    });
    expect(sent).toMatchObject([['retail.adjustPoints', { delta: -2, remark: '误发' }]]);
    expect(counter.rows(CustomerAssetFlow)).toEqual([]);
  });

  // The last row has no points setting either, yet expects the permission message: permissions are
  // checked before the settings.
  it.each<[string, CounterOptions, object]>([
    ['当前未开启零售积分功能', { retail: true }, {}],
    ['当前未开启零售积分功能', { points: { enabled: true } }, {}],
    ['无权限操作：调整客户积分需要 customer.points_adjust 权限', { retail: true }, { permissions: [] }],
  ])('are left alone: %s', async (message, options, change) => {
    const { points } = await openPoints(options);
    await expect(points.adjustCustomerPoints({ ...request, ...change })).rejects.toThrow(message);
  });
});
