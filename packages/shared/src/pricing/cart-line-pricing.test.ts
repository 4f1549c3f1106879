/*
 * Checks which price of a cart line or matrix cell counts, how the layers are changed, and what
 * unit price and amount follow. Matrices are built with pricedMatrix from cell names such as '红
 * M', and the results are compared with the priced and UNPRICED values. Much of it guards the
 * difference between a price of zero and no price, and between a layer that is absent and one that
 * is present but undefined.
 */
import { describe, expect, it } from 'vitest';
import { asPiecePrice } from '../units/pack.ts';
import {
  applyCartLinePricingPatch,
  applyCatalogUnitPricesToMatrixAllocations,
  applyEnteredUnitPriceToAllocation,
  type CartLinePricing,
  calculateActiveLineAmountSafe,
  calculateAdjustedUnitPrice,
  deriveLineUnitPrice,
  resolveActiveCartPriceLayer,
  resolveActivePrice,
  resolveCartDisplayUnitPrice,
  resolveLineUnitPrice,
  setCatalogUnitPrice,
  setEnteredUnitPrice,
  setHistoryUnitPrice,
} from './cart-line-pricing.ts';
import { cellOf, pricedMatrix } from './testing/priced-matrix.ts';
import { priced, UNPRICED } from './unit-price.ts';

/**
 * The cast lets plain numbers, NaN included, stand where the type asks for a PiecePrice.
 */
const layers = (prices: { entered?: number; history?: number; catalog?: number }) =>
  prices as CartLinePricing;

describe('price layers', () => {
  // A history price of 0 beats a catalogue price of 25, because order decides and not size. NaN
  // counts as no price, so the next layer takes over.
  it.each([
    [layers({ entered: 12, history: 10, catalog: 8 }), 'entered', 12],
    [layers({ history: 0, catalog: 25 }), 'history', 0],
    [layers({ entered: Number.NaN, catalog: 25 }), 'catalog', 25],
    [{}, null, null],
    [undefined, null, null],
  ])('activates the first layer with a price of %o', (pricing, layer, price) => {
    expect(resolveActiveCartPriceLayer(pricing)).toBe(layer);
    expect(resolveActivePrice(pricing)).toBe(price);
  });

  it('removes a layer by null, sets it by a price that can be stored and ignores any other', () => {
    const entered = layers({ entered: 12 });
    // toStrictEqual would fail on a key left behind with the value undefined, so this proves that
    // null deletes the layer.
    expect(applyCartLinePricingPatch(entered, { entered: null, history: 9 })).toStrictEqual({ history: 9 });
    const ignored = applyCartLinePricingPatch(entered, { history: -1, catalog: 1e11 });
    expect(ignored).toStrictEqual({ entered: 12 });
    // Even a patch that changes nothing returns a copy.
    expect(ignored).not.toBe(entered);
  });

  it('takes a missing price differently for the entered layer and the others', () => {
    const all = layers({ entered: 12, history: 10, catalog: 8 });
    // An undefined entered price is a field missing from the patch, while the history setter
    // treats undefined like null and removes the layer.
    expect(setEnteredUnitPrice(all, undefined)).toEqual(all);
    expect(setHistoryUnitPrice(all, undefined)).toStrictEqual({ entered: 12, catalog: 8 });
    // NaN is no price that can be stored, so the very same object comes back.
    expect(setCatalogUnitPrice(all, Number.NaN)).toBe(all);

    const cell = cellOf(pricedMatrix({ '红 M': { entered: 5 } }), '红 M');
    // toBe asks for the same cell, not an equal one: an undefined price makes no copy.
    expect(applyEnteredUnitPriceToAllocation(cell, undefined)).toBe(cell);
    expect(applyEnteredUnitPriceToAllocation(cell, null)).not.toHaveProperty('entered');
    expect(applyEnteredUnitPriceToAllocation(cell, 0).entered).toBe(0);
  });

  it('takes the catalogue price of the SKU, else of the product, else none', () => {
    // The catalogue prices of 3 are stale on purpose: each has to be replaced or removed, never
    // kept.
    const skuState = pricedMatrix({ '红 M': { entered: 7 }, '红 L': { catalog: 3 }, '蓝 M': { catalog: 3 } });
    // SKU B has a retail price but no cost price, and 蓝 M has no SKU at all. As the kind is cost,
    // the retail prices of 9 must not show up.
    const params = {
      skuState,
      kind: 'cost',
      skuBusinessIdByAllocationKey: new Map([
        ['红__M', 'A'],
        ['红__L', 'B'],
      ]),
      skuPricesByBusinessId: new Map([
        ['A', { skuBusinessId: 'A', costPrice: 4, retailPrice: 9 }],
        ['B', { skuBusinessId: 'B', retailPrice: 9 }],
      ]),
    } as const;
    const catalogPrices = (state: typeof skuState) =>
      Object.values(state.allocations).map((cell) => cell.catalog);

    const priced = applyCatalogUnitPricesToMatrixAllocations({ ...params, productCostPrice: 5 });
    // A gives its own 4; B and the cell without a SKU both fall back to the product's 5.
    expect(catalogPrices(priced)).toEqual([4, 5, 5]);
    expect(cellOf(priced, '红 M').entered).toBe(7);
    const withoutProductPrice = applyCatalogUnitPricesToMatrixAllocations(params);
    // Without a product price nothing is left for the last two cells, and their old 3 has to go.
    expect(catalogPrices(withoutProductPrice)).toEqual([4, undefined, undefined]);
    expect(cellOf(withoutProductPrice, '蓝 M')).not.toHaveProperty('catalog');
  });
});

