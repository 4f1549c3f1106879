import type { Database, RowOf } from '@marwinto/object-store';
import { buildProductSearchIntent } from '@marwinto/shared/product-identity';
import { matchesTextContains } from '@marwinto/shared/text';
import { BaseDomainService, type Product, type ProductSku } from '../database/index.ts';
import { BusinessReadContext, fetchProductsByBusinessIds, findDefaultSkuForProduct } from '../reads/index.ts';
import {
  canUsePagedBrowseQuery,
  fetchBrowseCreatedDescPage,
  fetchProductsByOrderedBusinessIds,
  fetchProductsForQueryScope,
  getSupplierProductBusinessIds,
  resolveBrowseStockOrderedBusinessIds,
  resolveProductQueryScope,
  resolveSupplierProductScope,
  toInStockProductQueryFilters,
} from './browse.ts';
import { createProductSearchContext, type ProductSearchContext } from './context.ts';
import {
  enrichWithSkuAndInventory,
  enrichWithSupplierInfo,
  type ProductSearchItem,
} from './enrichment/index.ts';
import { queryInStockProductBusinessIds } from './in-stock.ts';
import type { IndexedProduct } from './product-index/index.ts';
import { sortResults } from './ranking.ts';
import { resolveProductSearchIntentByCatalog, resolveProductSearchRecall } from './recall.ts';
import type { ProductSearchFilters, ProductSearchOptions, ProductSearchResult } from './request.ts';
import {
  buildListBySupplierSessionKey,
  buildNextCursor,
  buildSearchSessionKey,
  createSearchRankingSnapshot,
  DEFAULT_INPUT_SOURCE,
  DEFAULT_SEARCH_SCENE,
  emptyParsedCursor,
  type ProductSearchSession,
  ProductSearchSessionStore,
  paginateOrderedBusinessIds,
  parseSearchCursor,
  resolveSearchPipelineMode,
  type SearchRankingSnapshot,
  shouldReuseSearchSession,
} from './sessions.ts';

const EMPTY_PAGE: ProductSearchResult = { items: [], hasMore: false, nextCursor: null };
const DEFAULT_PAGE_SIZE = 50;
const DEFAULT_SUPPLIER_PAGE_SIZE = 100;

interface SearchRequest {
  readonly options: ProductSearchOptions;
  readonly filters: ProductSearchFilters;
  readonly sessionKey: string;
}

export interface ListBySupplierRequest {
  readonly supplierId: string;
  readonly shopId?: string | undefined;
  readonly keyword?: string | undefined;
  readonly limit?: number | undefined;
  readonly cursor?: string | null | undefined;
}

/**
 * Finds the products of a tenant. A list is computed once; the pages after the first are cut from it, and only the
 * products on a page are read whole.
 */
export class ProductSearchService extends BaseDomainService {
  readonly searchContext: ProductSearchContext;
  private readonly tenantId: string;
  private readonly reads: BusinessReadContext;
  private readonly sessions = new ProductSearchSessionStore();

  constructor(database: Database, tenantId: string, reads = new BusinessReadContext(database)) {
    super(database, 'ProductSearchService');
    this.tenantId = tenantId;
    this.reads = reads;
    this.searchContext = createProductSearchContext(database, tenantId);
  }

  async search(
    options: ProductSearchOptions,
    filters: ProductSearchFilters = {},
  ): Promise<ProductSearchResult> {
    const mode = resolveSearchPipelineMode(options, filters);
    if (!mode) return EMPTY_PAGE;
    const request = { options, filters, sessionKey: buildSearchSessionKey(mode, options, filters) };
    try {
      if (mode === 'rank_keyword' || !canUsePagedBrowseQuery(filters)) {
        return await this.searchRankWithSession(request);
      }
      return mode === 'browse' ? this.browse(request) : this.browseStock(request);
    } catch (error) {
      this.logger.error('Search error', { keyword: options.keyword, error });
      throw error;
    }
  }

  /** Gives only ids, for callers that read the products themselves: all that belongs to them is a thousand rows. */
  listNewestBusinessIds(filters: ProductSearchFilters, limit: number, shopId?: string): readonly string[] {
    const scope = resolveProductQueryScope(this.searchContext, { shopId }, filters);
    return fetchProductsForQueryScope(this.searchContext, scope)
      .slice(0, limit)
      .map(({ businessId }) => businessId);
  }

