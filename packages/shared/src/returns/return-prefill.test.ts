/*
 * Checks how a sale's discount is spread over its lines, and when a unit price can be proposed for
 * returned goods.
 */
import { expect, it } from 'vitest';
import { allocateSalesReturnLineAmounts, returnUnitPriceFromNetAmount } from './return-prefill.ts';

const ids = { tenantId: 't1', billNo: 'SO-1' };

it('takes the discount of a sale off the lines that are returned', () => {
  const order = { ...ids, totalAmount: 100, discountAmount: 10.01, finalAmount: 89.99 };
  const lines = [
    { ...ids, lineBusinessId: 'b', amount: 50 },
    { ...ids, lineBusinessId: 'a', amount: 50 },
  ];
  // Half of 10.01 is 5.005, so one line must bear the odd cent; results keep the input order and
  // the nets add up to 89.99.
  expect(allocateSalesReturnLineAmounts(order, lines)).toStrictEqual([
    { lineBusinessId: 'b', grossAmount: 50, discountAmount: 5, netAmount: 45 },
    { lineBusinessId: 'a', grossAmount: 50, discountAmount: 5.01, netAmount: 44.99 },
  ]);
  expect(() => allocateSalesReturnLineAmounts({ ...order, totalAmount: 99.99 }, lines)).toThrow();
});

// The last row divides two finite numbers, but the quotient overflows to Infinity.
it.each([
  [10, 3, 3.33333333],
  [0, 2, 0],
  [5, 0, undefined],
  [-1, 1, undefined],
  [Number.NaN, 1, undefined],
  [1, Infinity, undefined],
  [1e308, 1e-4, undefined],
])('proposes for %s over %s pieces the price %s', (netAmount, quantity, price) => {
  expect(returnUnitPriceFromNetAmount(netAmount, quantity)).toBe(price);
});
