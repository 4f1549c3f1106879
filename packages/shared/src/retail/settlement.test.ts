import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { toCents } from '../money/amount.ts';
import { DEFAULT_RETAIL_POINTS_RULES } from '../tenant/retail-settings.ts';
import {
  assertRetailSettlement,
  evaluateRetailTopUpCancelConsistency,
  evaluateRetailTopUpEligibility,
  formatSalesSettlementMethod,
  indexOriginalSaleLines,
  originalSaleRefundMethod,
  RETAIL_METHOD_NAMES,
  refundableLineAmount,
  resolveTenantRetailPolicySnapshot,
  retailSettlementAmounts,
  shouldShowStoredValueSettlement,
  TOP_UP_NEEDS_TENDER,
  topUpReceiptLabel,
  V2_SALES_PAYMENT_METHODS,
} from './settlement.ts';

it.each([
  [100, 30, 'balance', [0, 0, -100]],
  [-50, 0, 'balance', [0, 0, 50]],
  [0, 0, 'balance', [0, 0, 0]],
  [100, 30, 'cash', [30, 70, 0]],
  [-50, -50, 'wechat', [-50, 0, 0]],
])('splits %d with %d paid by %s', (amount, paid, method, split) => {
  expect(Object.values(retailSettlementAmounts(amount, paid, method))).toEqual(split);
});

it('offers the methods of the retail counter in their order, and names them in that of all methods', () => {
  expect(V2_SALES_PAYMENT_METHODS).toEqual(['wechat', 'alipay', 'cash', 'balance']);
  expect([TOP_UP_NEEDS_TENDER, RETAIL_METHOD_NAMES]).toEqual([
    '充值需要现金、微信或支付宝收款',
    '现金、微信、支付宝或储值',
  ]);
});

describe('a sale at the retail counter', () => {
  const sale = { amount: 100, paid: 100, method: 'balance', walkIn: false, storedValueBalance: 100 };

  it.each([
    {},
    { amount: 0, paid: 0, method: undefined },
    { amount: 10, paid: 10.004, method: 'cash' },
    { method: 'other', walkIn: true },
    { amount: -50, paid: -50, method: 'other' },
    { amount: -500, paid: -500, storedValueBalance: 0 },
  ])('may be settled with %o', (change) => {
    expect(() => assertRetailSettlement({ ...sale, ...change })).not.toThrow();
  });

  it.each([
    [{ paid: 99.99 }, '零售单据须全额结清'],
    [{ method: 'credit' }, '请选择结算方式'],
    [{ method: undefined }, '请选择结算方式'],
    [{ method: 'other' }, `请选择${RETAIL_METHOD_NAMES}`],
    [{ walkIn: true, amount: 0, paid: 0 }, '储值仅限具名客户'],
    [{ storedValueBalance: 99.99 }, '储值余额不足'],
    [{ amount: 1e15, paid: 1e15 }, '金额无效'],
  ])('is refused with %o', (change, message) => {
    expect(() => assertRetailSettlement({ ...sale, ...change })).toThrow(message);
  });
});

describe('what a return may refund on a line', () => {
  it.each([
    [100, 3, 1, 0, 33.33],
    [100, 3, 2, 33.33, 33.34],
    [100, 3, 3, 66.67, 33.33],
    [0.05, 2, 1, 0, 0.03],
    [10, 1.5, 0.5, 0, 3.33],
    [100, 3, 0, 0, 0],
    [100, 3, 1, 50, 0],
  ])('net %d, %d sold, %d back, %d refunded: %d', (net, sold, back, refunded, amount) => {
    expect(refundableLineAmount(net, sold, back, refunded)).toBe(amount);
  });

  it.each([
    [100, 3, 3.0001, 0, '退货数量超出原单可退范围'],
    [100, 0, 0, 0, '退货数量超出原单可退范围'],
    [100, 3, Number.NaN, 0, '退货数量超出原单可退范围'],
    [-1, 3, 1, 0, '退款金额无效'],
    [100, 3, 1, -1, '退款金额无效'],
  ])('refuses net %d, %d sold, %d back, %d refunded', (net, sold, back, refunded, message) => {
    expect(() => refundableLineAmount(net, sold, back, refunded)).toThrow(message);
  });

  it('adds up to exactly the net amount, however the line comes back', async () => {
    await fc.assert(
      fc.property(
        fc.nat(10_000_000),
        fc.array(fc.integer({ min: 1, max: 50_000 }), { minLength: 1 }),
        (cents, ticks) => {
          const pieces = ticks.map((tick) => tick / 10_000);
          const sold = ticks.reduce((sum, tick) => sum + tick, 0) / 10_000;
          let back = 0;
          let refunded = 0;
          for (const piece of pieces) {
            back = Math.round((back + piece) * 10_000) / 10_000;
            const amount = refundableLineAmount(cents / 100, sold, back, refunded / 100);
            refunded += toCents(amount);
            expect(refunded).toBeLessThanOrEqual(cents);
          }
          expect(refunded).toBe(cents);
        },
      ),
    );
  });
});

