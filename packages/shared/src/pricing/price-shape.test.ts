import { describe, expect, it } from 'vitest';
import {
  deriveProductPriceShape,
  type EffectivePriceShapeRequest,
  resolveArchivePriceLabelForScene,
  resolveEffectiveSkuPriceShape,
  resolveEffectiveSkuPriceShapeBundle,
  resolveSkuPriceShapeModeFromLines,
  shouldStickyOcrPurchaseMixedPrice,
} from './price-shape.ts';
import { pricedMatrix } from './testing/priced-matrix.ts';

const costs = (...prices: (number | undefined)[]) =>
  prices.map((costPrice, index) => ({ skuBusinessId: `S${index}`, costPrice }));

it.each([
  [[10, 10.000000001], undefined, 'uniform'],
  [[10, 10.00000001], undefined, 'mixed'],
  [[undefined, undefined], undefined, 'none'],
  [[undefined, 10], 5, 'mixed'],
  [[undefined], 5, 'uniform'],
  [[], 5, 'none'],
])('finds lines priced %o with fallback %s %s', (prices, fallbackUnitPrice, shape) => {
  const lines = prices.map((unitPrice) => ({ unitPrice }));
  expect(resolveSkuPriceShapeModeFromLines(lines, { fallbackUnitPrice })).toBe(shape);
});

describe('product shape', () => {
  it.each([
    [costs(), undefined, 'none'],
    [costs(undefined), undefined, 'uniform'],
    [costs(undefined, undefined), undefined, 'uniform'],
    [costs(10, undefined), undefined, 'mixed'],
    [costs(10, undefined), 10, 'uniform'],
    [costs(10, 12), undefined, 'mixed'],
  ])('of SKUs %o with default cost %s is %s', (skus, defaultCostPrice, shape) => {
    expect(deriveProductPriceShape({ skus, defaultCostPrice }).shape).toBe(shape);
  });

  it('names SKUs without an id by their place', () => {
    const { costSummary } = deriveProductPriceShape({ skus: [{ costPrice: 1 }, { skuBusinessId: '' }] });
    expect(costSummary.missingSkuBusinessId).toBe('product-shape-sku-1');
  });
});

describe('effective shape', () => {
  const line = (request: Partial<EffectivePriceShapeRequest>) => ({ specMode: 'multi', ...request }) as const;
  const priced = (first: number, second: number | undefined, quantity = 1) =>
    pricedMatrix({ '红 M': { quantity: 1, entered: first }, '红 L': { quantity, entered: second } });
  const uniformCatalog = costs(10, 10);

  it('of an undivided product is none', () => {
    expect(resolveEffectiveSkuPriceShapeBundle({ specMode: 'single', catalogSkus: costs(1, 2) })).toEqual({
      shape: 'none',
      costSummary: { shape: 'none' },
      retailSummary: { shape: 'none' },
    });
  });

  it('compares cells without quantity only for a new product', () => {
    const skuState = pricedMatrix({ '红 M': { entered: 10 }, '红 L': { entered: 12 } });
    expect(resolveEffectiveSkuPriceShape(line({ skuState, isNewProductDraft: true }))).toBe('mixed');
    expect(resolveEffectiveSkuPriceShapeBundle(line({ skuState, catalogSkus: costs(10) }))).toEqual({
      shape: 'uniform',
      costSummary: { shape: 'uniform' },
      retailSummary: { shape: 'uniform' },
    });
  });

  it.each([
    ['differ', priced(10, 12), { shape: 'mixed', costSummary: { minPrice: 10, maxPrice: 12 } }],
    ['differ without quantity', priced(10, 12, 0), { shape: 'uniform', costSummary: { uniformPrice: 10 } }],
    ['are partly priced', priced(10, undefined), { shape: 'mixed' }],
  ])('of a uniform catalogue follows cells that %s', (_, skuState, bundle) => {
    expect(
      resolveEffectiveSkuPriceShapeBundle(line({ skuState, catalogSkus: uniformCatalog })),
    ).toMatchObject(bundle);
  });

  it('is mixed when the catalogue is, or when forced', () => {
    expect(resolveEffectiveSkuPriceShape(line({ skuState: priced(10, 10), catalogSkus: costs(1, 2) }))).toBe(
      'mixed',
    );
    const forced = line({ catalogSkus: uniformCatalog, forceSessionMixed: true });
    expect(resolveEffectiveSkuPriceShapeBundle(forced)).toMatchObject({
      shape: 'mixed',
      costSummary: { uniformPrice: 10 },
    });
  });
});

it('keeps differing recognised prices only against a uniform catalogue', () => {
  const line = {
    specMode: 'multi',
    catalogSkus: costs(10, 10),
    ocrLines: [{ unitPrice: 10 }, { unitPrice: 12 }],
  } as const;
  expect(shouldStickyOcrPurchaseMixedPrice(line)).toBe(true);
  expect(shouldStickyOcrPurchaseMixedPrice({ ...line, ocrLines: [{}, {}], ocrUnitPrice: 10 })).toBe(false);
  expect(shouldStickyOcrPurchaseMixedPrice({ ...line, catalogSkus: costs(10) })).toBe(false);
  expect(shouldStickyOcrPurchaseMixedPrice({ ...line, catalogSkus: costs(10, 11) })).toBe(false);
});

it("labels the catalogue's prices of the scene's kind, per pack when asked", () => {
  const summaries = {
    costSummary: { shape: 'uniform', uniformPrice: 2.5 },
    retailSummary: { shape: 'mixed', minPrice: 4, maxPrice: 5 },
  } as const;
  const label = (scene: string, displayRatio?: number) =>
    resolveArchivePriceLabelForScene({ scene, displayRatio, ...summaries });
  expect([label('inventoryCheck'), label('inventoryCheck', 12), label('sales')]).toEqual([
    '¥2.5',
    '¥30',
    '¥4-5',
  ]);
});
