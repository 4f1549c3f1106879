import type { Database } from '@marwinto/object-store';
import type { DocumentLineGoods } from '@marwinto/shared/bridge';
import {
  baseUnitDisplayFields,
  fetchProductBaseUnitsForHistoryBatch,
  readDefaultBaseUnit,
} from './pack-contexts.ts';

/** The columns in which the lines of all documents describe their goods. */
export interface GoodsRow {
  readonly product_business_id: string | null;
  readonly product_code: string | null;
  readonly sku: string | null;
  readonly color_name: string | null;
  readonly size_name: string | null;
  readonly is_pack_price: boolean | null;
  readonly pack_ratio: number | null;
  readonly pack_unit_name: string | null;
}

/** Describes the goods of lines as the screens show them. The products are read once for all lines. */
export function loadLineGoods(
  database: Database,
  tenantId: string,
  rows: readonly GoodsRow[],
): (row: GoodsRow) => DocumentLineGoods {
  const productIds = rows.map((row) => row.product_business_id);
  const baseUnits = fetchProductBaseUnitsForHistoryBatch(database, tenantId, productIds);
  const defaultUnit = readDefaultBaseUnit(tenantId);
  return (row) => {
    const ownUnit = baseUnits.get(row.product_business_id ?? '');
    const { baseUnitName } = baseUnitDisplayFields(ownUnit, defaultUnit);
    return {
      ...(baseUnitName && { baseUnitName }),
      productCode: row.product_code ?? '',
      sku: row.sku ?? '',
      colorName: row.color_name ?? '',
      sizeName: row.size_name ?? '',
      isPackPrice: row.is_pack_price ?? false,
      packRatio: row.pack_ratio,
      packUnitName: row.pack_unit_name,
    };
  };
}
