import { type Database, eq, type RowOf } from '@marwinto/object-store';
import type { BillGoods } from '@marwinto/shared/bridge';
import { isOneOf } from '@marwinto/shared/text';
import { type Product, ProductSupplier } from '../database/index.ts';
import { fetchProductsByBusinessIds } from '../reads/index.ts';
import type { ProductSearchContext } from './context.ts';
import {
  type InStockProductScope,
  type ProductBrowseFilters,
  queryInStockProductBrowsePage,
  queryInStockProductBusinessIds,
  resolveCategoryIds,
} from './in-stock.ts';
import { type IndexedProduct, productIndexOf } from './product-index/index.ts';
import type { ProductSearchFilters, ProductSearchOptions } from './request.ts';
import { deduplicateEvents } from './sessions.ts';

type ProductRow = RowOf<Product>;

/** The products that a request's filters allow, whatever its keyword. */
export interface ProductQueryScope {
  readonly isEmpty: boolean;
  /** The products linked to the request's supplier; null when it names none. */
  readonly supplierProductIds: ReadonlySet<string> | null;
  readonly businessIdAllowlist: ReadonlySet<string> | null;
  readonly categoryIds: readonly string[];
  readonly status: string | undefined;
  readonly matches: (product: IndexedProduct) => boolean;
}

const emptyProductQueryScope: ProductQueryScope = {
  isEmpty: true,
  supplierProductIds: null,
  businessIdAllowlist: null,
  categoryIds: [],
  status: undefined,
  matches: () => false,
};

const ALL_PRODUCTS = 1_000_000_000;

export function resolveProductQueryScope(
  context: ProductSearchContext,
  options: Pick<ProductSearchOptions, 'supplierId' | 'shopId'>,
  filters: ProductSearchFilters = {},
): ProductQueryScope {
  const supplierProductIds = resolveSupplierProductScope(context, options, filters);
  const businessIdAllowlist = resolveAllowlist(supplierProductIds, filters.productBusinessIds);
  if (businessIdAllowlist?.size === 0) return emptyProductQueryScope;

  const { tenantId } = context;
  const status = filters.status || undefined;
  const categoryIds = resolveCategoryIds(filters);
  const categories = categoryIds.length > 0 ? new Set<string | null>(categoryIds) : null;
  const remainders = filters.withRemainders ? readRemainders(context, options.shopId) : undefined;
  return {
    isEmpty: false,
    supplierProductIds,
    businessIdAllowlist,
    categoryIds,
    status,
    matches: (product) =>
      product.tenantId === tenantId &&
      (status === undefined || product.status === status || remainders?.has(product.businessId) === true) &&
      (businessIdAllowlist === null || businessIdAllowlist.has(product.businessId)) &&
      (categories === null || categories.has(product.categoryId)),
  };
}

/** The goods off sale that the shop still has, or has oversold: they can still be sold, or must be counted. */
function readRemainders(
  { database, tenantId }: ProductSearchContext,
  shopId: string | undefined = '',
): ReadonlySet<string> {
  const scope = { tenantId, shopId, filters: { status: 'inactive' } };
  return new Set([
    ...queryInStockProductBusinessIds(database, scope),
    ...queryInStockProductBusinessIds(database, { ...scope, isOversold: true }),
  ]);
}

/** An empty list of wanted products allows none, unlike a missing one. */
function resolveAllowlist(
  supplierProductIds: ReadonlySet<string> | null,
  requestedIds: readonly string[] | undefined,
): ReadonlySet<string> | null {
  if (!requestedIds) return supplierProductIds;
  const requested = new Set(requestedIds.filter((id) => id !== ''));
  return supplierProductIds ? new Set([...supplierProductIds].filter((id) => requested.has(id))) : requested;
}

/** The products of the request's supplier; null when it names none. */
export function resolveSupplierProductScope(
  context: ProductSearchContext,
  options: Pick<ProductSearchOptions, 'supplierId'>,
  filters: ProductSearchFilters = {},
): ReadonlySet<string> | null {
  const supplierId = filters.supplierId || options.supplierId;
  return supplierId ? getSupplierProductBusinessIds(context, supplierId) : null;
}

