/*
 * Checks the validation of asset flows, the write rules and the balances that are computed from
 * lists of flows. The points and storedValue helpers build a flow with defaults, a grant under a
 * sale, and a test overrides what matters to it. Several tests list flows out of time order, so a
 * result that followed the array would fail. One property test uses generated flows to check that
 * the balances around documents chain up to the total.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import {
  assertStoredValueSufficient,
  type CustomerAssetFlowLike,
  calculateAssetBalancesByType,
  calculateAssetPeriod,
  calculateDocumentAssetSnapshot,
  calculateDocumentStoredValueSnapshot,
  calculateStoredValueBalance,
  isActiveCustomerAssetType,
  isCustomerAssetType,
  resolveBatchPointsAvailableBefore,
  resolveCustomerAssetWriteRule,
  summarizeSaleOrderPointsFromFlows,
  summarizeSalesExchangePointsFromFlows,
  validateAssetFlowDelta,
} from './customer-assets.ts';

const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 10, minute));

function points(delta: number, flow: Partial<CustomerAssetFlowLike> = {}): CustomerAssetFlowLike {
  return { assetType: 'points', flowType: 'grant', referenceType: 'sales', delta, ...flow };
}

function storedValue(delta: number, flow: Partial<CustomerAssetFlowLike> = {}): CustomerAssetFlowLike {
  return points(delta, { assetType: 'stored_value', ...flow });
}

describe('validateAssetFlowDelta', () => {
  // The order of the checks shows in the cases: toString with the unknown flow type gift reports
  // the asset first, and -0.004 reports its decimals, not a zero.
  it.each([
    ['points', 'grant', 1.5, 'delta must be an integer for assetType points'],
    ['stored_value', 'grant', 10.005, 'delta must have at most 2 decimal places for assetType stored_value'],
    ['stored_value', 'redeem', -0.004, 'delta must have at most 2 decimal places for assetType stored_value'],
    ['stored_value', 'grant', 0.1 + 0.2, null],
    ['stored_value', 'grant', 9_876_543_210.12, null],
    ['points', 'redeem', 0, 'delta must be non-zero'],
    ['points', 'adjust', -5, null],
    ['points', 'grant', -5, 'delta must be positive for flowType grant'],
    ['points', 'clawback', 5, 'delta must be negative for flowType clawback'],
    ['points', 'grant', '5', 'delta must be a finite number'],
    ['points', 'gift', 5, 'flowType must be a valid customer asset flow type'],
    ['toString', 'gift', 5, 'assetType must be a valid customer asset type'],
  ])('%s %s of %s: %s', (assetType, flowType, delta, message) => {
    expect(validateAssetFlowDelta(assetType, flowType, delta)).toBe(message);
  });
});

it('allows only the writes that the system makes, each under its permission', () => {
  const permission = (...write: [unknown, unknown, unknown]) =>
    resolveCustomerAssetWriteRule(...write)?.permission;
  expect(permission('points', 'adjust', 'points_manual_adjust')).toBe('customer.points_adjust');
  expect(permission('stored_value', 'grant', 'manual_receipt')).toBe('customer.recharge');
  expect(permission('points', 'redeem', 'sales')).toBe('sales.create');
  // A permitted asset and flow type aren't enough: adjust is tied to points_manual_adjust and
  // finds no rule under sales.
  expect(resolveCustomerAssetWriteRule('points', 'adjust', 'sales')).toBeNull();
  expect(resolveCustomerAssetWriteRule('points', 'adjust', undefined)).toBeNull();
  const types = ['stored_value', 'points', 'coupon', 'miles'];
  expect(types.map(isCustomerAssetType)).toEqual([true, true, true, false]);
  expect(types.map(isActiveCustomerAssetType)).toEqual([true, true, false, false]);
});

it('sums balances in cents and leaves deleted flows out', () => {
  // Added as plain numbers, 0.1 and 0.2 give 0.30000000000000004, which toBe would reject. The
  // unknown type miles must neither fail nor add a key.
  const flows = [
    storedValue(0.1),
    storedValue(0.2),
    storedValue(5, { isDeleted: true }),
    points(7),
    points(1, { assetType: 'miles' }),
  ];
  expect(calculateStoredValueBalance(flows)).toBe(0.3);
  expect(calculateAssetBalancesByType(flows)).toEqual({
    stored_value: 0.3,
    stored_value_bonus: 0,
    points: 7,
    punch_card: 0,
    coupon: 0,
  });
});

it('puts both ends into a period, and a flow without a business time where it was created', () => {
  // The bounds are minutes 1 and 3: 100 lies before them, 20 and -5 sit exactly on the ends, and
  // the last flow is one millisecond late. Times come as Date, number and ISO text. 100 + 20 - 5
  // gives 115.
  const flows = [
    storedValue(100, { occurredAt: at(0) }),
    storedValue(20, { occurredAt: at(1).getTime() }),
    storedValue(-5, { createdAt: at(3).toISOString() }),
    storedValue(1, { occurredAt: at(3).getTime() + 1 }),
  ];
  expect(calculateAssetPeriod(flows, 'stored_value', at(1), at(3))).toEqual({
    openingBalance: 100,
    periodIncrease: 20,
    periodDecrease: 5,
    closingBalance: 115,
  });
});

describe('the balance around a document', () => {
  it('finds a top-up by the bill number of its receipt', () => {
    // B2 is listed first but happened after B1, so it starts from 10; B3 came later and doesn't
    // count. The lookup by RCT-B2 still finds the flow stored under B2.
    const flows = [
      storedValue(50, { referenceType: 'manual_receipt', referenceNo: 'B2', occurredAt: at(2) }),
      storedValue(10, { referenceType: 'manual_receipt', referenceNo: 'B1', occurredAt: at(1) }),
      storedValue(3, { referenceType: 'manual_receipt', referenceNo: 'B3', occurredAt: at(3) }),
    ];
    expect(calculateDocumentStoredValueSnapshot(flows, 'manual_receipt', 'RCT-B2')).toEqual({
      beforeBalance: 10,
      delta: 50,
      afterBalance: 60,
    });
    expect(calculateDocumentStoredValueSnapshot(flows, 'manual_receipt', 'B9')).toBeNull();
    expect(calculateDocumentStoredValueSnapshot(flows, '', 'B2')).toBeNull();
  });

  it('takes both sides of an exchange as one document, wherever its flows sort', () => {
    // The exchange takes the place of its earliest flow, minute 1, with both sides summed to 25.
    // The sale's 7 points at minute 5 therefore fall after it and not into its opening balance.
    const flows = [
      points(5, { referenceType: 'sales_exchange_out', referenceNo: 'E', occurredAt: at(9) }),
      points(7, { referenceNo: 'S', occurredAt: at(5) }),
      points(20, { referenceType: 'sales_exchange_in', referenceNo: 'E', occurredAt: at(1) }),
    ];
    expect(calculateDocumentAssetSnapshot(flows, 'points', 'sales_exchange_in', 'E')).toEqual({
      beforeBalance: 0,
      delta: 25,
      afterBalance: 25,
    });
  });

  it('orders documents of the same moment by creation, then by id', () => {
    const flows = [
      points(1, { id: 'b', referenceNo: 'B', occurredAt: at(1), createdAt: at(2) }),
      points(2, { id: 'a', referenceNo: 'A', occurredAt: at(1), createdAt: at(2) }),
      points(4, { id: 'z', referenceNo: 'Z', occurredAt: at(1), createdAt: at(1) }),
    ];
    const before = (billNo: string) =>
      calculateDocumentAssetSnapshot(flows, 'points', 'sales', billNo)?.beforeBalance;
    // Z was created first and opens at 0, A follows with 4, and B, which differs from A in order
    // by its id alone, opens at 4 + 2 = 6.
    expect([before('Z'), before('A'), before('B')]).toEqual([0, 4, 6]);
  });

  it('chains: each document starts where the one before it ended', async () => {
    // Four possible moments force ties as soon as five flows are generated. The flows carry no id
    // or creation time, so ties must keep the input order, as the stable sort below does.
    const flow = fc.record({
      delta: fc.integer({ min: -500, max: 500 }),
      occurredAt: fc.integer({ min: 1, max: 4 }),
    });
    await fc.assert(
      fc.property(fc.array(flow, { minLength: 1 }), (generated) => {
        const flows = generated.map((each, index) =>
          points(each.delta, { ...each, referenceNo: `S${index}` }),
        );
        const snapshots = flows
          .map((each) => ({
            each,
            snapshot: calculateDocumentAssetSnapshot(flows, 'points', 'sales', each.referenceNo),
          }))
          .sort((left, right) => Number(left.each.occurredAt) - Number(right.each.occurredAt));
        let balance = 0;
        for (const { snapshot } of snapshots) {
          expect(snapshot?.beforeBalance).toBe(balance);
          // A missing snapshot turns the running balance into NaN, which can't equal a real total.
          balance = snapshot?.afterBalance ?? Number.NaN;
        }
        expect(balance).toBe(calculateAssetBalancesByType(flows).points);
      }),
    );
  });
});

it('summarises the points that a document moved', () => {
  const sale = { referenceNo: 'S' };
  const exchange = { referenceNo: 'E', referenceType: 'sales_exchange_in' };
  // The -9 is a grant with a negative delta: it counts neither as used, which is 300, nor as
  // earned, which stays 25.
  const flows = [
    points(-300, { ...sale, flowType: 'redeem' }),
    points(25, sale),
    points(-9, sale),
    points(20, { ...exchange, flowType: 'refund' }),
    points(-10, { ...exchange, flowType: 'clawback' }),
    points(5, { ...exchange, referenceType: 'sales_exchange_out' }),
  ];
  expect(summarizeSaleOrderPointsFromFlows(flows, 'S')).toEqual({ pointsUsed: 300, pointsEarned: 25 });
  expect(summarizeSaleOrderPointsFromFlows(flows, '')).toEqual({ pointsUsed: 0, pointsEarned: 0 });
  expect(summarizeSalesExchangePointsFromFlows(flows, 'E')).toEqual({
    pointsRefunded: 20,
    pointsClawedBack: 10,
    pointsEarned: 5,
  });
});

it('gives each sale of a batch the points that the one before it left', () => {
  // The baseline is 500 + 1, the flows outside the batch, although S0 was operated last. S1 goes
  // first by its earliest flow, minute 0, despite its redeem at minute 9; it moves 25 - 300 =
  // -275, which leaves S2 with 226.
  const flows = [
    points(40, { id: 'c', referenceNo: 'S2', operatedAt: at(5) }),
    points(500, { id: 'old', referenceNo: 'S0', operatedAt: at(59) }),
    points(25, { id: 'b', referenceNo: 'S1', operatedAt: at(0) }),
    points(-300, { id: 'a', flowType: 'redeem', referenceNo: 'S1', operatedAt: at(9) }),
    points(1),
  ];
  expect(resolveBatchPointsAvailableBefore(flows, new Set(['a', 'b', 'c']))).toEqual({
    baselineBalance: 501,
    availableBeforeBySaleBillNo: new Map([
      ['S1', 501],
      ['S2', 226],
    ]),
  });
});

it('lets stored value run out, but not below nothing', () => {
  // A shortfall of 0.004 is less than half a cent and passes, whereas 0.005 throws; an absent
  // balance passes as well.
  for (const balance of [0, -0.004, undefined])
    expect(() => assertStoredValueSufficient(balance)).not.toThrow();
  expect(() => assertStoredValueSufficient(-0.005)).toThrow('储值余额不足');
});
