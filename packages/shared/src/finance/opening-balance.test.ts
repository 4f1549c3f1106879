/*
 * Checks how an opening balance is summed from flows, how two lists of flow ids are compared, and
 * what an adjustment records. The sums start from flows that share one scope, while the
 * adjustments start from a hand-made snapshot, so a fault in the summing doesn't show up in them.
 */
import { describe, expect, it } from 'vitest';
import type { PartnerType } from '../vocabulary/codes.ts';
import {
  buildOpeningBalanceAdjustment,
  buildOpeningBalanceSnapshot,
  openingBalanceLogAction,
  openingBalancePermission,
  sameOpeningBalanceBasis,
} from './opening-balance.ts';

const scope = { tenantId: 't', shopId: 's', partnerType: 'customer', partnerId: 'p' } as const;
const open = { ...scope, id: 'b', amount: 500, referenceType: 'adjustment', referenceNo: 'OPEN' };
const adjusted = {
  ...scope,
  id: 'a',
  amount: -100,
  referenceType: 'opening_balance_correction',
  referenceNo: 'a',
};

const snapshot = (
  openingBalance: number,
  flowIds: readonly string[],
  partnerType: PartnerType = 'customer',
) => ({
  ...scope,
  partnerType,
  openingBalance,
  flowIds,
});

describe('an opening balance', () => {
  it('is the sum of its source flows', () => {
    // Each of these differs from `open` in a single field, so each condition of the filter is
    // tested alone.
    const others = [
      { ...open, shopId: 's2' },
      { ...open, partnerId: 'p2' },
      { ...open, tenantId: 't2' },
      { ...open, partnerType: 'supplier' },
      { ...open, isDeleted: true },
      { ...open, referenceNo: 'open' },
      { ...open, referenceType: 'sales' },
    ];
    // 500 - 100 = 400. The ids come back sorted although `b` is passed first.
    expect(buildOpeningBalanceSnapshot(scope, [open, adjusted, ...others])).toStrictEqual(
      snapshot(400, ['a', 'b']),
    );
    expect(buildOpeningBalanceSnapshot(scope, others)).toStrictEqual(snapshot(0, []));
    // A debt to a supplier is a negative flow, so -300 has to come out as 300.
    const payable = { ...open, partnerType: 'supplier', amount: -300 };
    expect(buildOpeningBalanceSnapshot({ ...scope, partnerType: 'supplier' }, [payable])).toStrictEqual(
      snapshot(300, ['b'], 'supplier'),
    );
  });

  it('has the same basis in whatever order it is told', () => {
    expect(sameOpeningBalanceBasis(['a', 'b'], ['b', 'a'])).toBe(true);
    // The lengths agree and each id on the left occurs on the right, so only a pairwise comparison
    // tells these two apart.
    expect(sameOpeningBalanceBasis(['a', 'a'], ['a', 'b'])).toBe(false);
    expect(sameOpeningBalanceBasis(['a'], ['a', 'b'])).toBe(false);
  });

  it('has a permission and a log action for each partner type', () => {
    const types = ['customer', 'supplier'] as const;
    expect(types.map(openingBalancePermission)).toEqual(['customer.edit', 'goods.purchase.manage_supplier']);
    expect(types.map(openingBalanceLogAction)).toEqual([
      'adjust_customer_opening_balance',
      'adjust_supplier_opening_balance',
    ]);
  });
});

describe('an adjustment', () => {
  // A supplier's flow has the opposite sign: from 300 to 500 the debt grows by 200, which is a
  // flow of -200. The last row fails with plain subtraction, where 0.3 - 0.1 is
  // 0.19999999999999998.
  it.each([
    ['customer', 400, 350, -50],
    ['supplier', 300, 500, -200],
    ['supplier', 300, 0, 300],
    ['customer', 0.1, 0.3, 0.2],
  ] as const)('of a %s from %d to %d is a flow of %d', (partnerType, before, after, amount) => {
    const draft = buildOpeningBalanceAdjustment(snapshot(before, ['c', 'a'], partnerType), after, 'b');
    expect(draft).toStrictEqual({
      flowType: 'adjust',
      referenceType: 'opening_balance_correction',
      referenceNo: 'b',
      amount,
      changes: {
        openingBalance: { before, after },
        openingFlowIds: { before: ['a', 'c'], after: ['a', 'b', 'c'] },
      },
    });
  });

  // The target -9999999999999.99 is at the limit itself, but the change from 400 goes past it, so
  // the change has to be checked as well as the target.
  it.each([
    [400, 'b', '期初金额没有变化'],
    [10.005, 'b', '金额最多保留两位小数'],
    [1e13, 'b', '金额超出允许范围（最大 9999999999999.99）'],
    [-9999999999999.99, 'b', '金额超出允许范围（最大 9999999999999.99）'],
    [Number.NaN, 'b', '金额必须是数字'],
    [350, 'a', '调整记录 ID 已存在'],
  ])('to %d by the flow %s fails: %s', (target, flowId, message) => {
    // A bare string would match a part of the message; this compares the whole of it.
    expect(() => buildOpeningBalanceAdjustment(snapshot(400, ['a']), target, flowId)).toThrow(
      expect.objectContaining({ message }),
    );
  });
});
