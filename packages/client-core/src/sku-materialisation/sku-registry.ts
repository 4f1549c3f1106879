import type { RowOf } from '@marwinto/object-store';
import { attributeNameOr } from '@marwinto/shared/product-identity';
import { CODE_SEPARATOR, DEFAULT_SKU_IDENTIFIERS, type SkuSpecNames } from '@marwinto/shared/sku';
import type { ProductSku } from '../database/index.ts';

/** A SKU that is stored, or prepared by the write that is under way. */
export type SkuRow = RowOf<ProductSku>;

/**
 * The SKUs that one materialisation knows: by their own id where a line names them, else by product, colour and size.
 */
export type SkuRegistry = Map<string, SkuRow>;

export const DEFAULT_COLOR = DEFAULT_SKU_IDENTIFIERS.COLOR_NAME;
export const DEFAULT_SIZE = DEFAULT_SKU_IDENTIFIERS.SIZE_NAME;
export const DEFAULT_SPEC = { colorName: DEFAULT_COLOR, sizeName: DEFAULT_SIZE } as const;

/** The names under which a colour and a size are stored. */
export function storedSpecNames({
  colorName,
  sizeName,
}: SkuSpecNames): Required<Record<keyof SkuSpecNames, string>> {
  return {
    colorName: attributeNameOr(DEFAULT_COLOR, colorName),
    sizeName: attributeNameOr(DEFAULT_SIZE, sizeName),
  };
}

/** Names a SKU that may not exist yet. */
export function buildSkuMaterializationKey(
  productBusinessId: string,
  spec: SkuSpecNames = DEFAULT_SPEC,
): string {
  const { colorName, sizeName } = storedSpecNames(spec);
  return [productBusinessId, colorName, sizeName].join(CODE_SEPARATOR);
}

export function requireSkuProductBusinessId(sku: SkuRow): string {
  if (!sku.product_business_id) throw new Error(`实体化失败：规格 ${sku.sku} 没有所属商品`);
  return sku.product_business_id;
}

export function requireSku(skus: ReadonlyMap<string, SkuRow>, key: string): SkuRow {
  const sku = skus.get(key);
  if (!sku) throw new Error(`Failed to create SKU: ${key}`);
  return sku;
}
