/*
 * Prepares the goods part of printed lines: code, specification, units and pack data. A caller
 * creates one describer for all its lines and then applies it to each, adding quantities and
 * prices itself.
 */
import type { Database } from '@marwinto/object-store';
import type { SpecAxisLabels } from '@marwinto/shared/sku';
import { DEFAULT_BASE_UNIT } from '@marwinto/shared/units';
import {
  baseUnitDisplayFields,
  fetchProductBaseUnitsForHistoryBatch,
  type GoodsRow,
  readDefaultBaseUnit,
} from '../../reads/index.ts';
import type { PrintedGoods } from '../line-items/index.ts';
import { buildProductPrimaryDisplay, buildSkuSpecText } from './frame.ts';

export interface PrintedGoodsName extends PrintedGoods {
  readonly code: string;
  readonly colorSize: string | undefined;
}

export interface GoodsTexts {
  readonly specAxisLabels?: SpecAxisLabels | undefined;
  readonly defaultBaseUnit?: string | undefined;
}

/** Reads the products once for all lines. */
export function goodsDescriber(
  database: Database,
  tenantId: string,
  rows: readonly GoodsRow[],
  { specAxisLabels, defaultBaseUnit = DEFAULT_BASE_UNIT }: GoodsTexts,
): (row: GoodsRow) => PrintedGoodsName {
  // The rows passed here decide which products are loaded, so the describer should be applied to
  // those same rows. Another product would miss its own base unit.
  const productIds = rows.map((row) => row.product_business_id);
  const baseUnits = fetchProductBaseUnitsForHistoryBatch(database, tenantId, productIds);
  const usualUnitName = readDefaultBaseUnit(tenantId);
  // A line without a product id finds no entry, and the default unit is passed along for that
  // case. The tenant's usual unit is added only if it differs from the built-in default, so its
  // absence means that the built-in one applies.
  return (row) => ({
    ...baseUnitDisplayFields(baseUnits.get(row.product_business_id ?? ''), defaultBaseUnit),
    code: buildProductPrimaryDisplay({ productCode: row.product_code, sku: row.sku }),
    colorSize: buildSkuSpecText({ colorName: row.color_name, sizeName: row.size_name }, specAxisLabels),
    isPackPrice: row.is_pack_price ?? false,
    packRatio: row.pack_ratio,
    packUnitName: row.pack_unit_name,
    ...(usualUnitName !== DEFAULT_BASE_UNIT && { usualUnitName }),
  });
}
