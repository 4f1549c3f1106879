import { type AnyRow, eq, type Model, type ModelClass, type RowOf } from '@marwinto/object-store';
import { addQuantities } from '@marwinto/shared/money';
import { deriveProductPriceShape } from '@marwinto/shared/pricing';
import { parseFirstProductImageRef } from '@marwinto/shared/server-api';
import { DEFAULT_SKU_IDENTIFIERS, isDefaultSkuByFields } from '@marwinto/shared/sku';
import { UNCATEGORIZED_CATEGORY_NAME } from '@marwinto/shared/tenant';
import {
  Color,
  fetchByTenantAndFieldChunks,
  type Product,
  ProductCategory,
  Size,
} from '../../database/index.ts';
import {
  fetchPackUnitConversionsBatch,
  fetchSkusByProductBusinessIds,
  type PackConversionSnapshot,
  queryInventoryBySkuBusinessIds,
  resolveStoredProductIdentity,
} from '../../reads/index.ts';
import type { ProductSearchContext } from '../context.ts';
import type {
  ProductReadPack,
  ProductSearchColor,
  ProductSearchItem,
  ProductSearchSize,
  ProductSearchSku,
} from './item.ts';

type ProductRow = RowOf<Product>;
type Names = ReadonlyMap<string, string>;
type NamedModel = Model<AnyRow & { tenant_id: string; name: string }>;

const SPEC_MODES = ['single', 'multi'] as const;

/** One item for each row, in their order. Each table is read once for all of them. */
export function enrichWithSkuAndInventory(
  context: ProductSearchContext,
  products: readonly ProductRow[],
  shopId?: string,
): readonly ProductSearchItem[] {
  const { database, tenantId } = context;
  const productIds = products.map((product) => product.business_id).filter((id) => id !== '');
  if (productIds.length === 0) return [];

  const skuRows = fetchSkusByProductBusinessIds(database, tenantId, productIds);
  const colors = namesOf(
    context,
    Color,
    skuRows.map((sku) => sku.color_id),
  );
  const sizes = namesOf(
    context,
    Size,
    skuRows.map((sku) => sku.size_id),
  );
  const skuIds = skuRows.map((sku) => sku.business_id);
  const stock = shopId ? queryInventoryBySkuBusinessIds(database, tenantId, shopId, skuIds) : undefined;
  const skusByProduct = new Map<string, ProductSearchSku[]>(productIds.map((id) => [id, []]));
  for (const sku of skuRows) {
    skusByProduct.get(sku.product_business_id)?.push({
      id: sku.business_id,
      sku: sku.sku,
      colorId: sku.color_id || '',
      sizeId: sku.size_id || '',
      colorName: colors.get(sku.color_id) ?? '',
      sizeName: sizes.get(sku.size_id) ?? '',
      costPrice: sku.cost_price,
      retailPrice: sku.retail_price,
      inventory: stock?.get(sku.business_id) ?? 0,
    });
  }
  const categories = categoryNamesOf(context, products);
  const conversions = fetchPackUnitConversionsBatch(database, tenantId, productIds);
  return products.map((product) =>
    toItem(
      product,
      skusByProduct.get(product.business_id) ?? [],
      categories.get(product.category_id ?? '') ?? UNCATEGORIZED_CATEGORY_NAME,
      conversions.get(product.business_id),
    ),
  );
}

/** Reads deleted rows too, because a SKU keeps the name of its colour. */
function namesOf<M extends NamedModel>(
  { database, tenantId }: ProductSearchContext,
  model: ModelClass<M>,
  ids: readonly string[],
): Names {
  const rows = fetchByTenantAndFieldChunks(database, model, tenantId, 'id', ids);
  return new Map(rows.map((row) => [row.id, row.name]));
}

