/*
 * Exercises quantities and unit prices of measured goods, from typed or spoken input through
 * conversion to the text of totals. Tables of fixed cases cover rounding, refusal and odd input.
 * Property tests then run over pairs of units in the same dimension, to show that conversions can
 * be undone and leave the amount of a line unchanged. Results are mostly compared with `toBe`, so
 * a stray binary fraction such as 0.30000000000000004 would fail.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import {
  convertDraftMeasureQuantity,
  convertDraftMeasureUnitPrice,
  convertMeasureQuantity,
  convertMeasureUnitPrice,
  formatContinuousTotal,
  formatContinuousUnitPrice,
  formatQuantityTotals,
  formatSnapshotTotalsByBillNo,
  isValidProductQuantity,
  normalizeProductQuantity,
  parseMeasureQuantityDraft,
  resolveMeasureQuantityForProduct,
} from './measure-goods.ts';
import { CONTINUOUS_UNITS } from './measure-units.ts';

/**
 * The cases below rely on kg taking four decimals and cm two.
 */
const KG = { measureUnit: 'kg' };
const CM = { measureUnit: 'cm' };

describe('quantities of a product', () => {
  it.each([
    [2.7, undefined, 'floor', 2],
    [2.5, undefined, 'round', 3],
    [1.23456, KG, 'floor', 1.2346],
    [1.005, CM, 'floor', 1.01],
    [-1, KG, 'round', 0],
    [Number.POSITIVE_INFINITY, undefined, 'floor', 0],
  ] as const)('normalises %d for %j by %s to %d', (quantity, product, mode, expected) => {
    // "floor" matters for counted goods alone: 2.7 becomes 2, but 1.23456 kg is rounded to 1.2346.
    // 1.005 lies slightly below its decimal value in binary, so reaching 1.01 needs decimal
    // rounding.
    expect(normalizeProductQuantity(quantity, product, mode)).toBe(expected);
  });

  it.each([
    [3, undefined, true],
    [0, undefined, true],
    [3.5, undefined, false],
    [-1, undefined, false],
    [2 ** 53, undefined, false],
    [1.2345, KG, true],
    [1.23456, KG, false],
    [1.234, CM, false],
    [Number.NaN, KG, false],
  ])('%d for %j is valid: %s', (quantity, product, expected) => {
    // 2 ** 53 is a whole number but no longer a safe integer.
    expect(isValidProductQuantity(quantity, product)).toBe(expected);
  });

  it('may be negative only where signed ones are asked for', () => {
    expect(isValidProductQuantity(-1, undefined, { signed: true })).toBe(true);
    expect(isValidProductQuantity(-1.5, KG)).toBe(false);
  });

  it.each([
    [' 2.5 ', 4, 2.5],
    ['2.', 4, 2],
    ['007', 0, 7],
    ['2.12345', 4, undefined],
    ['1.5', 0, undefined],
    ['1.', 0, undefined],
    ['.5', 4, undefined],
    ['-1', 4, undefined],
    ['1e3', 4, undefined],
    ['１２', 4, undefined],
    ['', 4, undefined],
    ['99999999999999999', 0, undefined],
  ])('reads the typed %j with %d decimals as %s', (text, decimals, expected) => {
    // A trailing point is accepted where decimals are allowed, so "2." reads as 2 while someone is
    // still typing. Full-width digits fail because `\d` matches ASCII digits.
    expect(parseMeasureQuantityDraft(text, decimals)).toBe(expected);
  });
});

