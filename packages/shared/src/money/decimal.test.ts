import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import {
  decimalToScaledBigInt,
  decimalToScaledNumber,
  mulDivDecimal,
  normalizeZero,
  roundDecimal,
  roundDivBigIntHalfAway,
  scaledBigIntToNumber,
} from './decimal.ts';
import { anyNumber, fractionOf, multiply, nearestDouble, roundedUnits } from './testing/exact.ts';

const absent = undefined as unknown as number;
const scale = fc.integer({ min: 0, max: 16 });

describe('rounding', () => {
  it.each([
    [1.005, 2, 1.01],
    [2.675, 2, 2.68],
    [0.1 + 0.2, 2, 0.3],
    [2.5, 0, 3],
    [-2.5, 0, -3],
    [-0.004, 2, 0],
    [1250, -2, 1300],
    [Number.NaN, 2, 0],
    [Number.POSITIVE_INFINITY, 2, 0],
    ['1.5' as unknown as number, 2, 0],
    [absent, 2, 0],
  ])('%d at %d decimals is %d', (value, decimals, expected) => {
    expect(roundDecimal(value, decimals)).toBe(expected);
  });

  it('agrees with exact integers for any number', async () => {
    await fc.assert(
      fc.property(anyNumber, scale, (value, decimals) => {
        const units = roundedUnits(fractionOf(value), decimals);
        expect(decimalToScaledBigInt(value, decimals)).toBe(units);
        expect(decimalToScaledBigInt(String(value), decimals)).toBe(units);
        expect(decimalToScaledNumber(value, decimals)).toBe(Number(units));
        expect(roundDecimal(value, decimals)).toBe(nearestDouble(units, decimals));
      }),
      { numRuns: 20_000 },
    );
  });

  it('divides half away from zero', () => {
    const cases = [
      [5, 2, 3],
      [-5, 2, -3],
      [5, -2, -3],
      [-5, -2, 3],
      [4, 3, 1],
      [1, 3, 0],
      [-1, 3, 0],
      [0, 5, 0],
      [7, 0, 0],
    ];
    for (const [numerator = 0, divisor = 0, expected = 0] of cases) {
      expect(roundDivBigIntHalfAway(BigInt(numerator), BigInt(divisor))).toBe(BigInt(expected));
    }
  });
});

describe('decimal texts', () => {
  it.each([
    [' -.5\u3000', 1, -5n],
    ['0005.5000', 1, 55n],
    ['+12.', 0, 12n],
    ['1.e2', 0, 100n],
    ['2.5E-3', 4, 25n],
    ['-0.000', 3, 0n],
    ['-0.125', 2, -13n],
  ])('reads %j', (text, decimals, expected) => {
    expect(decimalToScaledBigInt(text, decimals)).toBe(expected);
  });

  it.each(['1,000', '', '.', '-', 'abc', '１２', '1 2', '0x10', 'Infinity', 'NaN', '1e', '1e999999999'])(
    'takes %j for nothing',
    (text) => {
      expect(decimalToScaledBigInt(text, 2)).toBe(0n);
      expect(mulDivDecimal(text, 1, 1, 2)).toBe(0);
    },
  );

  it('refuses what is neither a number nor a text', () => {
    expect(() => decimalToScaledBigInt(absent, 2)).toThrow(TypeError);
    expect(() => mulDivDecimal(0, 1, absent, 2)).toThrow(TypeError);
  });
});

it.each([
  [5n, 3, 0.005],
  [-12345n, 2, -123.45],
  [12n, -2, 1200],
  [0n, 4, 0],
  [10n ** 30n + 1n, 10, 1e20],
])('%d at scale %d is the number %d', (scaled, decimals, expected) => {
  expect(scaledBigIntToNumber(scaled, decimals)).toBe(expected);
});

it('knows one zero', () => {
  expect(normalizeZero(-0)).toBe(0);
  expect(normalizeZero(5)).toBe(5);
  expect(normalizeZero(Number.NaN)).toBeNaN();
});

describe('a × b ÷ c', () => {
  it.each([
    [1, 1, 3, 2, 0.33],
    [2, 1, 3, 2, 0.67],
    [-1, 1, 8, 2, -0.13],
    [0.1, 0.2, 1, 2, 0.02],
    [1, 2, -4, 1, -0.5],
    [10, 1, 0, 2, 0],
    [-1, 1, 1000, 2, 0],
    [Number.NaN, 1, 1, 2, 0],
    [1e-162, 1e-162, 5e-324, 0, 0],
    [5e-324, 1, 1e-323, 1, 0.5],
    [1e300, 1e300, 1e300, 2, 1e300],
  ])('%d × %d ÷ %d at %d decimals is %d', (a, b, divisor, decimals, expected) => {
    expect(mulDivDecimal(a, b, divisor, decimals)).toBe(expected);
  });

  it('is rounded once from the exact value', async () => {
    await fc.assert(
      fc.property(anyNumber, anyNumber, anyNumber, scale, (a, b, divisor, decimals) => {
        fc.pre(divisor !== 0);
        const [top, under] = fractionOf(divisor);
        const exact = multiply(multiply(fractionOf(a), fractionOf(b)), [under, top]);
        expect(mulDivDecimal(a, b, divisor, decimals)).toBe(
          nearestDouble(roundedUnits(exact, decimals), decimals),
        );
      }),
      { numRuns: 20_000 },
    );
  });
});
