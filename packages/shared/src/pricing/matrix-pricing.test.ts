import { describe, expect, it } from 'vitest';
import { matrixOf, quantitiesOf } from '../sku/testing/matrix.ts';
import { asPiecePrice } from '../units/pack.ts';
import {
  applyCellPrice,
  applySuggestedRetailAfterCost,
  applyUniformDefaults,
  broadcastMatrixFieldToColorCells,
  createMatrixPricingState,
  type MatrixPricingState,
  overwriteUniformField,
  patchAllocationPricesWithoutOverride,
  reconcileMatrixPricingCatalog,
  resolveCellCost,
  resolveMatrixPricingRetailPriceShape,
  setMatrixQuantityForColor,
} from './matrix-pricing.ts';
import { matrixPricingToSkuRows, skuRowsToMatrixPricing } from './matrix-pricing-rows.ts';

const draft = (uniform = { cost: 10, archiveRetail: 30 }) =>
  createMatrixPricingState(matrixOf('红 蓝', 'S M'), uniform);

/** Effective "cost/retail" of every cell, in order. */
const prices = (state: MatrixPricingState) =>
  matrixPricingToSkuRows(state, 'A01').map((row) => `${row.costPrice ?? '-'}/${row.retailPrice ?? '-'}`);

describe('uniform prices', () => {
  const pinned = applyCellPrice(
    applyCellPrice(draft(), '红', 'S', 'cost', 5),
    '蓝',
    'M',
    'archiveRetail',
    40,
  );

  it('reach every cell without a price of its own', () => {
    expect(prices(pinned)).toEqual(['5/30', '10/30', '10/30', '10/40']);
    expect(prices(applyUniformDefaults(pinned, { cost: 20 }))).toEqual(['5/30', '20/30', '20/30', '20/40']);
  });

  it('may be set for one colour alone, which leaves the product as it was', () => {
    const next = applyUniformDefaults(pinned, { cost: 20, colorId: '红' });
    expect(prices(next)).toEqual(['5/30', '20/30', '10/30', '10/40']);
    expect(next.uniform).toBe(pinned.uniform);
    const followsProductAgain = applyUniformDefaults(next, { applyCost: true });
    expect(prices(followsProductAgain)).toEqual(['5/30', '10/30', '10/30', '10/40']);
  });

  it('set without touching cells, or refused as a whole', () => {
    const red = applyUniformDefaults(pinned, { cost: 7, colorId: '红' });
    const next = applyUniformDefaults(red, { cost: 20, applyCost: false });
    expect(prices(next)).toEqual(['5/30', '7/30', '20/30', '20/40']);
    expect(applyUniformDefaults(pinned, { cost: -1, archiveRetail: 50 })).toBe(pinned);
    expect(applyUniformDefaults(pinned, { cost: 1e11 })).toBe(pinned);
  });

  it('overwrite pinned cells when told to', () => {
    const next = overwriteUniformField(pinned, 'archiveRetail', 99);
    expect(prices(next)).toEqual(['5/99', '10/99', '10/99', '10/99']);
    expect(next.overrides).toEqual({ 红__S: { cost: true } });
    expect(overwriteUniformField(pinned, 'cost', null)).toBe(pinned);
  });
});

