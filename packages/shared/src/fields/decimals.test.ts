/*
 * Pins down which numbers fit the DECIMAL(p,s) types, first through the bounds helpers and then
 * through the zod schemas that share their maxima. The helpers come in two groups: checks that
 * answer true or false, and assertions whose errors carry a field and a message. Many cases sit
 * right at the edge of a type, where the rounding of doubles decides the outcome. The schema cases
 * compare the whole list of messages, so an extra issue fails them as much as a missing one.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import {
  assertDecimalMultiplyFits,
  assertDecimalSumFits,
  assertFitsDecimalBounds,
  DECIMAL_MAX,
  DecimalBoundsError,
  fitsDecimalBounds,
  fitsDecimalScale,
  formatDecimalBoundsMessage,
  getDecimalMax,
  isDecimalBoundsError,
} from '../money/decimal-bounds.ts';
import { anyNumber } from '../money/testing/exact.ts';
import {
  decimalAmountSchema,
  decimalDiscountRateSchema,
  decimalQuantitySchema4,
  nonNegativeDecimalQuantitySchema4,
  signedDecimalAmountSchema,
} from './decimals.ts';

const { NaN: nan, POSITIVE_INFINITY: infinity } = Number;

/**
 * Hands back what was thrown, so that one test can look at its class, field and message together.
 * If nothing is thrown the result is undefined, which the matchers then refuse.
 */
function failureOf(work: () => void): unknown {
  try {
    work();
  } catch (error) {
    return error;
  }
  return undefined;
}

describe('DECIMAL(p,s)', () => {
  it('has the largest double that the type can hold', () => {
    for (const [key, max] of Object.entries(DECIMAL_MAX)) {
      // The key 15_2 gives precision 15 and scale 2, and so a limit of 10 ** 13.
      const [precision = 0, scale = 0] = key.split('_').map(Number);
      const limit = 10 ** (precision - scale);
      const candidate = limit - 10 ** -scale;
      // For (15,2), 1e13 - 0.01 differs from 1e13 and is the maximum. For (19,8), doubles just
      // below 1e11 lie about 0.000015 apart, so 1e11 - 1e-8 rounds back to 1e11; the factor 1 - 2
      // ** -53 then gives the next double below, 99999999999.99998.
      expect(max).toBe(candidate === limit ? limit * (1 - 2 ** -53) : candidate);
    }
  });

  // Size alone counts here: 0.123456 fits (15,2) in spite of its six decimals. NaN gets a plain
  // false even for (7,3), a type that throws for the number 1 in the next test.
  it.each([
    [-9999999999999.99, 15, 2, true],
    [1e13, 15, 2, false],
    [99999999999.99998, 19, 8, true],
    [1e11, 19, 8, false],
    [0.123456, 15, 2, true],
    [nan, 7, 3, false],
  ])('holds %d in (%d,%d): %s', (value, precision, scale, fits) => {
    expect(fitsDecimalBounds(value, precision, scale)).toBe(fits);
  });

  it('knows only the types in use', () => {
    expect(() => fitsDecimalBounds(1, 7, 3)).toThrow('Unsupported DECIMAL(7,3)');
    expect(() => getDecimalMax(7, 3)).toThrow('Unsupported DECIMAL(7,3)');
  });

  // The double itself is judged, with no tolerance: 0.1 + 0.2 is 0.30000000000000004 and fails
  // where 0.3 passes.
  it.each([
    [0.3, 2, true],
    [0.1 + 0.2, 2, false],
    [1.005, 2, false],
    [12, 0, true],
    [infinity, 2, false],
  ])('%d has at most %d decimals: %s', (value, scale, fits) => {
    expect(fitsDecimalScale(value, scale)).toBe(fits);
  });

  it('counts decimals as fixed-point notation does', async () => {
    await fc.assert(
      fc.property(anyNumber, fc.constantFrom(2, 3, 4, 8), (value, scale) => {
        // The reference is a round trip through text: 1.005 at two decimals comes back as 1, so it
        // doesn't fit.
        expect(fitsDecimalScale(value, scale)).toBe(Number(value.toFixed(scale)) === value);
      }),
      { numRuns: 5000 },
    );
  });
});

