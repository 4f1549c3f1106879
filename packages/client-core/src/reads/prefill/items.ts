import type { CartLinePricing } from '@marwinto/shared/pricing';
import { asPiecePrice, type PiecePrice } from '@marwinto/shared/units';
import { ValidationError } from '../../database/index.ts';

/** A stored line of any document that has prices. */
export interface PrefillRow {
  readonly product_business_id: string | null;
  readonly product_code: string | null;
  readonly sku_business_id: string | null;
  readonly color_name: string | null;
  readonly size_name: string | null;
  readonly quantity: number | null;
  readonly unit_price: number | null;
  readonly is_pack_price: boolean | null;
  readonly pack_ratio: number | null;
  readonly pack_unit_name: string | null;
}

export interface PrefillPackFields {
  readonly isPackPrice?: boolean;
  readonly packRatio?: number;
  readonly packUnitName?: string;
}

/** A line to start a new document from. */
export interface PrefillItem extends PrefillPackFields {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly skuBusinessId: string;
  readonly colorName?: string;
  readonly sizeName?: string;
  readonly quantity: number;
  readonly unitPrice?: PiecePrice;
  readonly linePricing?: CartLinePricing;
}

/** Keeps the old prices as if they had been entered by hand, so that no price list replaces them. */
export function buildPrefillItems(rows: readonly PrefillRow[]): PrefillItem[] {
  return rows.flatMap((row) => {
    if (!row.product_business_id) return [];
    if (!row.product_code || !row.sku_business_id) {
      throw new ValidationError('复制/重开失败：原单明细缺少完整商品快照，请先处理主数据');
    }
    const unitPrice = row.unit_price === null ? undefined : asPiecePrice(row.unit_price);
    return {
      productBusinessId: row.product_business_id,
      productCode: row.product_code,
      skuBusinessId: row.sku_business_id,
      ...(row.color_name && { colorName: row.color_name }),
      ...(row.size_name && { sizeName: row.size_name }),
      quantity: row.quantity || 1,
      ...(unitPrice !== undefined && { unitPrice, linePricing: { entered: unitPrice } }),
      ...readPrefillPackFields(row),
    };
  });
}

export function readPrefillPackFields(row: PrefillRow): PrefillPackFields {
  return {
    ...(row.is_pack_price !== null && { isPackPrice: row.is_pack_price }),
    ...(row.pack_ratio !== null && { packRatio: row.pack_ratio }),
    ...(row.pack_unit_name?.trim() && { packUnitName: row.pack_unit_name }),
  };
}
