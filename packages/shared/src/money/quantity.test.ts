/*
 * Checks quantity and unit price arithmetic, first by examples at the edges of exact doubles, then
 * by random numbers compared with exact integer calculations. The SQL expressions run in an
 * in-memory SQLite database, and their results must match what the TypeScript functions give for
 * the same values.
 */
import { DatabaseSync } from 'node:sqlite';
import * as fc from 'fast-check';
import { afterAll, describe, expect, it } from 'vitest';
import { toCents } from './amount.ts';
import {
  addQuantities,
  hasQuantityPrecision,
  quantitiesEqual,
  quantityFromTicks,
  sqlQuantityFromScaled,
  sqlRoundHalfUpQuantityTicks,
  subtractQuantities,
  toQuantityTicks,
  toUnitPriceTicks,
  toUnitPriceTicksBigInt,
  unitPriceKey,
  unitPricesEqual,
} from './quantity.ts';
import { centsToUnit, sqlRoundHalfUpCents, sqlSumUnitsFromCents } from './sql-amounts.ts';
import { anyNumber, fractionOf, nearestDouble, roundedUnits } from './testing/exact.ts';

const { NaN: nan, POSITIVE_INFINITY: infinity } = Number;

// At four decimals 900719925474.0991 is 2^53 − 1 ticks, the last count held exactly. 1e12 would
// need 10^16 ticks and fails although it has no decimals at all.
it.each([
  [1.2345, undefined, true],
  [1.23456, undefined, false],
  [0.1 + 0.2, undefined, false],
  [1e12, undefined, false],
  [900719925474.0991, undefined, true],
  [-0, undefined, true],
  [5, 0, true],
  [5.5, 0, false],
  [nan, undefined, false],
  [infinity, undefined, false],
  [undefined, undefined, false],
])('%s at %s decimals is a precise quantity: %s', (value, decimals, precise) => {
  expect(hasQuantityPrecision(value, decimals)).toBe(precise);
});

describe('sums of quantities', () => {
  it('agree with exact integers for any numbers', async () => {
    await fc.assert(
      fc.property(fc.array(anyNumber, { maxLength: 8 }), (quantities) => {
        // Each operand is rounded to ticks before summing, as `addQuantities` does; rounding only
        // the total would give other results.
        const ticks = quantities.map((quantity) => roundedUnits(fractionOf(quantity), 4));
        const total = ticks.reduce((sum, next) => sum + next, 0n);
        expect(addQuantities(...quantities)).toBe(nearestDouble(total, 4));
        expect(quantities.map(toQuantityTicks)).toEqual(ticks.map(Number));
      }),
      { numRuns: 5000 },
    );
  });

  it('stay exact where ticks no longer fit a number', () => {
    // The second operand lifts the sum to 2^53 ticks, past the safe range, so the whole sum starts
    // again in bigint and ends at 2 ticks.
    expect(addQuantities(900719925474.0991, 0.0001, 0.0001, -900719925474.0991)).toBe(0.0002);
    // 1e18 is 10^22 ticks, where neighbouring doubles lie about two million apart. The 5000 ticks
    // of 0.5 would vanish there.
    expect(addQuantities(1e18, 0.5, -1e18)).toBe(0.5);
  });

  it('round each operand first', () => {
    expect(addQuantities()).toBe(0);
    // Each operand is 0.4 of a tick and rounds to nothing, though together they would have rounded
    // up to one.
    expect(addQuantities(0.00004, 0.00004)).toBe(0);
    expect(subtractQuantities(5, 0.0001)).toBe(4.9999);
    expect(addQuantities(nan, 2)).toBe(2);
    // Negating undefined gives NaN, which counts as zero. Passed directly, as in the next case,
    // undefined reaches the parser and throws.
    expect(subtractQuantities(5, undefined as unknown as number)).toBe(5);
    expect(() => addQuantities(undefined as unknown as number)).toThrow(TypeError);
    // `toBe` tells -0 from 0, so this proves the zero is normalized.
    expect(quantityFromTicks(-0)).toBe(0);
  });
});

it('compares quantities by their ticks', () => {
  expect(quantitiesEqual(0.1 + 0.2, 0.3)).toBe(true);
  expect(quantitiesEqual(0.3, 0.3001)).toBe(false);
  // Values that aren't finite are compared with ===, so NaN differs from itself while infinity
  // equals itself.
  expect(quantitiesEqual(nan, nan)).toBe(false);
  expect(quantitiesEqual(infinity, infinity)).toBe(true);
  expect(quantitiesEqual(undefined, 0)).toBe(false);
});