describe('line unit price', () => {
  const unitPrice = (cells: Parameters<typeof pricedMatrix>[0]) =>
    resolveLineUnitPrice({ skuState: pricedMatrix(cells), specMode: 'multi' });

  it('averages a matrix by amounts', () => {
    // Here 3 × 10 + 1 × 12.5 = 42.5 over 4 pieces makes 10.625. The empty 蓝 M has no price either,
    // but does no harm because it has no quantity.
    const cells = {
      '红 M': { quantity: 3, entered: 10 },
      '红 L': { quantity: 1, history: 12.5 },
      '蓝 M': {},
    };
    expect(unitPrice(cells)).toEqual(priced(10.625));
    // One cell with a quantity and no price leaves the whole line unpriced; an average over the
    // rest would be misleading.
    expect(unitPrice({ ...cells, '红 L': { quantity: 1 } })).toBe(UNPRICED);
    // The amount is rounded to cents before it is divided.
    expect(unitPrice({ '红 M': { quantity: 3, entered: 0.333333333 } })).toEqual(priced(0.33333333));
  });

  it('takes the common price of cells without quantities', () => {
    // The two prices of 15 come from different layers; only the active price of each cell is
    // compared, and a cell without one is passed over.
    expect(unitPrice({ '红 M': { entered: 15 }, '红 L': { catalog: 15 }, '蓝 M': {} })).toEqual(priced(15));
    expect(unitPrice({ '红 M': { entered: 15 }, '红 L': { entered: 15.5 } })).toBe(UNPRICED);
    expect(unitPrice({ '红 M': {} })).toBe(UNPRICED);
  });

  it("takes the line's own price for an empty optional matrix of an undivided product", () => {
    const params = {
      skuState: pricedMatrix({ '红 M': { entered: 15 } }),
      linePricing: { entered: asPiecePrice(9) },
    };
    // The same empty matrix gives the line's 9 for specMode 'single' and the cells' common 15 for
    // 'multi'.
    expect(resolveLineUnitPrice({ ...params, specMode: 'single' })).toEqual(priced(9));
    expect(resolveLineUnitPrice({ ...params, specMode: 'multi' })).toEqual(priced(15));
    // This form returns a bare number, in which an unpriced line can't be told from a free one.
    expect(deriveLineUnitPrice({ specMode: 'single' })).toBe(0);
  });
});

// A price of 0 gives the amount 0 with noPrice false; an empty pricing gives null, so the two
// can't be confused.
it('tells an unpriced line from one that costs nothing', () => {
  expect(calculateActiveLineAmountSafe({ linePricing: layers({ entered: 0 }), quantity: 3 })).toEqual({
    amount: 0,
    noPrice: false,
  });
  expect(calculateActiveLineAmountSafe({ linePricing: {}, quantity: 3 })).toEqual({
    amount: null,
    noPrice: true,
  });
});

// The price is stored per piece and multiplied for display: 2.5 × 12 = 30. Without a ratio it
// stays per piece and is shown with two decimals.
it.each([
  [2.5, 12, 30],
  [2.5, 1, 2.5],
  [1.2345, undefined, 1.23],
])('shows %s per pack of %s as %s', (entered, displayRatio, shown) => {
  expect(resolveCartDisplayUnitPrice({ linePricing: layers({ entered }), displayRatio })).toBe(shown);
});

// In binary 0.1 + 0.2 is slightly more than 0.3, so these rows depend on the final rounding. The
// result may be negative, and a missing price can be set but not shifted.
it.each([
  [10, 'percent', -15, 8.5],
  [0.1, 'delta', 0.2, 0.3],
  [0.1, 'delta', -0.3, -0.2],
  [undefined, 'delta', 1, undefined],
  [undefined, 'set', 7, 7],
  [1, 'delta', -1, 0],
] as const)('adjusts %s by %s %s to %s', (current, operation, value, adjusted) => {
  expect(calculateAdjustedUnitPrice(current, operation, value)).toBe(adjusted);
});
