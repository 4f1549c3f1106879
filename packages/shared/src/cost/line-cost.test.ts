/*
 * Pins down how the cost of a line is found, from which source and with which rounding. The tables
 * give worked figures for each source and for the order in which the sources are tried. A property
 * test compares the proportional share with exact integer arithmetic, since a few examples would
 * hardly reveal an error of one cent.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import {
  buildLineCostWriteFields,
  resolveLineTotalCost,
  resolveProportionalCost,
  resolveSkuWriteCostBaseline,
  resolveWriteBoundaryTotalCost,
} from './line-cost.ts';

it.each([
  [{ quantity: -3, unitCost: 2.5 }, -7.5],
  [{ quantity: 2, totalCost: -10, unitCost: 2.5 }, -10],
  [{ quantity: -3, unitCost: 0 }, 0],
  [{ quantity: 2, totalCost: Number.NaN, unitCost: null }, 0],
])('reads the cost of the stored line %o as %s', (line, cost) => {
  // The result keeps the sign of the quantity: -3 × 2.5 is -7.5. A stored total wins over the unit
  // cost, but NaN counts as not stored.
  expect(resolveLineTotalCost(line)).toBe(cost);
});

it.each([
  [100, 3, 1, 33.33],
  [100, 3, 2, 66.67],
  [100, 10, 15, 150],
  [100, 0, 1, 0],
  [100, 3, 0, 0],
])('takes the share of %s over %s for %s', (value, inventoryQty, lineQty, share) => {
  expect(resolveProportionalCost(value, inventoryQty, lineQty)).toBe(share);
});

it('rounds a share once, to the cent that exact integers give', async () => {
  const amount = fc.integer({ min: 0, max: 1e11 });
  // Both quantities count ten-thousandths of a unit. The second range keeps some of them small,
  // from 0.0001 to 0.04.
  const quantity = fc.oneof(fc.integer({ min: 1, max: 1e9 }), fc.integer({ min: 1, max: 400 }));
  await fc.assert(
    fc.property(amount, quantity, quantity, (cents, inventoryTicks, lineTicks) => {
      const share = resolveProportionalCost(cents / 100, inventoryTicks / 1e4, lineTicks / 1e4);
      const divisor = BigInt(inventoryTicks);
      // Adding half a divisor before the integer division rounds half up. For 100.00 shared 1 to 3
      // it is (20000 + 3) / 6, cut to 3333 cents.
      const exact = (2n * BigInt(cents) * BigInt(lineTicks) + divisor) / (2n * divisor);
      // Reading the text '3333e-2' gives the double nearest to 33.33 without a division in
      // floating point.
      expect(share).toBe(Number(`${exact}e-2`));
    }),
    { numRuns: 2000 },
  );
});

it.each([
  ['its original line first', { baseQty: -2, originalLine: { baseQty: 3, totalCost: -100 } }, 66.67],
  [
    'the average when the original line is empty',
    { baseQty: 2, originalLine: { baseQty: 0, totalCost: 9 } },
    20,
  ],
  ['an average of nothing', { baseQty: 2, precise: { inventoryValue: 0, inventoryQty: 5 } }, 0],
  ['the piece cost without stock', { baseQty: 2, precise: { inventoryValue: 50, inventoryQty: 0 } }, 8],
  ['nothing for an unreadable quantity', { baseQty: Number.NaN }, 0],
])('costs a line by %s', (_, input, cost) => {
  // The average is 50 / 5 = 10, so 2 units cost 20; by the piece cost of 4 they cost 8. Each case
  // replaces only the source it names.
  const sources = { precise: { inventoryValue: 50, inventoryQty: 5 }, pieceCost: 4 };
  expect(resolveWriteBoundaryTotalCost({ ...sources, ...input })).toBe(cost);
});

it.each([
  [3, 30.02, 10.00666667],
  [-3, 30.02, 10.00666667],
  [0, 0, 0],
  [Number.NaN, 0, 0],
])('writes the cost of %s units', (baseQty, totalCost, unitCostSnapshot) => {
  // The total is rounded first, 3 × 10.005 = 30.015 to 30.02, and the snapshot is that total
  // divided by 3. It therefore differs from the piece cost.
  expect(buildLineCostWriteFields({ baseQty, pieceCost: 10.005 })).toEqual({ totalCost, unitCostSnapshot });
});

it('starts from the moving average, else from the first explicit cost price', () => {
  const movingAvg = { unitCost: 12.5, inventoryValue: 125, inventoryQty: 10 };
  // The 0 is an explicit price, so it wins over the fallback of 7 when the average is absent.
  const prices = { skuCostPrice: null, spuCostPrice: 0, fallbackCostPrice: 7 };
  expect(resolveSkuWriteCostBaseline({ movingAvg, ...prices })).toEqual({
    pieceCost: 12.5,
    precise: { inventoryValue: 125, inventoryQty: 10 },
  });
  const soldOut = { ...movingAvg, inventoryValue: 0, inventoryQty: 0 };
  // Sold-out stock keeps its unit cost but has no value to share out. The strict comparison also
  // rejects a `precise` key set to undefined.
  expect(resolveSkuWriteCostBaseline({ movingAvg: soldOut, ...prices })).toStrictEqual({ pieceCost: 12.5 });
  // An unreadable unit cost discards the whole average, even though its value and quantity are
  // fine.
  const unknown = { ...movingAvg, unitCost: Number.NaN };
  expect(resolveSkuWriteCostBaseline({ movingAvg: unknown, ...prices, skuCostPrice: 9 })).toEqual({
    pieceCost: 9,
  });
  expect(resolveSkuWriteCostBaseline(prices)).toEqual({ pieceCost: 0 });
  expect(resolveSkuWriteCostBaseline({ fallbackCostPrice: 7 })).toEqual({ pieceCost: 7 });
  expect(resolveSkuWriteCostBaseline({})).toEqual({ pieceCost: 0 });
});