  /** Finds inactive products too, and adds their suppliers. */
  searchByBusinessIds(businessIds: readonly string[], shopId?: string): readonly ProductSearchItem[] {
    try {
      const products = fetchProductsByBusinessIds(this.database, this.tenantId, businessIds);
      return this.enrich(products, { shopId }, { includeSupplierInfo: true });
    } catch (error) {
      this.logger.error('searchByBusinessIds error', { count: businessIds.length, error });
      throw error;
    }
  }

  /** The products of a supplier, the scarcest first. */
  listBySupplier({
    supplierId,
    shopId,
    keyword = '',
    limit = DEFAULT_SUPPLIER_PAGE_SIZE,
    cursor = null,
  }: ListBySupplierRequest): ProductSearchResult {
    const sessionKey = buildListBySupplierSessionKey(supplierId, shopId, keyword);
    const request = { options: { keyword, shopId, limit, cursor }, filters: {}, sessionKey };
    try {
      return this.pageOfList(request, 'list_by_supplier', () => {
        const scope = resolveProductQueryScope(this.searchContext, { supplierId });
        const products = fetchProductsForQueryScope(this.searchContext, scope).filter(
          ({ code }) => keyword.trim() === '' || matchesTextContains(code, keyword),
        );
        return this.enrich(this.rowsOf(products), { shopId }, {})
          .toSorted(
            (left, right) =>
              left.inventory - right.inventory || left.productCode.localeCompare(right.productCode),
          )
          .map(({ productBusinessId }) => productBusinessId);
      });
    } catch (error) {
      this.logger.error('listBySupplier error', error);
      throw error;
    }
  }

  getDefaultSku(productBusinessId: string): RowOf<ProductSku> | null {
    try {
      return findDefaultSkuForProduct(this.database, this.tenantId, productBusinessId);
    } catch (error) {
      this.logger.error('Get default SKU error', error);
      return null;
    }
  }

  getSupplierProductBusinessIds(supplierId: string): ReadonlySet<string> {
    return getSupplierProductBusinessIds(this.searchContext, supplierId);
  }

  private async searchRankWithSession(request: SearchRequest): Promise<ProductSearchResult> {
    const { options, sessionKey } = request;
    const cached = this.sessions.get(sessionKey);
    if (shouldReuseSearchSession(options.cursor, cached)) return this.pageOf(cached, request);

    const generation = this.sessions.begin(sessionKey);
    const snapshot = createSearchRankingSnapshot(
      options.searchScene ?? DEFAULT_SEARCH_SCENE,
      options.inputSource ?? DEFAULT_INPUT_SOURCE,
    );
    const products = await this.runSearchPipeline(request, snapshot);
    const session: ProductSearchSession = {
      sessionKey,
      mode: 'rank_keyword',
      rankingSnapshot: snapshot,
      orderedBusinessIds: products.map(({ businessId }) => businessId),
      createdAtMs: Date.now(),
    };
    this.sessions.commit(session, generation);
    return this.firstPageOf(session, request);
  }

  private async runSearchPipeline(
    { options, filters }: SearchRequest,
    snapshot: SearchRankingSnapshot,
  ): Promise<readonly IndexedProduct[]> {
    const context = this.searchContext;
    const intent = await resolveProductSearchIntentByCatalog(
      context,
      buildProductSearchIntent(options.keyword),
    );
    const recalled = resolveProductSearchRecall(context, options, filters, intent);
    const offered = filters.onlyWithStock ? this.keepInStock(recalled, options, filters) : recalled;
    const ranked = await sortResults(context, this.reads, offered, { intent, options, snapshot });
    const { customFilter } = filters;
    if (!customFilter) return ranked;
    const items = this.enrich(this.rowsOf(ranked), options, filters);
    const accepted = new Set(items.filter(customFilter).map(({ productBusinessId }) => productBusinessId));
    return ranked.filter(({ businessId }) => accepted.has(businessId));
  }