it('refunds the way a sale was paid only when that is certain', () => {
  const method = (finalAmount: number, paidAmount: number, paymentMethod?: string) =>
    originalSaleRefundMethod({ finalAmount, paidAmount, paymentMethod });
  expect([
    method(50, 50, 'other'),
    method(50, 30, 'cash'),
    method(0, 0, 'cash'),
    method(50, 50, 'barter'),
  ]).toEqual(['other', undefined, undefined, undefined]);
  expect(originalSaleRefundMethod(undefined)).toBeUndefined();
});

it('leads every version of a line back to its opening', () => {
  const version = (id: string, eventType: string, lineBusinessId: string) => ({
    id,
    eventType,
    lineBusinessId,
  });
  const history = [
    version('1', 'modified', 'L'),
    version('2', 'created', 'L'),
    version('3', 'modified', 'lost'),
  ];
  const { openings, openingIdByEventId } = indexOriginalSaleLines(history);
  expect(openings).toEqual([history[1]]);
  expect([...openingIdByEventId]).toEqual([
    ['1', '2'],
    ['2', '2'],
  ]);
});

describe('a top-up of stored value', () => {
  const topUp = { retailEnabled: true, walkIn: false, paymentMethod: 'cash', amount: 100 };

  it.each([
    [{ amount: 12.345 }, { ok: true, amount: 12.35 }],
    [{ amount: '0.005' }, { ok: true, amount: 0.01 }],
    [{ amount: 0.004 }, { ok: false, message: '充值金额必须大于 0' }],
    [{ amount: 'abc' }, { ok: false, message: '充值金额必须大于 0' }],
    [
      { amount: 0, paymentMethod: 'other' },
      { ok: false, message: TOP_UP_NEEDS_TENDER },
    ],
    [{ paymentMethod: 'balance' }, { ok: false, message: TOP_UP_NEEDS_TENDER }],
    [{ walkIn: true }, { ok: false, message: '储值仅限具名客户' }],
    [
      { retailEnabled: false, walkIn: true },
      { ok: false, message: '当前未开启零售储值功能' },
    ],
  ])('with %o', (change, verdict) => {
    expect(evaluateRetailTopUpEligibility({ ...topUp, ...change })).toEqual(verdict);
  });

  it('is cancelled by its exact opposite only', () => {
    const cancel = {
      originalReceiptKind: 'stored_value_top_up',
      originalCustomerId: 'C',
      originalPaymentMethod: 'cash',
      originalAmount: 100,
      cancelCustomerId: 'C',
      cancelPaymentMethod: 'cash',
      cancelAmount: -100,
    };
    const changes = [
      {},
      { cancelAmount: -99.99 },
      { cancelCustomerId: 'D' },
      { cancelPaymentMethod: 'wechat' },
      { originalReceiptKind: 'manual' },
    ];
    expect(
      changes.map((change) => evaluateRetailTopUpCancelConsistency({ ...cancel, ...change }).ok),
    ).toEqual([true, false, false, false, false]);
  });
});

it('words stored value as sales do', () => {
  expect([formatSalesSettlementMethod('balance'), formatSalesSettlementMethod('wechat')]).toEqual([
    '储值',
    '微信',
  ]);
  const labels = [
    topUpReceiptLabel('stored_value_top_up'),
    topUpReceiptLabel('stored_value_top_up', -1),
    topUpReceiptLabel('manual'),
  ];
  expect(labels).toEqual(['充值', '充值作废', undefined]);
  const shows = (type: string, retailMode: boolean, paymentMethod: string) =>
    shouldShowStoredValueSettlement({ type, retailMode, paymentMethod });
  expect([
    shows('purchase', true, 'balance'),
    shows('sales', true, 'cash'),
    shows('sales', false, 'balance'),
    shows('sales', false, 'cash'),
  ]).toEqual([false, true, true, false]);
});

it('remembers that retail settlement was once on', () => {
  const off = {
    retailEnabled: false,
    retailEverEnabled: false,
    pointsEnabled: false,
    pointsEverEnabled: false,
    pointsRules: DEFAULT_RETAIL_POINTS_RULES,
  };
  expect(resolveTenantRetailPolicySnapshot({})).toEqual(off);
  expect(resolveTenantRetailPolicySnapshot({ retailPoints: { everEnabled: true } })).toEqual({
    ...off,
    retailEverEnabled: true,
    pointsEverEnabled: true,
  });
});
