/*
 * Checks quantity sums, colour-wide deltas and catalogue reconciliation on small matrices that
 * matrixOf builds from space-separated names and cells labelled like '红 M'. quantitiesOf turns a
 * state back into ordered pairs, so the expectations fix the order of the cells as well as their
 * amounts. Where a state is compared with toBe, the very same object must come back, not an equal
 * copy.
 */
import { describe, expect, it } from 'vitest';
import { asPiecePrice } from '../units/pack.ts';
import {
  applyColorTotalDelta,
  calculateSkuStateQuantity,
  createSingleSkuState,
  finalizeMatrixSkuState,
  getPendingSkuCatalogEntries,
  reconcileMatrixSkuCatalog,
  resolveCartItemQuantity,
} from './sku-state.ts';
import { matrixOf, quantitiesOf } from './testing/matrix.ts';

describe('quantities', () => {
  // toBe is exact, so a plain floating-point sum of 0.1 and 0.2 would fail. The other rows show
  // rounding to four decimals and NaN counting as nothing.
  it.each([
    [{ '红 M': 0.1, '红 L': 0.2 }, 0.3],
    [{ '红 M': 1.5, '红 L': 2.25 }, 3.75],
    [{ '红 M': 0.00005 }, 0.0001],
    [{ '红 M': Number.NaN, '红 L': 2 }, 2],
  ])('sums the cells %j to %d', (cells, total) => {
    expect(calculateSkuStateQuantity(matrixOf('红', 'M L', cells))).toBe(total);
  });

  // The rows follow the order of the checks: a positive sum of cells wins, then 'multi' gives 0
  // even with an explicit 5, then a positive explicit quantity counts. Only after those does the
  // flag choose between 1 and the explicit value.
  it.each([
    ['the allocated cells first', { '红 M': 3 }, 'multi', 9, false, 3],
    ['nothing for a multi-spec product without cells', {}, 'multi', 5, true, 0],
    ['the explicit quantity for a single-spec product', {}, 'single', 5, true, 5],
    ['one when asked to', {}, 'single', 0, true, 1],
    ['an explicit return as it is', {}, 'single', -2, false, -2],
  ] as const)(
    'a cart item counts %s',
    (_, cells, specMode, explicitQuantity, defaultSingleWhenEmpty, expected) => {
      const skuState = matrixOf('红', 'M', cells);
      expect(resolveCartItemQuantity({ skuState, specMode, explicitQuantity, defaultSingleWhenEmpty })).toBe(
        expected,
      );
    },
  );
});

describe('a delta on a colour row', () => {
  // 红 L has a cell that holds 0, while 红 M has no cell at all; a delta treats the two differently.
  const state = matrixOf('红 蓝', 'S M L', {
    '红 S': { quantity: 2, entered: asPiecePrice(9) },
    '红 L': 0,
    '蓝 S': 1,
  });

  it('reaches every size and adds missing cells after the others', () => {
    const next = applyColorTotalDelta(state, '红', 1);
    expect(quantitiesOf(next)).toEqual([
      ['红 S', 3],
      ['红 L', 1],
      ['蓝 S', 1],
      ['红 M', 1],
    ]);
    expect(next.allocations.红__S?.entered).toBe(9);
  });

  // 2 - 3 is held at 0, and 红 M stays absent because only a positive delta creates cells.
  it('stops at zero and adds no cells when it takes away', () => {
    expect(quantitiesOf(applyColorTotalDelta(state, '红', -3))).toEqual([
      ['红 S', 0],
      ['红 L', 0],
      ['蓝 S', 1],
    ]);
  });

  it('gives the same state back when nothing changes', () => {
    expect(applyColorTotalDelta(state, '红', 0)).toBe(state);
    expect(applyColorTotalDelta(state, '绿', 1)).toBe(state);
    // 2.00001 counts as equal to 2, so no cell is recorded as changed.
    const full = matrixOf('红', 'S', { '红 S': 2 });
    expect(applyColorTotalDelta(full, '红', 0.00001)).toBe(full);
  });
});

describe('the catalogue of a matrix', () => {
  it('gives each colour and size its cell, in catalogue order', () => {
    // XL is not among the sizes, so its 5 is dropped rather than moved to another cell.
    const state = matrixOf('红 蓝', 'S M', {
      '蓝 M': { quantity: 4, inventory: 7, archiveRetailPrice: null },
      '红 XL': 5,
      '红 S': 1,
    });
    const next = reconcileMatrixSkuCatalog(state);
    expect(quantitiesOf(next)).toEqual([
      ['红 S', 1],
      ['红 M', 0],
      ['蓝 S', 0],
      ['蓝 M', 4],
    ]);
    expect(next.allocations.蓝__M).toMatchObject({ inventory: 7, archiveRetailPrice: null });
  });

  // Cells are found by id, so the quantity survives while the name is taken from the catalogue.
  it('carries a new name over to the cells', () => {
    const renamed = matrixOf('c1', 'M', { 'c1 M': 2 }, { catalog: { colors: [{ id: 'c1', name: '大红' }] } });
    expect(quantitiesOf(reconcileMatrixSkuCatalog(renamed))).toEqual([['大红 M', 2]]);
  });

  it('leaves a half-built matrix and a single SKU alone', () => {
    // Without sizes there are no pairs to build, so reconciling here would lose the 2.
    const halfBuilt = matrixOf('红', '', { '红 M': 2 });
    const single = createSingleSkuState('s1');
    expect(finalizeMatrixSkuState(halfBuilt)).toBe(halfBuilt);
    expect(finalizeMatrixSkuState(single)).toBe(single);
  });

  it('lists the entries of a required matrix that wait for a quantity', () => {
    // 蓝 and L have a cell, but its quantity is 0, so both still wait. 不分色 is a skip name and is
    // never asked for.
    const cells = { '红 M': 2, '蓝 L': 0 };
    const catalog = { lockedColorIds: ['红'] };
    expect(getPendingSkuCatalogEntries(matrixOf('红 蓝 不分色', 'M L', cells, { catalog }))).toEqual([
      { kind: 'color', id: '蓝', name: '蓝' },
      { kind: 'size', id: 'L', name: 'L' },
    ]);
    const optional = matrixOf('红 蓝 不分色', 'M L', cells, { catalog, policy: 'optional' });
    expect(getPendingSkuCatalogEntries(optional)).toEqual([]);
  });
});
