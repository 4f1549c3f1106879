import { expect, it } from 'vitest';
import {
  applyTailDigit,
  calculateRetailPrice,
  hasProductLinePricingConfigChanged,
  hasProductLinePricingMarkup,
} from './line-pricing-plan.ts';

it.each([
  [10, 50, 15, 18, 19],
  [6, 50, 9, 8, 9],
  [12.3, 0, 12, 8, 9],
  [20, 10, 22, 18, 19],
  [8.67, 50, 13, 18, 9],
  [99, 50, 149, 148, 149],
  [1250, 8.04, 1351, 1348, 1349],
  [5000, 8.29, 5415, 5418, 5419],
  [0.66, 50, 0.99, 0.99, 0.99],
  [0.67, 50, 1, 8, 9],
  [0.999999999, 0, 1, 1, 1],
  [0, 50, 0, 0, 0],
  [-3, 50, 0, 0, 0],
  [10, -150, -5, 8, 9],
])('suggests for a cost of %s marked up by %s%%: %s, %s, %s', (cost, markup, plain, withEight, withNine) => {
  expect(([null, 8, 9] as const).map((digit) => calculateRetailPrice(cost, markup, digit))).toEqual([
    plain,
    withEight,
    withNine,
  ]);
});

it.each([
  [0, 8, 8],
  [13, 8, 18],
  [13, 9, 9],
  [0.123456789, 8, 0.12345679],
  [Number.NaN, 8, 0],
  [12.5, null, 13],
] as const)('moves %s to tail digit %s: %s', (price, digit, moved) => {
  expect(applyTailDigit(price, digit)).toBe(moved);
});

it('finds a plan that asks for the markup', () => {
  const set = { scope: 'all', price: { kind: 'set' } } as const;
  const cells = (...prices: { price?: { kind: string } }[]) => ({ scope: 'cells', cells: prices }) as const;
  expect(hasProductLinePricingMarkup([set, cells({}, { price: { kind: 'markup' } })])).toBe(true);
  expect(hasProductLinePricingMarkup([set, cells({}, {})])).toBe(false);
  expect(hasProductLinePricingMarkup([])).toBe(false);
});

it('compares pricing settings, `configured` only when it is expected', () => {
  const current = { markupRatePercent: 50, tailDigit: null, configured: false } as const;
  expect(hasProductLinePricingConfigChanged(current, { markupRatePercent: 50, tailDigit: null })).toBe(false);
  expect(hasProductLinePricingConfigChanged(current, { ...current, configured: true })).toBe(true);
  expect(hasProductLinePricingConfigChanged(current, { ...current, tailDigit: 8 })).toBe(true);
  expect(hasProductLinePricingConfigChanged(current, { ...current, markupRatePercent: 51 })).toBe(true);
});