export function getSupplierProductBusinessIds(
  context: ProductSearchContext,
  supplierId: string,
): ReadonlySet<string> {
  const links = context.tenantQuery(ProductSupplier, eq('supplier_id', supplierId)).rows();
  const ids = deduplicateEvents(links, 'product_business_id').map((link) => link.product_business_id);
  return new Set(ids.filter((id) => id !== ''));
}

/** All products of the scope, the newest first. */
export function fetchProductsForQueryScope(
  { database }: ProductSearchContext,
  scope: ProductQueryScope,
): readonly IndexedProduct[] {
  return scope.isEmpty ? [] : productIndexOf(database).newestFirst().filter(scope.matches);
}

export interface CreatedDescBrowsePage {
  readonly products: readonly ProductRow[];
  readonly nextOffset: number;
  readonly hasMore: boolean;
}

/** Paged lists carry no filter of the caller's own. */
export function canUsePagedBrowseQuery(filters: ProductSearchFilters = {}): boolean {
  return filters.customFilter === undefined;
}

export function fetchBrowseCreatedDescPage(
  context: ProductSearchContext,
  options: Pick<ProductSearchOptions, 'supplierId' | 'shopId'>,
  filters: ProductSearchFilters,
  offset: number,
  limit: number,
): CreatedDescBrowsePage {
  const scope = resolveProductQueryScope(context, options, filters);
  if (scope.isEmpty || limit <= 0) return { products: [], nextOffset: offset, hasMore: false };
  const ordered = fetchProductsForQueryScope(context, scope);
  const page = ordered.slice(offset, offset + limit);
  const nextOffset = offset + page.length;
  const ids = page.map(({ businessId }) => businessId);
  return {
    products: fetchProductsByOrderedBusinessIds(context, ids),
    nextOffset,
    hasMore: nextOffset < ordered.length,
  };
}

/** The live rows in the order of their ids. */
export function fetchProductsByOrderedBusinessIds(
  { database, tenantId }: ProductSearchContext,
  businessIds: readonly string[],
): ProductRow[] {
  const products = fetchProductsByBusinessIds(database, tenantId, businessIds);
  const byId = new Map(products.map((product) => [product.business_id, product]));
  return businessIds.flatMap((id) => byId.get(id) ?? []);
}

/** Every product in stock in the shop, the newest first. */
export function resolveBrowseStockOrderedBusinessIds(
  database: Database,
  request: InStockProductScope,
): readonly string[] {
  return queryInStockProductBrowsePage(database, { ...request, offset: 0, limit: ALL_PRODUCTS })
    .productBusinessIds;
}

export function toInStockProductQueryFilters(filters: ProductSearchFilters = {}): ProductBrowseFilters {
  const { status, categoryIds, categoryId } = filters;
  return { status, categoryIds, categoryId };
}

/** The goods that a shop may have. A user who may not see stock gets all, or the list would tell which are left. */
export function shopGoodsFilters(seesStock: boolean): ProductSearchFilters {
  return { browseAll: true, ...(seesStock && { status: 'active', withRemainders: true }) };
}

/** The goods that a bill may take. A user who may not see the stock can't filter by it. */
export function billGoodsFilters(
  seesStock: boolean,
  { onlyWithStock = false, withRemainders, withOffSale }: BillGoods = {},
): ProductSearchFilters {
  if (withOffSale) return { browseAll: true };
  if (withRemainders) return shopGoodsFilters(seesStock);
  return { status: 'active', browseAll: true, onlyWithStock: onlyWithStock && seesStock };
}

const PRODUCT_ARCHIVE_STATUSES = ['active', 'inactive'] as const;

export function productArchiveFilters(
  status: string | undefined,
  categoryIds: readonly string[] = [],
  onlyWithStock = false,
): ProductSearchFilters {
  return {
    browseAll: true,
    onlyWithStock,
    ...(isOneOf(PRODUCT_ARCHIVE_STATUSES, status) && { status }),
    ...(categoryIds.length > 0 && { categoryIds }),
  };
}