describe('quantity conversion', () => {
  it.each([
    [1, 'kg', 'jin', 2],
    [1, 'jin', 'kg', 0.5],
    [1, 'g', 'jin', 0.002],
    [1.23, 'cm', 'm', 0.0123],
    [1.2345, 'm', 'cm', 123.45],
    [-1.5, '公斤', 'g', -1500],
    [1.2345, 'jin', 'kg', undefined],
    [0.0001, 'g', 'kg', undefined],
    [0.001, 'cm', 'm', undefined],
    [1, 'kg', 'm', undefined],
    [1, 'kg', '箱', undefined],
    [9e11, 'kg', 'g', undefined],
    [Number.NaN, 'kg', 'g', undefined],
  ])('%d %s in %s: %s', (value, from, to, expected) => {
    // 1.2345 jin are 0.61725 kg, one decimal too many, and 0.001 cm is already too fine for its
    // own unit. For 9e11 kg the units fit and the size is refused.
    expect(convertMeasureQuantity(value, from, to)).toBe(expected);
  });

  it('rounds only for a draft, and says so', () => {
    expect(convertDraftMeasureQuantity(1.2345, 'jin', 'kg')).toEqual({ value: 0.6173, rounded: true });
    // The draft shows 0 for an amount that isn't zero, so the flag is the one sign of the loss.
    expect(convertDraftMeasureQuantity(0.0001, 'g', 'kg')).toEqual({ value: 0, rounded: true });
    expect(convertDraftMeasureQuantity(1, 'kg', 'jin')).toEqual({ value: 2, rounded: false });
    expect(convertDraftMeasureQuantity(1, 'kg', 'm')).toBeUndefined();
  });

  it('refuses dimensions that are not allowed', () => {
    expect(convertMeasureQuantity(1, 'kg', 'jin', ['length'])).toBeUndefined();
  });

  it.each([
    [1.5, KG, undefined, 1.5],
    [500, KG, '克', 0.5],
    [3, KG, '斤', 1.5],
    [1, KG, 'm', undefined],
    [1, KG, '', undefined],
    [0.00001, KG, undefined, undefined],
    [-1, KG, undefined, undefined],
    [1, {}, undefined, undefined],
  ])('a spoken %d for %j in %j: %s', (value, product, unit, expected) => {
    // A missing unit means the product's own, whereas an empty string is an unknown unit and is
    // refused.
    expect(resolveMeasureQuantityForProduct(value, product, unit)).toBe(expected);
  });
});

describe('unit price conversion', () => {
  it.each([
    [6, 'jin', 'kg', 12],
    [12, 'm', 'cm', 0.12],
    [5, '公斤', '斤', 2.5],
    [1.0000000001, 'kg', '公斤', 1.0000000001],
    [0.01, 'kg', 'g', 0.00001],
    [5, 'kg', 'm', undefined],
    [Number.POSITIVE_INFINITY, 'kg', 'g', undefined],
  ])('%d per %s for one %s: %s', (price, from, to, expected) => {
    // 1.0000000001 keeps its ten decimals because kg and 公斤 are the same unit and nothing is
    // calculated.
    expect(convertMeasureUnitPrice(price, from, to)).toBe(expected);
  });

  it('tells an editor of a rounded price', () => {
    expect(convertDraftMeasureUnitPrice(6, 'jin', 'kg')).toEqual({ value: 12, rounded: false });
    // The exact price is 1e-9 per g, below the eight decimals that prices keep.
    expect(convertDraftMeasureUnitPrice(0.000001, 'kg', 'g')).toEqual({ value: 0, rounded: true });
    // Two spellings of one unit still go through rounding here; the untouched price in the next
    // case needs identical inputs.
    expect(convertDraftMeasureUnitPrice(1.0000000001, 'kg', '公斤')).toEqual({ value: 1, rounded: true });
    expect(convertDraftMeasureUnitPrice(1.0000000001, 'kg', 'kg')).toEqual({
      value: 1.0000000001,
      rounded: false,
    });
  });

  it('writes prices that read back as themselves, without exponents', () => {
    // 1e-8 would turn into "1e-8" by plain string conversion. The last price has nine decimals and
    // is rounded up at the eighth.
    expect([12.5, 3, 1e-8, 0, -0.25, 1.000000005].map(formatContinuousUnitPrice)).toEqual([
      '12.5',
      '3',
      '0.00000001',
      '0',
      '-0.25',
      '1.00000001',
    ]);
  });
});