describe('unit prices', () => {
  // Keys count units of 10^-8, with halves going up: 0.000000005 is half a unit and gives '1'. For
  // 1e16 the key must show all 25 digits, not the exponent form a number would print.
  it.each([
    [12.5, '1250000000'],
    [-0.01, '-1000000'],
    [0.000000005, '1'],
    [-0, '0'],
    [nan, '0'],
    [1e16, '1000000000000000000000000'],
  ])('%d has the key %s', (price, key) => {
    expect(unitPriceKey(price)).toBe(key);
  });

  it.each([
    [0.1 + 0.2, 0.3, true],
    [1.000000004, 1, true],
    [1.000000005, 1, false],
    [2 ** 53, 2 ** 53 + 2, false],
    [nan, nan, false],
    [infinity, infinity, true],
  ])('%d and %d are equal: %s', (left, right, equal) => {
    expect(unitPricesEqual(left, right)).toBe(equal);
  });

  it('are equal exactly when their keys are', async () => {
    await fc.assert(
      fc.property(anyNumber, fc.constantFrom(0, 1e-9, 4e-9, 1e-8, 1), (price, difference) => {
        const other = price + difference;
        // The rule holds for finite prices only: two NaN prices share the key '0' yet are not
        // equal.
        fc.pre(Number.isFinite(other));
        expect(unitPricesEqual(price, other)).toBe(unitPriceKey(price) === unitPriceKey(other));
        expect(unitPriceKey(price)).toBe(String(toUnitPriceTicksBigInt(price)));
        expect(toUnitPriceTicks(price)).toBe(Number(toUnitPriceTicksBigInt(price)));
      }),
    );
  });
});

describe('SQL expressions', () => {
  const db = new DatabaseSync(':memory:');
  afterAll(() => db.close());
  // The expression becomes part of the query text and reads the bound value as column `v`.
  const evaluate = (expression: string, value: number | null) =>
    db.prepare(`SELECT ${expression} AS result FROM (SELECT ? AS v)`).get(value)?.result;

  it('count stored values like the arithmetic outside', async () => {
    // Starting from whole units gives values with no more decimals than the scale being checked,
    // and 10^14 is well inside the exact range of a double.
    await fc.assert(
      fc.property(fc.integer({ min: -(10 ** 14), max: 10 ** 14 }), (units) => {
        const quantity = units / 10_000;
        const amount = units / 100;
        expect(evaluate(sqlRoundHalfUpQuantityTicks('v'), quantity)).toBe(toQuantityTicks(quantity));
        expect(evaluate(sqlRoundHalfUpCents('v'), amount)).toBe(toCents(amount));
      }),
    );
  });

  // 0.125 has an exact double, so these are true halves: 12.5 + 0.5 truncates to 13. The negative
  // branch does the same on the magnitude. NULL falls to the ELSE branch, where arithmetic keeps
  // it NULL.
  it('round halves away from zero and leave NULL alone', () => {
    for (const [value, cents] of [
      [0.125, 13],
      [-0.125, -13],
      [-0, 0],
      [null, null],
    ] as const) {
      expect(evaluate(sqlRoundHalfUpCents('v'), value)).toBe(cents);
    }
  });

  it('keep the fraction when they turn whole units back', () => {
    // The cast makes the sum an integer. Dividing it by an integer 100 would leave 123, so the
    // case shows that the divisor is real.
    expect(evaluate(sqlSumUnitsFromCents('SUM(CAST(v AS INTEGER))'), 12345)).toBe(123.45);
    expect(evaluate(sqlQuantityFromScaled('SUM(CAST(v AS INTEGER))'), 12345)).toBe(1.2345);
    expect(centsToUnit(12345)).toBe(123.45);
    expect(centsToUnit(-0)).toBe(0);
  });

  it('are written as peers and queries expect them', () => {
    expect(sqlRoundHalfUpQuantityTicks('d.quantity')).toBe(
      '(CASE WHEN (d.quantity) < 0 THEN -CAST((-(d.quantity) * 10000 + 0.5) AS INTEGER) ELSE CAST(((d.quantity) * 10000 + 0.5) AS INTEGER) END)',
    );
    // PostgreSQL's ROUND on numeric already takes halves away from zero, so this dialect needs no
    // CASE.
    expect(sqlRoundHalfUpCents('h.total', 'postgres')).toBe('ROUND((h.total)::numeric * 100)::bigint');
  });
});
