import { describe, expect, it } from 'vitest';
import {
  findSkuBusinessIdByAttributeNames,
  type PricedSearchHit,
  type PurchasePriceRequest,
  resolveSearchProductPurchasePrice,
} from './hit-prices.ts';

const HIT: PricedSearchHit = {
  costPrice: 7,
  supplierId: 'S',
  supplierPrice: 12,
  allSuppliers: [{ id: 'S', name: '甲' }],
  skus: [
    { id: 'red', costPrice: 8, supplierPrice: 11 },
    { id: 'blue', costPrice: null },
  ],
};

describe('the price of a search hit', () => {
  it.each<[string, Omit<PurchasePriceRequest, 'hit'>, number]>([
    ['the cost of the product', {}, 7],
    ['the cost of the SKU', { skuBusinessId: 'red' }, 8],
    ['the last deal, even when it was a gift', { lastDealPrice: 0 }, 0],
    ['what was agreed now', { explicitUnitPrice: 1, lastDealPrice: 2, preferredSupplierId: 'S' }, 1],
    [`the supplier's price for the SKU`, { preferredSupplierId: 'S', skuBusinessId: 'red' }, 11],
    [`the supplier's price for the product`, { preferredSupplierId: 'S', skuBusinessId: 'blue' }, 12],
    ['the cost with another supplier', { preferredSupplierId: 'T', skuBusinessId: 'blue' }, 7],
  ])('is %s', (_, request, expected) => {
    expect(resolveSearchProductPurchasePrice({ hit: HIT, ...request })).toBe(expected);
  });
});

describe('a SKU named by colour and size', () => {
  const skus = [
    { id: '1', colorName: '红', sizeName: 'XL' },
    { id: '2', colorName: '红', sizeName: 'L' },
    { id: '3', colorName: 'a_b', sizeName: 'L' },
  ];
  it.each([
    ['红色', 'L', '2'],
    ['红', undefined, '1'],
    ['a__b', undefined, '3'],
    [undefined, 'L', '2'],
    ['红', 'l', undefined],
    [undefined, ' ', undefined],
  ])('%s / %s is %s', (color, size, expected) => {
    expect(findSkuBusinessIdByAttributeNames(skus, color, size)).toBe(expected);
  });
});
