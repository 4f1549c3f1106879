import { areCatalogPricesEqual, isExplicitFiniteUnitPrice } from '../pricing/unit-price.ts';
import { CODE_SEPARATOR } from '../sku/sku-code.ts';
import {
  buildSkuAllocationKey,
  createMatrixSkuState,
  createSkuAllocation,
  type SkuMatrixAllocation,
  type SkuMatrixCatalog,
} from '../sku/sku-state.ts';
import { asPiecePrice } from '../units/pack.ts';
import {
  type CellPriceOverrides,
  createMatrixPricingState,
  type MatrixPricingState,
  type MatrixPricingUniform,
  resolveCellCost,
  resolveCellRetail,
} from './matrix-pricing.ts';

/** One cell of the matrix as a flat row, with its effective prices and its opening stock. */
export interface MatrixPricingSkuRow {
  readonly sku: string;
  readonly colorId: string;
  readonly sizeId: string;
  readonly colorName: string;
  readonly sizeName: string;
  readonly costPrice: number | null;
  readonly retailPrice: number | null;
  readonly inventory: number;
}

export function matrixPricingToSkuRows(
  state: MatrixPricingState,
  productCode: string,
): MatrixPricingSkuRow[] {
  const { catalog, allocations } = state.matrix;
  const colorNames = new Map(catalog.colors.map(({ id, name }) => [id, name]));
  const sizeNames = new Map(catalog.sizes.map(({ id, name }) => [id, name]));
  return Object.values(allocations).map(({ colorId, sizeId, quantity }) => {
    const colorName = colorNames.get(colorId) ?? colorId;
    const sizeName = sizeNames.get(sizeId) ?? sizeId;
    return {
      sku: [productCode, colorName, sizeName].join(CODE_SEPARATOR),
      colorId,
      sizeId,
      colorName,
      sizeName,
      costPrice: resolveCellCost(state, colorId, sizeId) ?? null,
      retailPrice: resolveCellRetail(state, colorId, sizeId) ?? null,
      inventory: quantity,
    };
  });
}

/** Keeps a price on its cell only where it differs from the uniform one. */
export function skuRowsToMatrixPricing(
  rows: readonly MatrixPricingSkuRow[],
  catalog: SkuMatrixCatalog,
  uniform: MatrixPricingUniform,
): MatrixPricingState {
  const allocations: Record<string, SkuMatrixAllocation> = {};
  const overrides: Record<string, CellPriceOverrides> = {};
  for (const row of rows) {
    const { costPrice, retailPrice } = row;
    const color = { id: row.colorId, name: row.colorName };
    const size = { id: row.sizeId, name: row.sizeName };
    const key = buildSkuAllocationKey(color.id, size.id);
    const ownCost = !areCatalogPricesEqual(costPrice, uniform.cost);
    const ownRetail = !areCatalogPricesEqual(retailPrice, uniform.archiveRetail);
    allocations[key] = {
      ...createSkuAllocation(color, size, row.inventory),
      ...(ownCost && isExplicitFiniteUnitPrice(costPrice) && { entered: asPiecePrice(costPrice) }),
      ...(ownRetail && {
        archiveRetailPrice: isExplicitFiniteUnitPrice(retailPrice) ? asPiecePrice(retailPrice) : null,
      }),
    };
    if (ownCost || ownRetail) {
      overrides[key] = { ...(ownCost && { cost: true }), ...(ownRetail && { archiveRetail: true }) };
    }
  }
  return createMatrixPricingState(
    createMatrixSkuState({ policy: 'required', catalog, allocations }),
    uniform,
    overrides,
  );
}
