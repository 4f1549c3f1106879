import type { Database } from '@marwinto/object-store';
import { MAY_NOT, matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  SkuMovementHistory,
  StockOverviewProduct,
  StockOverviewSku,
} from '@marwinto/shared/bridge';
import { addQuantities } from '@marwinto/shared/money';
import { DEFAULT_SKU_IDENTIFIERS } from '@marwinto/shared/sku';
import { findLatestByBusinessId, Product, ProductSku } from '../database/index.ts';
import {
  fetchProductPackContextsBatch,
  fetchProductsByBusinessIds,
  fetchSkusByProductBusinessIds,
  loadSkuAttributeNameMaps,
  mayViewPartners,
  queryInventoryBySkuBusinessIds,
  skuSpecNamesOf,
} from '../reads/index.ts';
import { type ProductSearchService, shopGoodsFilters } from '../search/index.ts';
import type { InventoryService } from './inventory-service.ts';

const OVERVIEW_LIMIT = 50;

/** The products that a keyword finds, with the stock of each SKU in the shop. */
export async function listInventoryStockOverview(
  database: Database,
  { tenantId, shopId, permissions }: CatalogScope,
  search: ProductSearchService,
  keyword = '',
  limit = OVERVIEW_LIMIT,
): Promise<StockOverviewProduct[]> {
  const seesStock = matchesPermission(permissions, 'sensitive.inventory.view');
  const { items } = await search.search(
    {
      keyword: keyword.trim(),
      shopId,
      limit: Math.min(limit, OVERVIEW_LIMIT),
      searchScene: 'selection',
      inputSource: 'keyboard',
    },
    shopGoodsFilters(seesStock),
  );
  const ids = items.map(({ productBusinessId }) => productBusinessId);
  const products = new Map(
    fetchProductsByBusinessIds(database, tenantId, ids).map((product) => [product.business_id, product]),
  );
  const rows = fetchSkusByProductBusinessIds(database, tenantId, [...products.keys()]);
  const names = loadSkuAttributeNameMaps(database, tenantId, rows);
  const packs = fetchProductPackContextsBatch(database, tenantId, ids);
  const stock = seesStock
    ? queryInventoryBySkuBusinessIds(
        database,
        tenantId,
        shopId,
        rows.map((sku) => sku.business_id),
      )
    : undefined;
  const skus = Map.groupBy(rows, (sku) => sku.product_business_id);
  return ids.flatMap((businessId) => {
    const product = products.get(businessId);
    if (!product) return [];
    const ofProduct = (skus.get(businessId) ?? [])
      .map(
        (sku): StockOverviewSku => ({
          skuBusinessId: sku.business_id,
          sku: sku.sku,
          ...shownSpecNames(sku, names),
          stock: stock ? (stock.get(sku.business_id) ?? 0) : null,
        }),
      )
      .sort((left, right) => left.sku.localeCompare(right.sku));
    const pack = packs.get(businessId);
    return {
      businessId,
      code: product.code,
      specMode: product.spec_mode === 'multi' ? 'multi' : 'single',
      baseUnitName: pack?.baseUnitName ?? null,
      measureUnit: pack?.measureUnit ?? null,
      packUnitName: pack?.packUnitName ?? null,
      packRatio: pack?.packRatio ?? null,
      totalStock: stock ? addQuantities(...ofProduct.map((sku) => sku.stock ?? 0)) : null,
      skus: ofProduct,
    };
  });
}

/** The movements behind a SKU's stock, the newest first. */
export async function readInventorySkuMovements(
  database: Database,
  scope: CatalogScope,
  skuBusinessId: string,
  { inventoryService }: { readonly inventoryService: Pick<InventoryService, 'readStockMovementView'> },
): Promise<SkuMovementHistory> {
  const { tenantId, shopId, permissions } = scope;
  if (!matchesPermission(permissions, 'sensitive.inventory.view')) {
    throw new Error(MAY_NOT.readStockMovements);
  }
  const sku = findLatestByBusinessId(database, ProductSku, tenantId, skuBusinessId);
  if (!sku) throw new Error('未找到对应的商品规格');
  const product = findLatestByBusinessId(database, Product, tenantId, sku.product_business_id);
  const { colorName, sizeName } = shownSpecNames(sku, loadSkuAttributeNameMaps(database, tenantId, [sku]));
  const view = await inventoryService.readStockMovementView(tenantId, shopId, skuBusinessId);
  const seesSuppliers = mayViewPartners(scope, 'supplier');
  return {
    skuBusinessId,
    productCode: product?.code ?? sku.sku,
    skuLabel: `${colorName}/${sizeName}`,
    currentStock: view.currentStock,
    movements: view.movements.map(({ movement, partnerType, secondaryLabel }) => ({
      id: movement.id,
      type: movement.type,
      quantity: movement.quantity,
      referenceType: movement.referenceType,
      referenceNo: movement.referenceNo,
      operatedAt: movement.operatedAt,
      ...((partnerType !== 'supplier' || seesSuppliers) && { secondaryLabel }),
      isPackPrice: movement.isPackPrice,
      packRatio: movement.packRatio,
      packUnitName: movement.packUnitName,
    })),
  };
}

function shownSpecNames(...sku: Parameters<typeof skuSpecNamesOf>) {
  const { colorName, sizeName } = skuSpecNamesOf(...sku);
  return {
    colorName: colorName || DEFAULT_SKU_IDENTIFIERS.COLOR_NAME,
    sizeName: sizeName || DEFAULT_SKU_IDENTIFIERS.SIZE_NAME,
  };
}
