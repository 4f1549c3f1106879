/*
 * Checks rounding and the conversions between pieces and packs, for prices and for quantities.
 * Tables of worked numbers hold the cases that binary fractions would get wrong, and fast-check
 * properties try random packs and ratios. The properties are mostly round trips: what is entered
 * per pack must come back unchanged after being kept per piece.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import {
  displayUnitPrice,
  isValidPackRatio,
  mapPriceInDisplayDenomination,
  packQuantityFromBase,
  resolveCartAddQuantity,
  roundToFactor,
  screenQtyFromBase,
  toBaseQty,
  toBaseQtyNumber,
  toPiecePrice,
} from './pack.ts';

describe('pack ratio', () => {
  it('is a whole number of at least 2', () => {
    expect([2, 12].every(isValidPackRatio)).toBe(true);
    // The text "12" is refused, not converted, and a ratio of 1 means that there is no pack.
    const invalid = [1, 0, -3, 2.5, Number.NaN, Number.POSITIVE_INFINITY, '12', null, undefined];
    expect(invalid.filter(isValidPackRatio)).toEqual([]);
  });
});

describe('roundToFactor', () => {
  // 2.675 × 100 is slightly below 267.5 in floating point, so plain `Math.round` would give 2.67.
  // Factor 4 takes the arithmetic path: 2.125 × 4 = 8.5 rounds to 9, which is 2.25. The cases
  // expecting 0 also rule out -0, since `toBe` tells them apart.
  it.each([
    [2.675, 100, 2.68],
    [1.005, 100, 1.01],
    [-2.675, 100, -2.68],
    [0.0049, 100, 0],
    [-0.004, 100, 0],
    [99.999, 100, 100],
    [5e-9, 1e8, 1e-8],
    [4.9e-9, 1e8, 0],
    [2.125, 4, 2.25],
    [-2.125, 4, -2.25],
    [-0.1, 4, 0],
    [2.5, 1, 3],
    [Number.POSITIVE_INFINITY, 100, Number.POSITIVE_INFINITY],
  ])('rounds %d at factor %d to %d', (value, factor, expected) => {
    expect(roundToFactor(value, factor)).toBe(expected);
  });
});

describe('pack conversions', () => {
  // 33.33333333 × 3 = 99.99999999 shows as 100, so the remainder lost in the piece price isn't
  // seen.
  it.each([
    [33.33333333, 3, 100],
    [2.08333333, 12, 25],
    [1.005, 3, 3.02],
    [2.675, 1, 2.68],
    [2.675, undefined, 2.68],
    [Number.NaN, 3, Number.NaN],
  ])('shows the piece price %d at ratio %s as %d', (piecePrice, ratio, expected) => {
    expect(displayUnitPrice(piecePrice, ratio)).toBe(expected);
  });

  it('converts quantities without rounding, and leaves them alone without a pack', () => {
    expect(screenQtyFromBase(10, 3)).toBe(10 / 3);
    expect(toBaseQtyNumber(2.5, 12)).toBe(30);
    expect(screenQtyFromBase(24, 1)).toBe(24);
    expect(toBaseQtyNumber(2, null)).toBe(2);
  });

  it('brings every whole number of packs back', async () => {
    await fc.assert(
      fc.property(
        fc.integer({ min: -1e6, max: 1e6 }),
        fc.integer({ min: 2, max: 10_000 }),
        (packs, ratio) => {
          // Products stay within 1e10, where whole numbers are exact, so strict equality holds.
          expect(screenQtyFromBase(toBaseQtyNumber(packs, ratio), ratio)).toBe(packs);
        },
      ),
    );
  });
});

it('starts a new line with one and adds nothing to an existing one, unless a quantity is given', () => {
  expect(resolveCartAddQuantity(undefined, false)).toBe(1);
  expect(resolveCartAddQuantity(null, true)).toBe(0);
  // Zero is a given quantity; only null and undefined bring in the defaults.
  expect(resolveCartAddQuantity(0, false)).toBe(0);
  expect(resolveCartAddQuantity(5, true)).toBe(5);
});

describe('between packs and pieces', () => {
  // A piece price is rounded to 8 decimals, but at ratio 1 the entered price passes through with
  // all its digits.
  it.each([
    [100, 3, 33.33333333],
    [25, 12, 2.08333333],
    [10, 4, 2.5],
    [-100, 3, -33.33333333],
    [1.234567891234, 1, 1.234567891234],
    [Number.NaN, 12, Number.NaN],
  ])('%d for a pack of %d is %d a piece', (price, ratio, expected) => {
    expect(toPiecePrice(price, ratio)).toBe(expected);
  });

  it('every entered pack price shows again, to the cent', async () => {
    await fc.assert(
      fc.property(fc.integer({ min: 0, max: 1e9 }), fc.integer({ min: 2, max: 10_000 }), (cents, ratio) => {
        const packPrice = cents / 100;
        // Rounding shifts a piece price by at most 5e-9. Times the largest ratio, 10,000, that is
        // 0.00005, far below the half cent that could change the shown price.
        expect(displayUnitPrice(toPiecePrice(packPrice, ratio), ratio)).toBe(packPrice);
      }),
      { numRuns: 1000 },
    );
  });

  it('finds whole packs, and only those', async () => {
    await fc.assert(
      fc.property(
        fc.integer({ min: -1e6, max: 1e6 }),
        fc.integer({ min: 2, max: 1000 }),
        fc.nat(999),
        (packs, ratio, extra) => {
          // The remainder keeps the loose pieces below one pack, so they can't form another pack.
          const loose = extra % ratio;
          const found = packQuantityFromBase(toBaseQty(packs, ratio) + loose, ratio);
          expect(found).toBe(loose === 0 ? packs : undefined);
        },
      ),
    );
    expect(packQuantityFromBase(24, 1)).toBeUndefined();
    // Infinity % 12 is NaN, which isn't 0, so no pack is found.
    expect(packQuantityFromBase(Number.POSITIVE_INFINITY, 12)).toBeUndefined();
  });

  it('changes a price in the denomination that is shown', () => {
    // The piece price shows as 100 a pack, half of that is 50, and 50 / 12 gives 4.16666667.
    expect(mapPriceInDisplayDenomination(8.33333333, 12, (price) => price / 2)).toBe(4.16666667);
    // Without a pack the price isn't rounded to cents first; 8.01 × 2 would give 16.02.
    expect(mapPriceInDisplayDenomination(8.005, undefined, (price) => price * 2)).toBe(16.01);
    expect(mapPriceInDisplayDenomination(Number.NaN, 12, () => 5)).toBeNaN();
  });
});
