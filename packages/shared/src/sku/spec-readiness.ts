/*
 * Checks whether a draft line's mode, SKU state and quantity fit together, and whether its product
 * can be created. The projected check runs from cheap to detailed: line quantity, mode, catalogue,
 * each cell, then the total. The readiness check starts with it and adds rules about the sales
 * draft and empty axes. Both return the first failure found as a code, with the cell's key as
 * detail when one cell is to blame.
 */
import { quantitiesEqual } from '../money/quantity.ts';
import { isValidProductQuantity } from '../units/measure-goods.ts';
import { calculateSkuStateQuantity, isMatrixSkuState, isSingleSkuState, type SkuState } from './sku-state.ts';
import type { ProductDraftQuantityUnit } from './spec-editor.ts';

export interface ProjectedProductDraftSpec {
  /**
   * Any string may arrive here; a value other than single or multi fails in fitsSpecMode.
   */
  readonly specMode: string;
  readonly skuState: SkuState;
  readonly quantity: number;
  readonly quantityUnit?: ProductDraftQuantityUnit;
  /** An inventory check may carry a negative book quantity into the line. */
  readonly allowNegativeBookQuantity?: boolean;
}

export interface ProductDraftIdentity {
  readonly productBusinessId: string;
  readonly productCode: string;
}

export type ProductDraftSpecFailureCode =
  | 'invalid_quantity'
  | 'spec_mode_sku_state_mismatch'
  | 'matrix_catalog_reference_missing'
  | 'matrix_quantity_mismatch'
  | 'draft_cart_mismatch'
  | 'matrix_required';

export type ProductDraftSpecValidation =
  | { readonly ok: true }
  | { readonly ok: false; readonly code: ProductDraftSpecFailureCode; readonly detail?: string };

const READY: ProductDraftSpecValidation = { ok: true };

const refuse = (code: ProductDraftSpecFailureCode, detail?: string): ProductDraftSpecValidation => ({
  ok: false,
  code,
  ...(detail !== undefined && { detail }),
});

function fitsSpecMode(specMode: string, skuState: SkuState): boolean {
  if (specMode === 'multi') return isMatrixSkuState(skuState);
  // A matrix may stand behind a single line only if its policy is optional, meaning that cells
  // need not be filled in.
  return specMode === 'single' && (isSingleSkuState(skuState) || skuState.policy === 'optional');
}

export function validateProjectedProductDraftSpec(
  input: ProjectedProductDraftSpec,
): ProductDraftSpecValidation {
  const { specMode, skuState, quantity, quantityUnit } = input;
  // Permission alone is not enough: a single line, or one without a matrix, still has to pass the
  // unsigned check.
  const signed =
    input.allowNegativeBookQuantity === true && specMode === 'multi' && isMatrixSkuState(skuState);
  if (!isValidProductQuantity(quantity, quantityUnit, { signed })) return refuse('invalid_quantity');
  if (!fitsSpecMode(specMode, skuState)) return refuse('spec_mode_sku_state_mismatch');
  if (!isMatrixSkuState(skuState)) return READY;

  const { catalog, allocations, policy } = skuState;
  // The type promises a catalogue, but parsed data may lack one, and the lookups below would then
  // throw.
  if (!Array.isArray(catalog?.colors) || !Array.isArray(catalog.sizes)) {
    return refuse('matrix_catalog_reference_missing');
  }
  const colorIds = new Set(catalog.colors.map((color) => color.id));
  const sizeIds = new Set(catalog.sizes.map((size) => size.id));
  for (const [key, cell] of Object.entries(allocations)) {
    // A cell may be negative only while it repeats its own stock. With an inventory of -2 the
    // quantity -2 passes; with an inventory of 1 it is refused.
    const isBookQuantity = signed && quantitiesEqual(cell.quantity, cell.inventory);
    if (!isValidProductQuantity(cell.quantity, undefined, { signed: isBookQuantity })) {
      return refuse('invalid_quantity', key);
    }
    if (!colorIds.has(cell.colorId) || !sizeIds.has(cell.sizeId)) {
      return refuse('matrix_catalog_reference_missing', key);
    }
  }

  const allocated = calculateSkuStateQuantity(skuState);
  // An optional matrix whose cells total 0 says nothing about the quantity, so a line of 5 passes.
  // Once its cells hold 3, the same line is a mismatch.
  const mustMatch = policy === 'required' || signed || allocated > 0;
  return mustMatch && !quantitiesEqual(allocated, quantity) ? refuse('matrix_quantity_mismatch') : READY;
}

/** Whether a draft line's product can be created. */
export function validateProductDraftSpecReadiness(
  input: ProjectedProductDraftSpec & ProductDraftIdentity & { readonly salesDraft?: ProductDraftIdentity },
): ProductDraftSpecValidation {
  const projected = validateProjectedProductDraftSpec(input);
  // Must come first, because the code below reads both catalogue lists without checking that they
  // exist.
  if (!projected.ok) return projected;

  const { salesDraft, skuState, specMode } = input;
  if (salesDraft) {
    const isSameProduct =
      salesDraft.productBusinessId === input.productBusinessId &&
      salesDraft.productCode === input.productCode;
    if (!isSameProduct) return refuse('draft_cart_mismatch');
    // Stricter than fitsSpecMode: with a sales draft, an optional matrix is no longer accepted for
    // a single line.
    if (specMode === 'single' && !isSingleSkuState(skuState)) return refuse('spec_mode_sku_state_mismatch');
  }
  if (specMode === 'multi' && isMatrixSkuState(skuState)) {
    const { colors, sizes } = skuState.catalog;
    // An empty matrix with quantity 0 passes the total check, 0 against 0, so missing axis values
    // have to be caught here.
    if (colors.length === 0 || sizes.length === 0) return refuse('matrix_required');
  }
  return READY;
}
