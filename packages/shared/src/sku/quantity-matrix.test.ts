/*
 * Checks the arithmetic behind a quantity matrix: grouping by colour, badges, changes to a whole
 * colour, and totals. Most cases come in pairs with and without negative quantities, because that
 * option changes clamping, badges and which SKUs count. Expected values are exact decimals, so
 * binary rounding errors would show up as failures.
 */
import { describe, expect, it } from 'vitest';
import {
  bumpColorAllSizes,
  fillColorPriceColumn,
  fillColorSizeColumn,
  formatQtyBadge,
  groupSkusByColor,
  summarizeMatrixTotals,
} from './quantity-matrix.ts';

const sku = (skuBusinessId: string, colorName = '红', sizeName = 'M', defaultPrice?: number) => ({
  skuBusinessId,
  colorName,
  sizeName,
  defaultPrice,
});
/**
 * All three are 红 and differ only in size; none has a default price, so prices come from the map
 * or the fallback.
 */
const [a, b, c] = [sku('a'), sku('b', '红', 'L'), sku('c', '红', 'S')];

describe('colour rows', () => {
  // 'Red' and 'red ' share the key 'red', and the first row supplies the shown name. The -4 of the
  // blank colour counts as 0, which leaves its badge empty.
  it('join names that differ by case and blanks, with their sizes in display order', () => {
    const skus = [sku('1', 'Red', 'L'), sku('2', ' ', 'M'), sku('3', 'red ', 'S')];
    const groups = groupSkusByColor(skus, { 1: 0.1, 3: 0.2, 2: -4 });
    expect(groups.map(({ skus: rows, ...group }) => [group, rows.map((row) => row.skuBusinessId)])).toEqual([
      [{ colorKey: 'red', colorName: 'Red', totalQty: 0.3, badgeText: '0.3' }, ['3', '1']],
      [{ colorKey: '默认色', colorName: '默认色', totalQty: 0, badgeText: '' }, ['2']],
    ]);
  });

  it.each([
    [1000, false, '999+'],
    [999, false, '999'],
    [1.5, false, '1.5'],
    [0, true, ''],
    [-2, false, ''],
    [-2, true, '-2'],
    [-1000, true, '-999+'],
    [Number.NaN, true, ''],
  ])('the badge of %d (negatives: %s) reads %j', (quantity, allowNegative, text) => {
    expect(formatQtyBadge(quantity, { allowNegative })).toBe(text);
  });

  // Without negatives b stops at 0 instead of -1. The result holds only the SKUs passed in, so z
  // is left out. With no decimals 0.5 + 1 = 1.5 rounds to 2.
  it('step every size', () => {
    expect(bumpColorAllSizes({ a: 2, z: 5 }, [a, b], -1)).toEqual({ a: 1, b: 0 });
    expect(bumpColorAllSizes({ a: 2 }, [a, b], -1, { allowNegative: true })).toEqual({ a: 1, b: -1 });
    expect(bumpColorAllSizes({ a: -1 }, [a], 1, { allowNegative: true })).toEqual({ a: 0 });
    expect(bumpColorAllSizes({ a: 0.5 }, [a], 1, { decimals: 0 })).toEqual({ a: 2 });
  });

  it('fill every size, an unusable value as zero', () => {
    expect(fillColorSizeColumn([a, b], 2.345, { decimals: 2 })).toEqual({ a: 2.35, b: 2.35 });
    expect(fillColorSizeColumn([a], -1)).toEqual({ a: 0 });
    expect(fillColorSizeColumn([a], Number.POSITIVE_INFINITY, { allowNegative: true })).toEqual({ a: 0 });
    expect(fillColorPriceColumn([a], 1.123456789)).toEqual({ a: 1.12345679 });
    expect(fillColorPriceColumn([a], -5)).toEqual({ a: 0 });
  });
});

describe('totals of a matrix', () => {
  // Each line is 0.335, rounded to 0.34, and three make 1.02. Rounding only the sum of 1.005 would
  // give 1.01. The uniform price stays unrounded to cents.
  it('round each SKU to cents before summing', () => {
    const totals = summarizeMatrixTotals([a, b, c], { a: 1, b: 1, c: 1 }, {}, 0.335);
    expect(totals).toEqual({
      totalQty: 3,
      activeSkuCount: 3,
      subtotal: 1.02,
      hasMixedPrices: false,
      uniformPrice: 0.335,
    });
  });

  // 10.000000001 rounds to 10 at eight decimals. In the second case a takes the fallback 3 and d
  // its default 7, hence 10 in total and mixed prices.
  it('take prices equal at eight decimals as one, and the SKU default before the fallback', () => {
    const prices = { a: 10, b: 10.000000001 };
    expect(summarizeMatrixTotals([a, b], { a: 1, b: 1 }, prices)).toMatchObject({ uniformPrice: 10 });
    const mixed = summarizeMatrixTotals([a, sku('d', '红', 'M', 7)], { a: 1, d: 1 }, {}, 3);
    expect(mixed).toMatchObject({ subtotal: 10, hasMixedPrices: true, uniformPrice: undefined });
  });

  it('count negative quantities only when they are allowed', () => {
    const counted = summarizeMatrixTotals([a], { a: -2 }, { a: 5 }, 0, { allowNegative: true });
    expect(counted).toMatchObject({ totalQty: -2, activeSkuCount: 1, subtotal: -10 });
    expect(summarizeMatrixTotals([a], { a: -2 }, { a: 5 })).toEqual({
      totalQty: 0,
      activeSkuCount: 0,
      subtotal: 0,
      hasMixedPrices: false,
      uniformPrice: undefined,
    });
  });
});
