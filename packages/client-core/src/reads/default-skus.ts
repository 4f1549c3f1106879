import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { rankExistingProductsForNameSuggestion } from '@marwinto/shared/product-identity';
import { DEFAULT_SKU_IDENTIFIERS, isDefaultSkuByFields, type SkuSpecNames } from '@marwinto/shared/sku';
import {
  fetchByTenantAndFieldChunks,
  fetchColorsByIds,
  fetchSizesByIds,
  latestByTenant,
  Product,
  ProductSku,
} from '../database/index.ts';
import { fetchSkusByProductBusinessIds } from './stock-quantities.ts';

type SkuRow = RowOf<ProductSku>;

/** The names of colours and sizes by the ids of their rows. */
export interface SkuAttributeNames {
  readonly colors: ReadonlyMap<string, string>;
  readonly sizes: ReadonlyMap<string, string>;
}

export function loadSkuAttributeNameMaps(
  database: Database,
  tenantId: string,
  skus: readonly Pick<SkuRow, 'color_id' | 'size_id'>[],
): SkuAttributeNames {
  const colorIds = skus.map((sku) => sku.color_id);
  const sizeIds = skus.map((sku) => sku.size_id);
  return {
    colors: new Map(fetchColorsByIds(database, tenantId, colorIds).map(({ id, name }) => [id, name])),
    sizes: new Map(fetchSizesByIds(database, tenantId, sizeIds).map(({ id, name }) => [id, name])),
  };
}

/** A SKU without a colour or size has the default one. The name of one that is gone is missing. */
export function skuSpecNamesOf(
  sku: Pick<SkuRow, 'color_id' | 'size_id'>,
  names: SkuAttributeNames,
): SkuSpecNames {
  return {
    colorName: sku.color_id ? names.colors.get(sku.color_id) : DEFAULT_SKU_IDENTIFIERS.COLOR_NAME,
    sizeName: sku.size_id ? names.sizes.get(sku.size_id) : DEFAULT_SKU_IDENTIFIERS.SIZE_NAME,
  };
}

/** Tells of each SKU whether it stands for a product without specifications. Deleted SKUs are left out. */
export function getDefaultSkuStatusMap(
  database: Database,
  tenantId: string,
  skuBusinessIds: readonly string[],
): Map<string, boolean> {
  const skus = fetchByTenantAndFieldChunks(database, ProductSku, tenantId, 'business_id', skuBusinessIds, [
    eq('is_latest', true),
    eq('is_deleted', false),
  ]);
  const names = loadSkuAttributeNameMaps(database, tenantId, skus);
  return new Map(skus.map((sku) => [sku.business_id, isDefaultSkuByFields(skuSpecNamesOf(sku, names))]));
}

export function findDefaultSkuForProduct(
  database: Database,
  tenantId: string,
  productBusinessId: string,
): SkuRow | null {
  const skus = fetchSkusByProductBusinessIds(database, tenantId, [productBusinessId]);
  const names = loadSkuAttributeNameMaps(database, tenantId, skus);
  return skus.find((sku) => isDefaultSkuByFields(skuSpecNamesOf(sku, names))) ?? null;
}

/** The codes of products on sale that help to find a name for a new one. */
export function collectExistingProductsForSuggestion({
  database,
  tenantId,
  currentProductCode,
  cartProductCodes,
  limit,
}: {
  readonly database: Database;
  readonly tenantId: string;
  readonly currentProductCode: string;
  readonly cartProductCodes?: readonly string[];
  readonly limit?: number;
}): readonly string[] {
  const products = latestByTenant(database, Product, tenantId, eq('status', 'active')).rows();
  return rankExistingProductsForNameSuggestion({
    currentProductCode,
    cartProductCodes,
    limit,
    archiveProducts: products
      .filter(({ code }) => code.trim() !== '')
      .map(({ code, pinyin, last_modified }) => ({ productCode: code, pinyin, updatedAt: last_modified })),
  });
}