function categoryNamesOf(context: ProductSearchContext, products: readonly ProductRow[]): Names {
  const { database, tenantId } = context;
  const ids = products.map((product) => product.category_id);
  const categories = fetchByTenantAndFieldChunks(database, ProductCategory, tenantId, 'id', ids, [
    eq('is_deleted', false),
  ]);
  return new Map(categories.map(({ id, name }) => [id, name]));
}

function toItem(
  product: ProductRow,
  skus: readonly ProductSearchSku[],
  categoryName: string,
  conversion: PackConversionSnapshot | undefined,
): ProductSearchItem {
  const defaultSku = skus.find(isDefaultSkuByFields) ?? skus[0];
  const imageMediaRef = parseFirstProductImageRef(product.images);
  return {
    id: product.id,
    productBusinessId: product.business_id,
    ...(defaultSku && { skuId: defaultSku.id }),
    productCode: resolveStoredProductIdentity(product).code,
    ...(product.barcode && { barcode: product.barcode }),
    status: product.status,
    categoryId: product.category_id,
    categoryName,
    skuCount: skus.length,
    retailPrice: product.retail_price,
    costPrice: product.cost_price,
    inventory: addQuantities(...skus.map(({ inventory }) => inventory)),
    isUniformProduct: skus.length <= 1 || skus.every(isDefaultSkuByFields),
    specMode: SPEC_MODES.find((mode) => mode === product.spec_mode) ?? 'single',
    axis1Label: product.axis1_label || null,
    axis2Label: product.axis2_label || null,
    ...(product.base_unit_name && { baseUnitName: product.base_unit_name }),
    ...(imageMediaRef && { imageMediaRef }),
    createdAt: product.created_at,
    productColors: getProductColors(skus),
    productSizes: getProductSizes(skus),
    ...buildSearchProductPriceSummaries(product, skus),
    readPack: toReadPack(product, conversion),
    skus,
  };
}

function toReadPack(product: ProductRow, conversion: PackConversionSnapshot | undefined): ProductReadPack {
  const measureUnit = product.measure_unit || null;
  return {
    isPackPrice: !measureUnit && product.is_pack_price,
    packRatio: measureUnit ? null : (conversion?.packRatio ?? null),
    packUnitName: measureUnit ? null : conversion?.packUnitName || null,
    measureUnit,
    ...(product.base_unit_name && {
      baseUnitName: product.base_unit_name,
      showBaseUnitPriceSuffix: true as const,
    }),
  };
}

function getProductColors(skus: readonly ProductSearchSku[]): readonly ProductSearchColor[] {
  const colors = new Map<string, ProductSearchColor>();
  for (const { colorId: id, colorName: name } of skus) {
    if (id && name && name !== DEFAULT_SKU_IDENTIFIERS.COLOR_NAME && !colors.has(id)) {
      colors.set(id, { id, name });
    }
  }
  return [...colors.values()];
}

function getProductSizes(skus: readonly ProductSearchSku[]): readonly ProductSearchSize[] {
  const sizes = new Map<string, ProductSearchSize>();
  for (const { sizeId: id, sizeName: name } of skus) {
    if (id && name && name !== DEFAULT_SKU_IDENTIFIERS.SIZE_NAME && !sizes.has(id)) {
      sizes.set(id, { id, name, sortOrder: 0 });
    }
  }
  return [...sizes.values()];
}

export function buildSearchProductPriceSummaries(
  product: Pick<ProductRow, 'cost_price' | 'retail_price'>,
  skus: readonly ProductSearchSku[],
): Pick<ProductSearchItem, 'costPriceSummary' | 'retailPriceSummary'> {
  if (skus.length === 0) return {};
  const { costSummary, retailSummary } = deriveProductPriceShape({
    skus: skus.map(({ id, costPrice, retailPrice }) => ({ skuBusinessId: id, costPrice, retailPrice })),
    defaultCostPrice: product.cost_price,
    defaultRetailPrice: product.retail_price,
  });
  return { costPriceSummary: costSummary, retailPriceSummary: retailSummary };
}
