/*
 * Checks that an opening balance adjustment survives storage as JSON, and how one is judged
 * against the current balance. Both tests take their adjustment from the real builder, lowering
 * 400 to 350 under the reference 'b', so the builder and the validator must agree. The verdict
 * cases then alter the snapshot, the flow or the changes.
 */
import { describe, expect, it } from 'vitest';
import { buildOpeningBalanceAdjustment } from '../finance/opening-balance.ts';
import {
  parseOpeningBalanceAdjustmentChanges,
  validateOpeningBalanceAdjustment,
} from './opening-balance-changes.ts';

const snapshot = (openingBalance: number, flowIds: readonly string[]) => ({
  tenantId: 't',
  shopId: 's',
  partnerType: 'customer' as const,
  partnerId: 'p',
  openingBalance,
  flowIds,
});

it('an adjustment is kept in a text that reads back as it was', () => {
  const { changes } = buildOpeningBalanceAdjustment(snapshot(400, ['a']), 350, 'b');
  const text = JSON.stringify(changes);
  expect(text).toBe(
    '{"openingBalance":{"before":400,"after":350},"openingFlowIds":{"before":["a"],"after":["a","b"]}}',
  );
  // Parsing restores the schema's member order and drops the inner note, so equal adjustments give
  // equal text. A note at the top level is refused instead, as a case below shows.
  const shuffled = {
    openingFlowIds: { note: 1, after: ['a', 'b'], before: ['a'] },
    openingBalance: { after: 350, before: 400 },
  };
  expect(JSON.stringify(parseOpeningBalanceAdjustmentChanges(JSON.stringify(shuffled)))).toBe(text);
});

describe('an adjustment from elsewhere', () => {
  const baseline = snapshot(400, ['a']);
  const { changes, ...flow } = buildOpeningBalanceAdjustment(baseline, 350, 'b');
  const { openingBalance, openingFlowIds } = changes;

  // Flow ids are compared before amounts, so amount 7 is still stale once the ids differ. The
  // snapshot with 350 and ['a', 'b'] is the state after the adjustment: applying it twice is stale
  // too. With unchanged ids, a balance of 400.01 against a 'before' of 400 is invalid.
  it.each([
    ['accept', baseline, {}, changes],
    ['accept', baseline, {}, JSON.stringify(changes)],
    ['stale', snapshot(500, ['a', 'z']), {}, changes],
    ['stale', snapshot(500, ['a', 'z']), { amount: 7 }, changes],
    ['stale', snapshot(350, ['a', 'b']), {}, changes],
    ['invalid', baseline, { amount: 50 }, changes],
    ['invalid', baseline, { flowType: 'receivable' }, changes],
    ['invalid', baseline, { referenceNo: null }, changes],
    ['invalid', snapshot(400.01, ['a']), {}, changes],
    ['invalid', baseline, {}, { ...changes, openingFlowIds: { before: ['a'], after: ['a', 'c'] } }],
    ['invalid', baseline, {}, { ...changes, openingBalance: { before: 400, after: 400 } }],
    ['invalid', baseline, {}, { ...changes, note: 1 }],
    ['invalid', baseline, {}, { openingBalance, openingFlowIds: { ...openingFlowIds, before: ['a', 'a'] } }],
    ['invalid', baseline, {}, '{'],
    ['invalid', baseline, {}, undefined],
  ] as const)('is %s (%#)', (verdict, current, change, record) => {
    expect(validateOpeningBalanceAdjustment(current, { ...flow, ...change }, record)).toBe(verdict);
  });
});
