import { describe, expect, it } from 'vitest';
import {
  areCatalogPricesEqual,
  buildPriceSummary,
  buildSkuPriceSummary,
  firstPriced,
  formatSkuPriceRangeLabel,
  isWritableUnitPrice,
  priced,
  resolveCatalogCostUnitPrice,
  resolvePriceKindForCartScene,
  resolveRetailUnitPrice,
  resolveSupplierHistoryUnitPrice,
  type SkuPriceInput,
  UNPRICED,
  unitPriceFrom,
} from './unit-price.ts';

const sku = (skuBusinessId: string, prices: Omit<SkuPriceInput, 'skuBusinessId'>): SkuPriceInput => ({
  skuBusinessId,
  ...prices,
});

describe('unit prices', () => {
  it('takes any finite number for a price and nothing else', () => {
    expect([0, -5].map(unitPriceFrom)).toEqual([priced(0), priced(-5)]);
    for (const value of [Number.NaN, Number.POSITIVE_INFINITY, null, undefined, '12']) {
      expect(unitPriceFrom(value)).toBe(UNPRICED);
    }
    expect(() => priced(Number.NaN)).toThrow('priced() requires a finite number, got NaN');
    expect(firstPriced(UNPRICED, priced(0), priced(3))).toEqual(priced(0));
    expect(firstPriced()).toBe(UNPRICED);
  });

  it.each([
    [0, true],
    [99_999_999_999.99, true],
    [1.123456789, true],
    [-0.01, false],
    [1e11, false],
    [Number.NaN, false],
    [undefined, false],
    ['1', false],
  ])('may store %s: %s', (price, writable) => {
    expect(isWritableUnitPrice(price)).toBe(writable);
  });

  it.each([
    [null, undefined, true],
    [Number.NaN, null, true],
    [1.000000004, 1, true],
    [1.000000005, 1, false],
    [0, null, false],
  ])('compares catalogue prices %s and %s', (left, right, equal) => {
    expect(areCatalogPricesEqual(left, right)).toBe(equal);
    expect(areCatalogPricesEqual(right, left)).toBe(equal);
  });
});

describe('price chains', () => {
  it('lets an explicit price win, then the SKU, then the product, never the other kind of price', () => {
    expect(resolveRetailUnitPrice({ explicitUnitPrice: 0, sku: { retailPrice: 25 } })).toEqual(priced(0));
    expect(resolveRetailUnitPrice({ sku: { retailPrice: Number.NaN }, productRetailPrice: 20 })).toEqual(
      priced(20),
    );
    expect(resolveRetailUnitPrice({ sku: { costPrice: 8 } })).toBe(UNPRICED);
    expect(resolveCatalogCostUnitPrice({ sku: { retailPrice: 25 }, productCostPrice: 8 })).toEqual(priced(8));
    expect(resolveSupplierHistoryUnitPrice({ lastDeal: null, skuRegistered: 6, spuRegistered: 5 })).toEqual(
      priced(6),
    );
  });

  it('prices purchases and inventory checks at cost', () => {
    const scenes = ['purchase', 'purchaseReturn', 'inventoryCheck', 'sales', 'anything'];
    expect(scenes.map(resolvePriceKindForCartScene)).toEqual(['cost', 'cost', 'cost', 'retail', 'retail']);
  });
});

describe('price summaries', () => {
  it('names the first SKU without a price', () => {
    const skus = [sku('A', { retailPrice: 10, costPrice: 5 }), sku('B', { costPrice: 5 })];
    expect(buildSkuPriceSummary(skus, 'retail')).toEqual({
      shape: 'none',
      defaultSkuBusinessId: 'B',
      missingSkuBusinessId: 'B',
    });
    expect(buildSkuPriceSummary(skus, 'cost').shape).toBe('uniform');
    expect(buildSkuPriceSummary([], 'cost')).toEqual({ shape: 'none' });
  });

  it('tells prices apart at eight decimals', () => {
    const summary = (...prices: number[]) =>
      buildSkuPriceSummary(
        prices.map((retailPrice, index) => sku(`S${index}`, { retailPrice })),
        'retail',
      );
    expect(summary(12, 10)).toEqual({
      shape: 'mixed',
      minPrice: 10,
      maxPrice: 12,
      defaultSkuBusinessId: 'S0',
    });
    expect(summary(10, 10.000000001)).toEqual({
      shape: 'uniform',
      uniformPrice: 10,
      minPrice: 10,
      maxPrice: 10.000000001,
      defaultSkuBusinessId: 'S0',
    });
  });

  it('reads supplier prices only for costs and only when asked', () => {
    const skus = [sku('A', { supplierPrice: 4, costPrice: 5, retailPrice: 9 }), sku('B', { costPrice: 5 })];
    expect(buildPriceSummary(skus, 'cost', { includeSupplier: true })).toMatchObject({
      minPrice: 4,
      maxPrice: 5,
    });
    expect(buildPriceSummary(skus, 'cost').uniformPrice).toBe(5);
    expect(buildPriceSummary(skus.slice(0, 1), 'retail', { includeSupplier: true }).uniformPrice).toBe(9);
  });

  it('writes one price or a range', () => {
    const mixed = { shape: 'mixed', minPrice: 9.9, maxPrice: 19.9 } as const;
    expect(formatSkuPriceRangeLabel({ shape: 'uniform', uniformPrice: 12.5 })).toBe('¥12.5');
    expect(formatSkuPriceRangeLabel(mixed)).toBe('¥9.9-19.9');
    expect(formatSkuPriceRangeLabel(mixed, 'retail', (price) => price.toFixed(3))).toBe('¥9.900-19.900');
    expect(formatSkuPriceRangeLabel({ shape: 'uniform' })).toBeNull();
    expect(formatSkuPriceRangeLabel({ shape: 'none' })).toBeNull();
  });
});
