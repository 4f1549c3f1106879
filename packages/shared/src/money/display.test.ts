/*
 * Checks the text of amounts against fixed examples and against the platform's own zh-CN number
 * format. The random cases compute the expected rounding with exact fractions, so they don't lean
 * on the arithmetic under test.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import {
  formatAmountCompact,
  formatAmountFixed,
  formatCurrencyCompact,
  formatCurrencyFixed,
  formatLabeledImpactAmount,
  formatSignedAmount,
} from './display.ts';
import { anyNumber, fractionOf, nearestDouble, roundedUnits } from './testing/exact.ts';

describe('amounts', () => {
  // 1.005 is stored slightly below its written value and still has to read 1.01. The minus of
  // -0.001 survives rounding because the sign is taken from the unrounded amount, while -0 has no
  // minus.
  it.each([
    [12.5, '12.5', '12.50'],
    [12, '12', '12.00'],
    [12.345, '12.35', '12.35'],
    [1.005, '1.01', '1.01'],
    [0.07, '0.07', '0.07'],
    [100, '100', '100.00'],
    [-3.5, '-3.5', '-3.50'],
    [-0.001, '-0', '-0.00'],
    [-0, '0', '0.00'],
    [1e21, '1000000000000000000000', '1000000000000000000000.00'],
  ])('%d reads %s or %s', (amount, compact, fixed) => {
    expect(formatAmountCompact(amount)).toBe(compact);
    expect(formatAmountFixed(amount)).toBe(fixed);
  });

  it('are the rounded amount, as the zh-CN number form writes it', async () => {
    const zh = new Intl.NumberFormat('zh-CN', { minimumFractionDigits: 2, maximumFractionDigits: 2 });
    await fc.assert(
      fc.property(anyNumber, (value) => {
        const magnitude = Math.abs(value);
        // Below 1e13 an amount with two decimals has at most 15 significant digits, which a double
        // can carry without loss.
        fc.pre(magnitude < 1e13);
        const rounded = nearestDouble(roundedUnits(fractionOf(magnitude), 2), 2);
        expect(formatAmountFixed(magnitude, { grouping: true })).toBe(zh.format(rounded));
        expect(Number(formatAmountCompact(magnitude))).toBe(rounded);
      }),
      { numRuns: 2000 },
    );
  });

  it('take the yuan sign before the minus', () => {
    expect(formatCurrencyCompact(-3.5)).toBe('¥-3.5');
    expect(formatAmountFixed(-3.5, { currency: true })).toBe('¥-3.50');
    // The helper's own mode and currency win over the caller's; only the grouping passes through.
    expect(formatCurrencyFixed(1234567.8, { grouping: true, mode: 'compact', currency: false })).toBe(
      '¥1,234,567.80',
    );
    expect(formatLabeledImpactAmount(-25)).toBe('¥25');
  });

  it.each([
    [1234.5, {}, '+¥1,234.50', 'positive', '#34C759'],
    [1234.5, { mode: 'compact', grouping: false }, '+¥1234.5', 'positive', '#34C759'],
    [0.001, {}, '+¥0.00', 'positive', '#34C759'],
    [-8, {}, '-¥8.00', 'negative', '#FF3B30'],
    [-0, {}, '¥0.00', 'zero', '#8E8E93'],
  ] as const)('%d with a sign', (amount, options, text, sign, color) => {
    expect(formatSignedAmount(amount, options)).toEqual({ text, sign, color });
  });
});
