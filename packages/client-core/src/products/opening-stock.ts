/*
 * Turns the opening quantities entered with a new product into stock movements of the type `INIT`.
 * For each entry it finds the SKU by its materialization key, settles the unit cost and retail
 * price, and prepares one movement row. The SKUs must therefore be in `skuMap` before this runs.
 * The rows are returned and not written here, so the caller has to add them to its write.
 */
import type { Database } from '@marwinto/object-store';
import { resolveWriteBoundaryTotalCost } from '@marwinto/shared/cost';
import {
  buildPackDetailFieldsForProduct,
  type MaybePrice,
  resolveCatalogCostUnitPrice,
  resolveRetailUnitPrice,
  unitPriceValue,
} from '@marwinto/shared/pricing';
import type { SkuSpecNames } from '@marwinto/shared/sku';
import { STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import { StockMovement } from '../database/index.ts';
import { createLogger } from '../diagnostics/index.ts';
import { prepareNewRow } from '../documents/index.ts';
import { buildSkuMaterializationKey, type SkuRow } from '../sku-materialisation/index.ts';
import type { PackConversionInput } from './unit-conversions.ts';

export interface OpeningStockInput extends SkuSpecNames {
  /** The opening quantity in base units. */
  readonly initialQty?: number | null | undefined;
  /**
   * Prices entered for this SKU. They are passed to the price resolvers as explicit prices, next
   * to those of the SKU row and the product.
   */
  readonly costPrice?: MaybePrice;
  readonly retailPrice?: MaybePrice;
}

export interface OpeningStock {
  readonly tenantId: string;
  readonly shopId: string;
  readonly userId: string;
  readonly productBusinessId: string;
  readonly skus: readonly OpeningStockInput[];
  /** The SKUs by `buildSkuMaterializationKey`. */
  readonly skuMap: ReadonlyMap<string, SkuRow>;
  readonly spu: {
    readonly costPrice?: MaybePrice;
    readonly retailPrice?: MaybePrice;
    readonly isPackPrice?: boolean | null | undefined;
    readonly measureUnit?: string | null | undefined;
  };
  readonly packConversion?: PackConversionInput | null | undefined;
}

const log = createLogger('InitStock');

/** One movement for each SKU that a new product has in stock. Those that weren't created are left out. */
export function buildInitStockMovementOps(database: Database, stock: OpeningStock): StockMovement[] {
  const { tenantId, shopId, userId, productBusinessId, skuMap, spu, packConversion } = stock;
  // Taken once, so that all movements of one product carry the same time.
  const now = new Date();
  // The pack fields depend on the product alone and are shared by its movements. Spreading an
  // absent or null conversion adds nothing.
  const packFields = buildPackDetailFieldsForProduct({
    isPackPrice: spu.isPackPrice,
    measureUnit: spu.measureUnit,
    ...packConversion,
  });
  return stock.skus.flatMap((input) => {
    // A missing quantity counts as 0, and neither zero nor a negative quantity gives a movement.
    const quantity = input.initialQty ?? 0;
    if (quantity <= 0) return [];
    // The key is built from the product and the entry's spec names, so it must come from the same
    // function as the keys of the map.
    const sku = skuMap.get(buildSkuMaterializationKey(productBusinessId, input));
    if (!sku) {
      log.warn('[InitStock] 跳过未找到的 SKU', { productBusinessId, ...input });
      return [];
    }
    const unitCost = unitPriceValue(
      resolveCatalogCostUnitPrice({
        explicitUnitPrice: input.costPrice,
        sku: { costPrice: sku.cost_price },
        productCostPrice: spu.costPrice,
      }),
    );
    const unitPrice = resolveRetailUnitPrice({
      explicitUnitPrice: input.retailPrice,
      sku: { retailPrice: sku.retail_price },
      productRetailPrice: spu.retailPrice,
    });
    // The total is the cost of `quantity` pieces, both in base units. An unknown unit cost leaves
    // the total undefined and doesn't turn it into 0; a known cost of 0 is still calculated with.
    // `referenceNo` holds the product's id, which ties the movement to the product that brought it
    // about.
    return prepareNewRow(database, StockMovement, {
      tenantId,
      shopId,
      skuBusinessId: sku.business_id,
      sku: sku.sku,
      quantity,
      type: STOCK_MOVEMENT_TYPES.INIT,
      operatedBy: userId,
      occurredAt: now,
      operatedAt: now,
      referenceType: 'product_init',
      referenceNo: productBusinessId,
      unitCost,
      totalCost:
        unitCost === undefined
          ? undefined
          : resolveWriteBoundaryTotalCost({ baseQty: quantity, pieceCost: unitCost }),
      unitPrice: unitPriceValue(unitPrice),
      ...packFields,
      isDeleted: false,
    });
  });
}
