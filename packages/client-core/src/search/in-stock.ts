import { type Database, eq, gt, lt, oneOf, skip, sortBy, take } from '@marwinto/object-store';
import { addQuantities } from '@marwinto/shared/money';
import { compareCodeUnits, isOneOf } from '@marwinto/shared/text';
import { fetchByTenantAndFieldChunks, ProductInventoryBalance, ProductSku } from '../database/index.ts';
import {
  fetchInventoryProjectionReadiness,
  fetchProductsByBusinessIds,
  fetchSkuQuantitiesFromMovements,
  fetchSkusByProductBusinessIds,
  queryNonZeroFromMovements,
} from '../reads/index.ts';

/** A product is in stock in a shop when its SKUs there add up to more than nothing. */

const BROWSED_STATUSES = ['active', 'inactive'] as const;

export interface ProductBrowseFilters {
  /** The status to filter by; any other word filters nothing. */
  readonly status?: string | undefined;
  readonly categoryIds?: readonly string[] | undefined;
  /** Counts only without `categoryIds`. */
  readonly categoryId?: string | undefined;
}

export interface InStockProductScope {
  readonly tenantId: string;
  readonly shopId: string;
  readonly filters: ProductBrowseFilters;
  /** The products of the chosen supplier. */
  readonly supplierProductIds?: ReadonlySet<string> | null | undefined;
  readonly candidateProductBusinessIds?: readonly string[] | undefined;
  /** Selects the goods with a stock below 0 in place of those in stock. */
  readonly isOversold?: boolean;
}

export interface InStockBrowseScope extends InStockProductScope {
  readonly offset: number;
  readonly limit: number;
}

export interface InStockBrowsePage {
  /** The products, the newest first. */
  readonly productBusinessIds: readonly string[];
  /** The number that the caller adds to its offset. */
  readonly consumedRows: number;
  readonly hasMore: boolean;
}

export const EMPTY_IN_STOCK_BROWSE_PAGE: InStockBrowsePage = {
  productBusinessIds: [],
  consumedRows: 0,
  hasMore: false,
};

interface BrowsedProduct {
  readonly status: string;
  readonly category_id: string | null;
}

export function productMatchesBrowseFilters(product: BrowsedProduct, filters: ProductBrowseFilters): boolean {
  const { status, categoryIds } = readFilters(filters);
  if (status && product.status !== status) return false;
  return (
    categoryIds.length === 0 || (product.category_id !== null && categoryIds.includes(product.category_id))
  );
}

function readFilters(filters: ProductBrowseFilters) {
  const { status } = filters;
  return {
    status: isOneOf(BROWSED_STATUSES, status) ? status : undefined,
    categoryIds: resolveCategoryIds(filters),
  };
}

export function resolveCategoryIds({
  categoryIds = [],
  categoryId,
}: Pick<ProductBrowseFilters, 'categoryIds' | 'categoryId'>): readonly string[] {
  const several = categoryIds.filter((id) => id !== '');
  return several.length === 0 && categoryId ? [categoryId] : several;
}

export function filterProductBusinessIdsByMetadata(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly string[],
  filters: ProductBrowseFilters,
): readonly string[] {
  const { status, categoryIds } = readFilters(filters);
  if (productBusinessIds.length === 0 || (!status && categoryIds.length === 0)) return productBusinessIds;
  return fetchProductsByBusinessIds(database, tenantId, productBusinessIds)
    .filter((product) => productMatchesBrowseFilters(product, filters))
    .map((product) => product.business_id);
}

export function buildInStockProductBalanceClauses(
  tenantId: string,
  shopId: string,
  filters: ProductBrowseFilters,
  isOversold = false,
) {
  const { status, categoryIds } = readFilters(filters);
  return [
    eq('tenant_id', tenantId),
    eq('shop_id', shopId),
    isOversold ? lt('total_quantity', 0) : gt('total_quantity', 0),
    ...(status ? [eq('status', status)] : []),
    ...(categoryIds.length > 0 ? [oneOf('category_id', categoryIds)] : []),
  ];
}

export function queryInStockProductBusinessIds(
  database: Database,
  scope: InStockProductScope,
): readonly string[] {
  const { tenantId, shopId } = scope;
  const scopedIds = resolveScopedIds(scope);
  if (!tenantId || !shopId || scopedIds?.length === 0) return [];
  if (!fetchInventoryProjectionReadiness(database, tenantId).useProjectionTable) {
    return queryInStockProductBusinessIdsFromMovements(database, scope, scopedIds);
  }
  return balancesOf(database, scope, scopedIds)
    .rows()
    .map((balance) => balance.product_business_id);
}

/** The only products that may come; undefined when any may. */
function resolveScopedIds(scope: InStockProductScope): readonly string[] | undefined {
  const { supplierProductIds, candidateProductBusinessIds } = scope;
  if (!candidateProductBusinessIds) return supplierProductIds ? [...supplierProductIds] : undefined;
  const candidates = [...new Set(candidateProductBusinessIds)];
  return supplierProductIds ? candidates.filter((id) => supplierProductIds.has(id)) : candidates;
}