describe('bounds errors', () => {
  it('name the field, the type and its maximum', () => {
    expect(formatDecimalBoundsMessage(undefined, 15, 2)).toBe(
      '数值超出允许范围（DECIMAL(15,2)，最大 9999999999999.99）',
    );
    const error = failureOf(() => assertFitsDecimalBounds(infinity, 19, 8, 'unitPrice'));
    expect(error).toBeInstanceOf(DecimalBoundsError);
    expect(error).toMatchObject({
      name: 'DecimalBoundsError',
      field: 'unitPrice',
      message: 'unitPrice超出允许范围（DECIMAL(19,8)，最大 99999999999.99998）',
    });
  });

  // The name decides and not the class, but a plain object with the right name is still no error.
  it('are recognised by name, but only on errors', () => {
    expect(isDecimalBoundsError(Object.assign(new Error('x'), { name: 'DecimalBoundsError' }))).toBe(true);
    expect(isDecimalBoundsError({ name: 'DecimalBoundsError' })).toBe(false);
  });

  // In the first two rows the product 1e11 would fit (15,2), so it is the price's own type (19,8)
  // that stops them. 1e10 × 1e300 overflows to Infinity: the message then speaks of line.amount
  // while the field stays line. 1e10 × 1e4 is finite but above the maximum, and there both say
  // line.amount.
  it.each([
    [1e11, 1, 'line', 'line.unitPrice', 'line.unitPrice超出允许范围（DECIMAL(19,8)'],
    [1e11, 1, undefined, 'unitPrice', 'unitPrice超出允许范围（DECIMAL(19,8)'],
    [1e10, 1e300, 'line', 'line', 'line.amount超出允许范围（DECIMAL(15,2)'],
    [1e10, 1e4, 'line', 'line.amount', 'line.amount超出允许范围（DECIMAL(15,2)'],
    [1, nan, 'line', 'line', 'line超出允许范围（DECIMAL(15,2)'],
  ])('%d × %d of %s fails on %s', (price, quantity, name, field, message) => {
    const error = failureOf(() => assertDecimalMultiplyFits(price, quantity, 15, 2, name));
    expect(error).toMatchObject({ field, message: expect.stringContaining(message) });
  });

  it('stop a sum that leaves the type, on the way or at the end', () => {
    const max = getDecimalMax(15, 2);
    expect(() => assertDecimalSumFits([], 15, 2)).not.toThrow();
    // The running total may pass the maximum, here to twice its size, if the end result fits.
    expect(() => assertDecimalSumFits([max, max, -max], 15, 2)).not.toThrow();
    expect(() => assertDecimalSumFits([max, 0.01], 15, 2, 'totalAmount')).toThrow('totalAmount超出允许范围');
    expect(() => assertDecimalSumFits([1, nan], 15, 2)).toThrow(DecimalBoundsError);
    // Ten times the maximum is 9999999999999990 cents, more than the 9007199254740991 up to which
    // a double holds every integer. The sum is refused for that, although it would end at 0.
    const beyondExactCents = [...Array(10).fill(max), ...Array(10).fill(-max)];
    expect(() => assertDecimalSumFits(beyondExactCents, 15, 2)).toThrow(DecimalBoundsError);
  });
});

describe('schemas', () => {
  // Input that is no number gets the sentence about the lower bound, as '5', undefined and NaN
  // show, while Infinity counts as too large. A discount of 10 breaks two maxima and reports both,
  // in the order in which they were added.
  it.each([
    ['quantity', decimalQuantitySchema4, 99999999999.9999, []],
    ['quantity', decimalQuantitySchema4, 0, ['数量必须大于 0']],
    ['quantity', decimalQuantitySchema4, 1e11, ['数量超出允许范围（最大 99999999999.9999）']],
    ['quantity', decimalQuantitySchema4, '5', ['数量必须大于 0']],
    ['quantity', decimalQuantitySchema4, infinity, ['数量超出允许范围（最大 99999999999.9999）']],
    ['quantity or none', nonNegativeDecimalQuantitySchema4, 0, []],
    ['amount', decimalAmountSchema, -0.01, ['金额不能为负数']],
    ['amount', decimalAmountSchema, undefined, ['金额不能为负数']],
    ['amount', decimalAmountSchema, 1e13, ['金额超出允许范围（最大 9999999999999.99）']],
    ['amount', decimalAmountSchema, nan, ['金额不能为负数']],
    ['discount', decimalDiscountRateSchema, 1, []],
    ['discount', decimalDiscountRateSchema, 1.5, ['折扣不能大于 1']],
    ['discount', decimalDiscountRateSchema, 10, ['折扣超出允许范围（最大 9.9999）', '折扣不能大于 1']],
    ['signed amount', signedDecimalAmountSchema, -9999999999999.99, []],
    ['signed amount', signedDecimalAmountSchema, 1e13, ['金额超出允许范围（最大 9999999999999.99）']],
    ['signed amount', signedDecimalAmountSchema, null, ['金额必须是数字']],
  ])('%s: %2$s gives %3$j', (_name, schema, value, messages) => {
    expect(schema.safeParse(value).error?.issues.map((issue) => issue.message) ?? []).toEqual(messages);
  });
});