  private keepInStock(
    products: readonly IndexedProduct[],
    options: ProductSearchOptions,
    filters: ProductSearchFilters,
  ): readonly IndexedProduct[] {
    const inStock = new Set(
      queryInStockProductBusinessIds(this.database, {
        tenantId: this.tenantId,
        shopId: options.shopId ?? '',
        filters: toInStockProductQueryFilters(filters),
        supplierProductIds: resolveSupplierProductScope(this.searchContext, options, filters),
        candidateProductBusinessIds: products.map(({ businessId }) => businessId),
      }),
    );
    return products.filter(({ businessId }) => inStock.has(businessId));
  }

  private browse({ options, filters, sessionKey }: SearchRequest): ProductSearchResult {
    const { offset } = parseSearchCursor(options.cursor, sessionKey);
    const { limit = DEFAULT_PAGE_SIZE } = options;
    const page = fetchBrowseCreatedDescPage(this.searchContext, options, filters, offset, limit);
    const items = this.enrich(page.products, options, filters);
    return toResult(items, page.hasMore, () => buildNextCursor(page.nextOffset, sessionKey));
  }

  private browseStock(request: SearchRequest): ProductSearchResult {
    const { options, filters } = request;
    return this.pageOfList(request, 'browse_stock', () =>
      resolveBrowseStockOrderedBusinessIds(this.database, {
        tenantId: this.tenantId,
        shopId: options.shopId ?? '',
        filters: toInStockProductQueryFilters(filters),
        supplierProductIds: resolveSupplierProductScope(this.searchContext, options, filters),
      }),
    );
  }

  private pageOfList(
    request: SearchRequest,
    mode: 'browse_stock' | 'list_by_supplier',
    list: () => readonly string[],
  ): ProductSearchResult {
    const { sessionKey } = request;
    const cached = this.sessions.get(sessionKey);
    if (shouldReuseSearchSession(request.options.cursor, cached)) return this.pageOf(cached, request);

    const generation = this.sessions.begin(sessionKey);
    const orderedBusinessIds = list();
    if (orderedBusinessIds.length === 0) {
      this.sessions.discard(sessionKey, generation);
      return EMPTY_PAGE;
    }
    const session = { sessionKey, mode, orderedBusinessIds, createdAtMs: Date.now() };
    this.sessions.commit(session, generation);
    return this.firstPageOf(session, request);
  }

  /** A new list starts at its beginning, whatever page of the old one was asked for. */
  private firstPageOf(session: ProductSearchSession, request: SearchRequest): ProductSearchResult {
    return this.pageOf(session, { ...request, options: { ...request.options, cursor: null } });
  }

  private pageOf(
    { sessionKey, orderedBusinessIds, rankingSnapshot }: ProductSearchSession,
    { options, filters }: SearchRequest,
  ): ProductSearchResult {
    const { limit = DEFAULT_PAGE_SIZE, cursor } = options;
    const { offset, emittedKeys } = cursor ? parseSearchCursor(cursor, sessionKey) : emptyParsedCursor;
    const slice = paginateOrderedBusinessIds(orderedBusinessIds, offset, limit, emittedKeys);
    const products = fetchProductsByOrderedBusinessIds(this.searchContext, slice.items);
    const items = this.enrich(products, options, filters);
    return toResult(items, slice.hasMore, () =>
      buildNextCursor(slice.nextOffset, sessionKey, rankingSnapshot, slice.emittedKeys),
    );
  }

  private rowsOf(products: readonly IndexedProduct[]): readonly RowOf<Product>[] {
    const ids = products.map(({ businessId }) => businessId);
    return fetchProductsByOrderedBusinessIds(this.searchContext, ids);
  }

  private enrich(
    products: readonly RowOf<Product>[],
    { shopId }: Pick<ProductSearchOptions, 'shopId'>,
    filters: ProductSearchFilters,
  ): readonly ProductSearchItem[] {
    const items = enrichWithSkuAndInventory(this.searchContext, products, shopId);
    return enrichWithSupplierInfo(this.searchContext, items, filters);
  }
}

/** A page of which nothing is left ends the list. */
function toResult(
  items: readonly ProductSearchItem[],
  hasMore: boolean,
  nextCursor: () => string,
): ProductSearchResult {
  if (items.length === 0) return EMPTY_PAGE;
  return { items, hasMore, nextCursor: hasMore ? nextCursor() : null };
}
