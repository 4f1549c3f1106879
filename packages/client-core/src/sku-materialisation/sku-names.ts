import type { Database } from '@marwinto/object-store';
import { fetchSkusByProductBusinessIds, loadSkuAttributeNameMaps, skuSpecNamesOf } from '../reads/index.ts';
import { buildSkuMaterializationKey, type SkuRow } from './sku-registry.ts';

/** A SKU with the names of its colour and size, which are empty when they were deleted. */
export interface NamedSku {
  readonly sku: SkuRow;
  readonly colorName: string;
  readonly sizeName: string;
}

/** The SKUs of some products that are not deleted. */
export function fetchNamedSkus(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly string[],
): NamedSku[] {
  const skus = fetchSkusByProductBusinessIds(database, tenantId, productBusinessIds);
  const names = loadSkuAttributeNameMaps(database, tenantId, skus);
  return skus.map((sku) => {
    const { colorName, sizeName } = skuSpecNamesOf(sku, names);
    return { sku, colorName: colorName ?? '', sizeName: sizeName ?? '' };
  });
}

/**
 * The SKUs by product, colour and size. Names decide, not ids: when two devices have created the same colour, both are
 * the SKU's. One whose colour or size was deleted comes last: it must not stand in for the default one.
 */
export function fetchSkusByMaterializationKey(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly string[],
): Map<string, SkuRow> {
  const isNameless = ({ colorName, sizeName }: NamedSku) => colorName === '' || sizeName === '';
  const namedFirst = fetchNamedSkus(database, tenantId, productBusinessIds).toSorted(
    (left, right) => Number(isNameless(left)) - Number(isNameless(right)),
  );
  const skus = new Map<string, SkuRow>();
  for (const { sku, ...spec } of namedFirst) {
    const key = buildSkuMaterializationKey(sku.product_business_id, spec);
    if (!skus.has(key)) skus.set(key, sku);
  }
  return skus;
}
