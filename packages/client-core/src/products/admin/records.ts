import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { matchesPermission, PURCHASE_PRICE_PERMISSION } from '@marwinto/shared/access';
import type {
  AdminProductRecord,
  AdminProductSku,
  AdminProductSupplier,
  CatalogScope,
} from '@marwinto/shared/bridge';
import { addQuantities } from '@marwinto/shared/money';
import { catalogPriceOnFile } from '@marwinto/shared/pricing';
import { parseProductImagesField } from '@marwinto/shared/server-api';
import { isContinuousUnitId } from '@marwinto/shared/units';
import { fetchByTenantAndFieldChunks, Product, ProductSupplier, Supplier } from '../../database/index.ts';
import {
  fetchPackUnitConversionsBatch,
  fetchProductsByBusinessIds,
  mayViewPartners,
  type PackConversionSnapshot,
  queryInventoryBySkuBusinessIds,
} from '../../reads/index.ts';
import { fetchNamedSkus, type NamedSku } from '../../sku-materialisation/index.ts';

export function assertMayViewProducts(
  { permissions }: CatalogScope,
  refusal = '当前账号无权查看商品档案',
): void {
  if (!matchesPermission(permissions, 'goods.product.view')) throw new Error(refusal);
}

/** Everything that belongs to some products, read once for all of them. */
interface ProductParts {
  readonly showsCosts: boolean;
  /** Absent for a user who may not see the stock. */
  readonly stock: ReadonlyMap<string, number> | undefined;
  readonly skus: ReadonlyMap<string, readonly NamedSku[]>;
  readonly packs: ReadonlyMap<string, PackConversionSnapshot>;
  readonly links: ReadonlyMap<string, readonly RowOf<ProductSupplier>[]>;
  readonly supplierNames: ReadonlyMap<string, string>;
}

/** The products with all that the user may see of them, in the order of their ids. Those that are gone are left out. */
export function hydrateAdminProductsByBusinessIds(
  database: Database,
  scope: CatalogScope,
  productBusinessIds: readonly string[],
): AdminProductRecord[] {
  assertMayViewProducts(scope);
  const rows = fetchProductsByBusinessIds(database, scope.tenantId, productBusinessIds);
  if (rows.length === 0) return [];
  const parts = readParts(database, scope, productBusinessIds);
  const records = new Map(
    rows.map((row) => [row.business_id, describe(database.collection(Product).modelOf(row), parts)]),
  );
  return productBusinessIds.flatMap((id) => records.get(id) ?? []);
}

function readParts(
  database: Database,
  scope: CatalogScope,
  productBusinessIds: readonly string[],
): ProductParts {
  const { tenantId, shopId, permissions } = scope;
  const live = [eq('is_deleted', false)] as const;
  const skus = fetchNamedSkus(database, tenantId, productBusinessIds);
  const links = mayViewPartners(scope, 'supplier')
    ? fetchByTenantAndFieldChunks(
        database,
        ProductSupplier,
        tenantId,
        'product_business_id',
        productBusinessIds,
        [...live, eq('is_latest', true)],
      )
    : [];
  const supplierIds = links.map((link) => link.supplier_id);
  const suppliers = fetchByTenantAndFieldChunks(database, Supplier, tenantId, 'id', supplierIds, live);
  const skuIds = skus.map(({ sku }) => sku.business_id);
  return {
    showsCosts: matchesPermission(permissions, PURCHASE_PRICE_PERMISSION),
    stock: matchesPermission(permissions, 'sensitive.inventory.view')
      ? queryInventoryBySkuBusinessIds(database, tenantId, shopId, skuIds)
      : undefined,
    skus: Map.groupBy(skus, ({ sku }) => sku.product_business_id),
    packs: fetchPackUnitConversionsBatch(database, tenantId, productBusinessIds),
    links: Map.groupBy(links, (link) => link.product_business_id),
    supplierNames: new Map(suppliers.map(({ id, name }) => [id, name])),
  };
}

function describe(product: Product, parts: ProductParts): AdminProductRecord {
  const { businessId, measureUnit } = product;
  const pack = parts.packs.get(businessId);
  const skus = (parts.skus.get(businessId) ?? []).map((sku) => describeSku(sku, parts));
  const suppliers = (parts.links.get(businessId) ?? []).map((link) => describeLink(link, parts));
  return {
    businessId,
    code: product.code,
    specMode: product.specMode,
    status: product.status,
    retailPrice: catalogPriceOnFile(product.retailPrice),
    costPrice: parts.showsCosts ? product.costPrice : null,
    isPackPrice: product.isPackPrice,
    baseUnitName: product.baseUnitName || null,
    measureUnit: isContinuousUnitId(measureUnit) ? measureUnit : null,
    categoryId: product.categoryId || null,
    images: parseProductImagesField(product.images),
    barcode: product.barcode || null,
    description: product.description || null,
    packUnitName: pack?.packUnitName ?? null,
    packRatio: pack?.packRatio ?? null,
    totalStock: parts.stock ? addQuantities(...skus.map(({ stock }) => stock ?? 0)) : null,
    skus: skus.sort((left, right) => left.sku.localeCompare(right.sku)),
    suppliers: suppliers.sort(
      (left, right) =>
        Number(right.isDefault) - Number(left.isDefault) ||
        left.supplierName.localeCompare(right.supplierName),
    ),
  };
}

function describeSku(
  { sku, colorName, sizeName }: NamedSku,
  { showsCosts, stock }: ProductParts,
): AdminProductSku {
  return {
    businessId: sku.business_id,
    sku: sku.sku,
    colorName,
    sizeName,
    retailPrice: catalogPriceOnFile(sku.retail_price),
    costPrice: showsCosts ? sku.cost_price : null,
    stock: stock ? (stock.get(sku.business_id) ?? 0) : null,
  };
}

function describeLink(
  link: RowOf<ProductSupplier>,
  { showsCosts, supplierNames }: ProductParts,
): AdminProductSupplier {
  return {
    supplierId: link.supplier_id,
    supplierName: supplierNames.get(link.supplier_id) || link.supplier_id,
    supplierPrice: showsCosts ? link.supplier_price : null,
    isDefault: link.is_default,
  };
}