describe('round trips between the units of a dimension', () => {
  // Each unit is also paired with itself.
  const unitPairs = CONTINUOUS_UNITS.flatMap((source) =>
    CONTINUOUS_UNITS.filter((unit) => unit.dimension === source.dimension).map((target) => ({
      source,
      target,
    })),
  );
  const ticks = fc.integer({ min: -1e10, max: 1e10 });

  it('bring a quantity back whenever it converts exactly, and a draft close to it', async () => {
    await fc.assert(
      fc.property(fc.constantFrom(...unitPairs), ticks, ({ source, target }, tick) => {
        // A whole number of the unit's smallest steps, so the quantity is valid for its source.
        // Adding 0 turns a negative zero into a plain one, which `toBe` tells apart.
        const quantity = tick / 10 ** source.decimals + 0;
        const draft = convertDraftMeasureQuantity(quantity, source.id, target.id);
        const exact = convertMeasureQuantity(quantity, source.id, target.id);
        // The strict conversion must agree with the draft, and be undefined exactly where the
        // draft is rounded or missing.
        expect(exact).toBe(draft?.rounded ? undefined : draft?.value);

        const size = source.baseFactor / target.baseFactor;
        // Rounding at the fourth decimal is off by 0.00005 at most; the rest is slack for the
        // floating-point product. A missing draft becomes NaN and fails the comparison.
        expect(Math.abs((draft?.value ?? Number.NaN) - quantity * size)).toBeLessThanOrEqual(0.0000501);
        // A result may have four decimals where its unit takes fewer, as cm does, and then it
        // couldn't be the start of a conversion. Ticks can be negative, hence `signed`.
        if (
          exact !== undefined &&
          isValidProductQuantity(exact, { measureUnit: target.id }, { signed: true })
        ) {
          expect(convertMeasureQuantity(exact, target.id, source.id)).toBe(quantity);
        }
      }),
      { numRuns: 1000 },
    );
  });

  it('keep the amount: converted quantity at converted price', async () => {
    await fc.assert(
      fc.property(
        fc.constantFrom(...unitPairs),
        fc.integer({ min: 1, max: 1e6 }),
        fc.integer({ min: 1, max: 1e6 }),
        ({ source, target }, quantity, cents) => {
          const price = cents / 100;
          const { value, rounded } = convertDraftMeasureQuantity(quantity, source.id, target.id) ?? {};
          const converted = convertMeasureUnitPrice(price, source.id, target.id);
          // A rounded quantity changes the amount by itself, so it says nothing about the price.
          if (value === undefined || converted === undefined || rounded) return;
          expect(value * converted).toBeCloseTo(quantity * price, 2);
        },
      ),
    );
  });
});

describe('total texts', () => {
  it('name the unit of a measured total', () => {
    expect(formatContinuousTotal(1.23456, 'kg')).toBe('1.2346 kg');
    expect(formatContinuousTotal(7, 'mixed')).toBe('7');
    expect(formatContinuousTotal(7, undefined)).toBeUndefined();
  });

  it.each([
    [
      [
        { quantity: 2, ...KG },
        { quantity: 0.5, sign: -1, ...KG },
      ],
      '1.5 kg',
    ],
    [[{ quantity: 3 }, { quantity: 2 }], '5 件'],
    [[{ quantity: 2, ...KG }, { quantity: 3 }], '数量 5'],
    [[], '0 件'],
  ])('of the rows %j: %s', (rows, expected) => {
    // The second row has sign -1, so 2 - 0.5 gives 1.5 kg. Measured and counted rows together
    // still add up, but the text names no unit.
    expect(formatQuantityTotals(rows)).toBe(expected);
  });

  it('go by bill, with a given quantity before the sum of the lines', () => {
    const lines = [
      { billNo: 'B', quantity: 0.1 },
      { billNo: 'A', quantity: 5 },
      { billNo: 'B', quantity: 0.2 },
      { billNo: 'C', quantity: 9 },
    ];
    // The given 0 for A wins over its line of 5, and C is left out because its text is empty.
    // Bills keep the order in which they first appear.
    const texts = formatSnapshotTotalsByBillNo(
      lines,
      (billLines, quantity) => (quantity === 9 ? '' : `${billLines.length}:${quantity}`),
      new Map([['A', 0]]),
    );
    expect([...texts]).toEqual([
      ['B', '2:0.3'],
      ['A', '1:0'],
    ]);
  });
});