describe('cell prices', () => {
  it('of a colour are pinned', () => {
    const next = broadcastMatrixFieldToColorCells(draft(), '红', 'cost', 8);
    expect(prices(applyUniformDefaults(next, { cost: 20 }))).toEqual(['8/30', '8/30', '20/30', '20/30']);
  });

  it('keep the other flag of the cell', () => {
    const once = applyCellPrice(draft(), '红', 'S', 'cost', 8);
    expect(applyCellPrice(once, '红', 'S', 'archiveRetail', 9).overrides).toEqual({
      红__S: { cost: true, archiveRetail: true },
    });
  });

  it('fall back to no cost, not to the uniform one, when the flag has no price', () => {
    const matrix = matrixOf('红', 'S M', { '红 M': { catalog: asPiecePrice(6) } });
    const state = createMatrixPricingState(
      matrix,
      { cost: 10, archiveRetail: null },
      { 红__S: { cost: true } },
    );
    expect(['S', 'M', 'XL'].map((size) => resolveCellCost(state, '红', size))).toEqual([undefined, 6, 10]);
  });

  it('take a suggested retail price unless pinned', () => {
    const pinned = applyCellPrice(draft(), '红', 'S', 'archiveRetail', 40);
    const keys = ['红__S', '红__M', '蓝__S'];
    const suggested = applySuggestedRetailAfterCost(pinned, keys, 59);
    expect(prices(suggested)).toEqual(['10/40', '10/59', '10/59', '10/30']);
    expect(suggested.overrides).toBe(pinned.overrides);
    expect(applySuggestedRetailAfterCost(suggested, keys, 59)).toBe(suggested);
    expect(prices(applySuggestedRetailAfterCost(suggested, keys, null))).toEqual([
      '10/40',
      '10/-',
      '10/-',
      '10/30',
    ]);
  });

  it('give the same state back when an edit has nothing to change', () => {
    const state = draft();
    expect(
      [
        broadcastMatrixFieldToColorCells(state, '', 'cost', 8),
        broadcastMatrixFieldToColorCells(state, '绿', 'cost', 8),
        applyCellPrice(state, '红', 'XL', 'cost', 8),
        applyCellPrice(state, '红', 'S', 'cost', Number.NaN),
        patchAllocationPricesWithoutOverride(state, ['红__XL'], 'cost', 8),
        patchAllocationPricesWithoutOverride(state, ['红__S'], 'cost', -8),
        setMatrixQuantityForColor(state, '', 3),
      ].every((next) => next === state),
    ).toBe(true);
  });
});

it.each([
  [3.7, 3],
  [-2, 0],
])('an opening stock of %d for one colour counts %d in each of its cells', (quantity, expected) => {
  const stocked = setMatrixQuantityForColor(setMatrixQuantityForColor(draft(), '红', 9), '红', quantity);
  expect(quantitiesOf(stocked.matrix)).toEqual([
    ['红 S', expected],
    ['红 M', expected],
    ['蓝 S', 0],
    ['蓝 M', 0],
  ]);
});

describe('a changed catalogue', () => {
  const withSizes = (state: MatrixPricingState, sizes: string) =>
    reconcileMatrixPricingCatalog({
      ...state,
      matrix: { ...state.matrix, catalog: matrixOf('红 蓝', sizes).catalog },
    });

  it("moves a vanished cell's flags to the cell that is left, if that has such a price", () => {
    const suggested = applySuggestedRetailAfterCost(draft(), ['红__S'], 50);
    const pinned = ['红', '蓝'].reduce(
      (state, color) => applyCellPrice(state, color, 'M', 'archiveRetail', 60),
      suggested,
    );
    expect(withSizes(pinned, 'S').overrides).toEqual({ 红__S: { archiveRetail: true } });
  });

  it('starts new cells without prices and flags', () => {
    const pinned = broadcastMatrixFieldToColorCells(draft(), '红', 'cost', 8);
    const next = withSizes({ ...pinned, overrides: { ...pinned.overrides, 蓝__L: { cost: true } } }, 'M L');
    expect(prices(next)).toEqual(['8/30', '10/30', '10/30', '10/30']);
    expect(next.overrides).toEqual({ 红__M: { cost: true } });
  });
});

it.each([
  [59, 59.000000001, 'uniform'],
  [59, 60, 'mixed'],
  [59, null, 'mixed'],
])('retail prices of %d and %s are %s', (first, second, shape) => {
  const state = createMatrixPricingState(matrixOf('红', 'S M'), { cost: null, archiveRetail: first });
  const next = patchAllocationPricesWithoutOverride(state, ['红__M'], 'archiveRetail', second);
  expect(resolveMatrixPricingRetailPriceShape(next)).toBe(shape);
});

it('SKU rows read back with the same prices and stock', () => {
  const { catalog } = matrixOf('均色 红', '均码');
  const row = { sizeId: '均码', sizeName: '均码' };
  const rows = [
    {
      ...row,
      sku: 'A01__均色__均码',
      colorId: '均色',
      colorName: '均色',
      costPrice: 10,
      retailPrice: null,
      inventory: 4,
    },
    {
      ...row,
      sku: 'A01__红__均码',
      colorId: '红',
      colorName: '红',
      costPrice: null,
      retailPrice: 30,
      inventory: 0,
    },
  ];
  const state = skuRowsToMatrixPricing(rows, catalog, { cost: 10, archiveRetail: 30 });
  expect(matrixPricingToSkuRows(state, 'A01')).toEqual(rows);
  expect(state.overrides).toEqual({ 均色__均码: { archiveRetail: true }, 红__均码: { cost: true } });
});
