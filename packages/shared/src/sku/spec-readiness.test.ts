/*
 * Covers the two checks a draft line's spec goes through. The first table tests the projected spec
 * alone, that is, whether mode, SKU state and quantity agree. The readiness table then adds
 * product identity and the optional sales draft, which tighten the rules.
 */
import { describe, expect, it } from 'vitest';
import { createSingleSkuState } from './sku-state.ts';
import { validateProductDraftSpecReadiness, validateProjectedProductDraftSpec } from './spec-readiness.ts';
import { matrixOf } from './testing/matrix.ts';

const single = createSingleSkuState('s1');
const fiveInCells = matrixOf('红', 'M L', { '红 M': 2, '红 L': 3 });
const optional = matrixOf('红', 'M', {}, { policy: 'optional' });
/**
 * The cell belongs to 蓝 while the catalogue lists only 红, so its colour id points nowhere.
 */
const stray = matrixOf('红', 'M', { '蓝 M': 5 });
const negative = matrixOf('红', 'M', { '红 M': { quantity: -2, inventory: -2 } });
/**
 * Differs from the matrix above only in stock: -2 no longer equals the cell's inventory of 1.
 */
const notBookQuantity = matrixOf('红', 'M', { '红 M': { quantity: -2, inventory: 1 } });

describe('the projected spec of a draft line', () => {
  // A multi line must equal the sum of its cells: 2 + 3 passes for 5 and fails for 4. The optional
  // matrix passes in single mode because its cells add up to 0 and so make no claim.
  it.each([
    ['multi', fiveInCells, 5, undefined],
    ['multi', fiveInCells, 4, 'matrix_quantity_mismatch'],
    ['multi', matrixOf('红', 'M', {}), 5, 'matrix_quantity_mismatch'],
    ['multi', single, 5, 'spec_mode_sku_state_mismatch'],
    ['multi', stray, 5, 'matrix_catalog_reference_missing'],
    ['multi', negative, 2, 'invalid_quantity'],
    ['single', single, 5, undefined],
    ['single', single, 1.5, 'invalid_quantity'],
    ['single', optional, 5, undefined],
    ['single', fiveInCells, 5, 'spec_mode_sku_state_mismatch'],
    ['other', single, 5, 'spec_mode_sku_state_mismatch'],
  ])('%#: %s with %j and the quantity %d: %s', (specMode, skuState, quantity, code) => {
    const result = validateProjectedProductDraftSpec({ specMode, skuState, quantity });
    expect(result).toMatchObject(code ? { ok: false, code } : { ok: true });
  });

  it('may carry a negative book quantity, and only that, when allowed', () => {
    // The line quantity of -2 is acceptable for both matrices, so what separates the results is
    // the check on each cell.
    const check = (skuState: typeof negative) =>
      validateProjectedProductDraftSpec({
        specMode: 'multi',
        skuState,
        quantity: -2,
        allowNegativeBookQuantity: true,
      });
    expect(check(negative)).toEqual({ ok: true });
    expect(check(notBookQuantity)).toEqual({ ok: false, code: 'invalid_quantity', detail: '红__M' });
  });

  it('needs a catalogue', () => {
    // Parsing JSON yields an untyped value, which lets a matrix without a catalogue past the
    // compiler.
    const skuState = JSON.parse('{"mode":"matrix","policy":"required","allocations":{}}');
    expect(validateProjectedProductDraftSpec({ specMode: 'multi', skuState, quantity: 0 })).toEqual({
      ok: false,
      code: 'matrix_catalog_reference_missing',
    });
  });
});

describe('readiness', () => {
  const line = { productBusinessId: 'p1', productCode: 'A01', quantity: 5 };
  const salesDraft = { productBusinessId: 'p1', productCode: 'A01' };

  // The optional matrix appears twice: it is accepted for a single line alone but refused once a
  // sales draft is present. In the last row 0 equals 0, so only the empty catalogue stops it.
  it.each([
    [{ specMode: 'multi', skuState: fiveInCells, salesDraft }, undefined],
    [{ specMode: 'multi', skuState: fiveInCells, quantity: 4 }, 'matrix_quantity_mismatch'],
    [
      { specMode: 'single', skuState: single, salesDraft: { ...salesDraft, productCode: 'B' } },
      'draft_cart_mismatch',
    ],
    [{ specMode: 'single', skuState: optional }, undefined],
    [{ specMode: 'single', skuState: optional, salesDraft }, 'spec_mode_sku_state_mismatch'],
    [{ specMode: 'multi', skuState: matrixOf('', ''), quantity: 0 }, 'matrix_required'],
  ])('%#: %j: %s', (input, code) => {
    expect(validateProductDraftSpecReadiness({ ...line, ...input })).toEqual(
      code ? { ok: false, code } : { ok: true },
    );
  });
});