function balancesOf(
  database: Database,
  { tenantId, shopId, filters, isOversold }: InStockProductScope,
  scopedIds: readonly string[] | undefined,
) {
  return database
    .collection(ProductInventoryBalance)
    .query(
      ...buildInStockProductBalanceClauses(tenantId, shopId, filters, isOversold),
      ...(scopedIds ? [oneOf('product_business_id', scopedIds)] : []),
    );
}

export function queryInStockProductBusinessIdsFromMovements(
  database: Database,
  { tenantId, shopId, filters, isOversold }: InStockProductScope,
  scopedIds?: readonly string[],
): readonly string[] {
  const stock = scopedIds
    ? queryProductNetStockFromMovementsBatch(database, tenantId, shopId, scopedIds)
    : queryAllProductNetStock(database, tenantId, shopId);
  const found = [...stock].flatMap(([id, quantity]) =>
    (isOversold ? quantity < 0 : quantity > 0) ? id : [],
  );
  return filterProductBusinessIdsByMetadata(database, tenantId, found, filters);
}

/** An entry for every product asked for. */
export function queryProductNetStockFromMovementsBatch(
  database: Database,
  tenantId: string,
  shopId: string,
  productBusinessIds: readonly string[],
): Map<string, number> {
  const skus = fetchSkusByProductBusinessIds(database, tenantId, productBusinessIds);
  const skuIds = skus.map((sku) => sku.business_id);
  const quantities = fetchSkuQuantitiesFromMovements(database, tenantId, shopId, skuIds);
  return addToProducts(new Map(productBusinessIds.map((id) => [id, 0])), skus, quantities);
}

function queryAllProductNetStock(database: Database, tenantId: string, shopId: string): Map<string, number> {
  const stocks = queryNonZeroFromMovements(database, tenantId, shopId);
  const quantities = new Map(stocks.map(({ skuBusinessId, quantity }) => [skuBusinessId, quantity]));
  const skus = fetchByTenantAndFieldChunks(
    database,
    ProductSku,
    tenantId,
    'business_id',
    [...quantities.keys()],
    [eq('is_latest', true), eq('is_deleted', false)],
  );
  return addToProducts(new Map(), skus, quantities);
}

function addToProducts(
  products: Map<string, number>,
  skus: readonly Pick<ProductSku['raw'], 'business_id' | 'product_business_id'>[],
  quantities: ReadonlyMap<string, number>,
): Map<string, number> {
  for (const { business_id, product_business_id } of skus) {
    const quantity = addQuantities(products.get(product_business_id) ?? 0, quantities.get(business_id) ?? 0);
    products.set(product_business_id, quantity);
  }
  return products;
}

export function queryInStockProductBrowsePage(
  database: Database,
  scope: InStockBrowseScope,
): InStockBrowsePage {
  const { tenantId, shopId, offset, limit } = scope;
  const scopedIds = resolveScopedIds(scope);
  if (!tenantId || !shopId || limit <= 0 || scopedIds?.length === 0) return EMPTY_IN_STOCK_BROWSE_PAGE;
  if (!fetchInventoryProjectionReadiness(database, tenantId).useProjectionTable) {
    return queryInStockProductBrowsePageFromMovements(database, scope);
  }
  const balances = balancesOf(database, scope, scopedIds)
    .with(sortBy('product_created_at', 'desc'), sortBy('product_business_id'), skip(offset), take(limit + 1))
    .rows();
  return toBrowsePage(
    balances.map((balance) => balance.product_business_id),
    limit,
  );
}

export function queryInStockProductBrowsePageFromMovements(
  database: Database,
  scope: InStockBrowseScope,
): InStockBrowsePage {
  const { tenantId, offset, limit } = scope;
  const scopedIds = resolveScopedIds(scope);
  const inStock = queryInStockProductBusinessIdsFromMovements(database, scope, scopedIds);
  const ordered = fetchProductsByBusinessIds(database, tenantId, inStock)
    .sort(
      (left, right) =>
        right.created_at - left.created_at || compareCodeUnits(left.business_id, right.business_id),
    )
    .map((product) => product.business_id);
  return toBrowsePage(ordered.slice(offset, offset + limit + 1), limit);
}

/** Takes one id more than the page, which tells whether another page follows. */
function toBrowsePage(ids: readonly string[], limit: number): InStockBrowsePage {
  const productBusinessIds = ids.slice(0, limit);
  return { productBusinessIds, consumedRows: productBusinessIds.length, hasMore: ids.length > limit };
}

/** The number of live products by category and status. Parameter: the tenant. */
export const PRODUCT_FACET_CUBE_SQL = `SELECT category_id AS categoryId, status, COUNT(*) AS cnt
  FROM products
  WHERE tenant_id = ? AND is_latest = 1 AND is_deleted = 0
  GROUP BY category_id, status`;

/** The number of products in stock by category and status, while the balances are ready. Parameters: tenant, shop. */
export const IN_STOCK_FACET_CUBE_SQL = `SELECT category_id AS categoryId, status,
    COUNT(DISTINCT product_business_id) AS cnt
  FROM product_inventory_balances
  WHERE tenant_id = ? AND shop_id = ? AND total_quantity > 0
  GROUP BY category_id, status`;
