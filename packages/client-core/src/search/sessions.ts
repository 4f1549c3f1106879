import { PRODUCT_SEARCH_RANK_SCHEMA_VERSION } from '@marwinto/shared/product-identity';
import { isNonBlankText, isRecord } from '@marwinto/shared/text';

/** How a search computes its list once and hands it out page by page. */

export const MAX_SESSIONS = 8;
export const DEFAULT_SEARCH_SCENE = 'selection';
export const DEFAULT_INPUT_SOURCE = 'keyboard';

export type SearchPipelineMode = 'rank_keyword' | 'browse' | 'browse_stock';
export type SearchSessionMode = SearchPipelineMode | 'list_by_supplier';

/** The options that tell one list from another. The size of a page doesn't. */
export interface SearchSessionOptions {
  readonly keyword?: string | undefined;
  readonly shopId?: string | undefined;
  readonly supplierId?: string | undefined;
  readonly searchScene?: string | undefined;
  readonly inputSource?: string | undefined;
  readonly preferredSupplierId?: string | undefined;
  readonly sortBy?: string | undefined;
}

export interface SearchSessionFilters {
  readonly categoryId?: string | undefined;
  readonly categoryIds?: readonly string[] | undefined;
  readonly supplierId?: string | undefined;
  readonly productBusinessIds?: readonly string[] | undefined;
  readonly status?: string | undefined;
  readonly onlyWithStock?: boolean | undefined;
  /** Goods that aren't on sale any more are found too, as long as the shop has some. */
  readonly withRemainders?: boolean | undefined;
  readonly includeSupplierInfo?: boolean | undefined;
  readonly browseAll?: boolean | undefined;
  readonly customFilter?: unknown;
}

export interface SearchRankingSnapshot {
  /** The time that the ranking takes for now, on every page. */
  readonly nowMs: number;
  readonly rankSchemaVersion: number;
  readonly scene: string;
  readonly inputSource: string;
}

export interface ProductSearchSession {
  readonly sessionKey: string;
  readonly mode: SearchSessionMode;
  readonly rankingSnapshot?: SearchRankingSnapshot | undefined;
  readonly orderedBusinessIds: readonly string[];
  readonly createdAtMs: number;
}

export interface ParsedSearchCursor {
  readonly offset: number;
  readonly snapshot?: SearchRankingSnapshot | undefined;
  readonly emittedKeys: readonly string[];
}

/** Undefined for a request that names nothing to search or browse. */
export function resolveSearchPipelineMode(
  { keyword = '' }: SearchSessionOptions,
  filters: SearchSessionFilters = {},
): SearchPipelineMode | undefined {
  if (keyword.trim() !== '') return 'rank_keyword';
  if (!filters.categoryId && !filters.supplierId && !filters.browseAll) return undefined;
  return filters.onlyWithStock ? 'browse_stock' : 'browse';
}

export function buildCursorKey(
  keyword: string,
  shopId: string | undefined,
  optionsSupplierId: string | undefined,
  filters: SearchSessionFilters = {},
): string {
  return JSON.stringify(cursorKeyMembers(keyword, shopId, optionsSupplierId, filters));
}

function cursorKeyMembers(
  keyword: string,
  shopId = '',
  optionsSupplierId = '',
  filters: SearchSessionFilters = {},
) {
  return {
    keyword: keyword.trim(),
    shopId,
    supplierId: filters.supplierId || optionsSupplierId,
    productBusinessIds: (filters.productBusinessIds ?? []).toSorted(),
    categoryIds: (filters.categoryIds ?? []).toSorted(),
    categoryId: filters.categoryId ?? '',
    onlyWithStock: filters.onlyWithStock === true,
    ...(filters.withRemainders && { withRemainders: true }),
    includeSupplierInfo: filters.includeSupplierInfo === true,
    browseAll: filters.browseAll === true,
    status: filters.status ?? '',
    hasCustomFilter: typeof filters.customFilter === 'function',
  };
}

export function buildListBySupplierSessionKey(supplierId = '', shopId = '', keyword = ''): string {
  return JSON.stringify({ mode: 'list_by_supplier', supplierId, shopId, keyword: keyword.trim() });
}

export function buildSearchSessionKey(
  mode: SearchSessionMode,
  options: SearchSessionOptions,
  filters: SearchSessionFilters = {},
): string {
  const { keyword = '', shopId, supplierId } = options;
  if (mode === 'list_by_supplier') return buildListBySupplierSessionKey(supplierId, shopId, keyword);
  return JSON.stringify({
    ...cursorKeyMembers(mode === 'rank_keyword' ? keyword : '', shopId, supplierId, filters),
    mode,
    searchScene: options.searchScene ?? DEFAULT_SEARCH_SCENE,
    inputSource: options.inputSource ?? DEFAULT_INPUT_SOURCE,
    preferredSupplierId: options.preferredSupplierId ?? '',
    sortBy: options.sortBy ?? '',
  });
}

export function createSearchRankingSnapshot(scene: string, inputSource: string): SearchRankingSnapshot {
  return { nowMs: Date.now(), rankSchemaVersion: PRODUCT_SEARCH_RANK_SCHEMA_VERSION, scene, inputSource };
}

export const emptyParsedCursor: ParsedSearchCursor = { offset: 0, emittedKeys: [] };

/** A cursor of another request, or no cursor at all, starts at the beginning. */
export function parseSearchCursor(
  cursor: string | null | undefined,
  expectedKey: string,
): ParsedSearchCursor {
  const parsed = parseJson(cursor);
  if (!isRecord(parsed) || parsed.key !== expectedKey || (parsed.v !== 1 && parsed.v !== 2)) {
    return emptyParsedCursor;
  }
  const { offset, emittedKeys } = parsed;
  return {
    offset: typeof offset === 'number' && offset >= 0 ? offset : 0,
    snapshot: parsed.v === 2 ? parseRankingSnapshot(parsed) : undefined,
    emittedKeys: Array.isArray(emittedKeys) ? emittedKeys.filter((key) => typeof key === 'string') : [],
  };
}

function parseJson(text: string | null | undefined): unknown {
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    // Callers hand back what they were given; anything else is no cursor.
    return undefined;
  }
}

export function parseRankingSnapshot(
  parsed: Readonly<Record<string, unknown>>,
): SearchRankingSnapshot | undefined {
  const { nowMs, rankSchemaVersion, scene, inputSource } = parsed;
  if (typeof nowMs !== 'number' || typeof rankSchemaVersion !== 'number') return undefined;
  if (!isNonBlankText(scene) || !isNonBlankText(inputSource)) return undefined;
  return { nowMs, rankSchemaVersion, scene, inputSource };
}

export function buildNextCursor(
  offset: number,
  key: string,
  snapshot?: SearchRankingSnapshot,
  emittedKeys: readonly string[] = [],
): string {
  if (!snapshot) return JSON.stringify({ v: 1, key, offset });
  const { nowMs, rankSchemaVersion, scene, inputSource } = snapshot;
  return JSON.stringify({ v: 2, key, offset, nowMs, rankSchemaVersion, scene, inputSource, emittedKeys });
}

export interface SearchPageSlice<Item> {
  readonly items: readonly Item[];
  readonly hasMore: boolean;
  readonly nextOffset: number;
  readonly emittedKeys: readonly string[];
}

export function paginateSlice<Item>(
  items: readonly Item[],
  offset: number,
  limit: number,
  priorEmittedKeys: readonly string[],
  toKey: (item: Item) => string,
): SearchPageSlice<Item> {
  const page = items.slice(offset, offset + limit);
  const nextOffset = offset + page.length;
  return {
    items: page,
    hasMore: nextOffset < items.length,
    nextOffset,
    emittedKeys: [...priorEmittedKeys, ...page.map(toKey)],
  };
}

export function paginateOrderedBusinessIds(
  ids: readonly string[],
  offset: number,
  limit: number,
  priorEmittedKeys: readonly string[],
): SearchPageSlice<string> {
  return paginateSlice(ids, offset, limit, priorEmittedKeys, (id) => id);
}

export function shouldReuseSearchSession(
  cursor: string | null | undefined,
  cachedSession: ProductSearchSession | undefined,
): cachedSession is ProductSearchSession {
  return Boolean(cursor) && cachedSession !== undefined;
}

/**
 * Keeps the last lists that were computed. A run begins a generation before its first read, so that of two runs for
 * the same list only the one that began last leaves its result here.
 */
export class ProductSearchSessionStore {
  /** The lists in the order in which their keys were first stored. */
  private readonly sessions = new Map<string, ProductSearchSession>();
  private readonly generations = new Map<string, number>();

  begin(key: string): number {
    const generation = (this.generations.get(key) ?? 0) + 1;
    this.generations.set(key, generation);
    return generation;
  }

  get(key: string): ProductSearchSession | undefined {
    return this.sessions.get(key);
  }

  commit(session: ProductSearchSession, generation: number): boolean {
    if (this.generations.get(session.sessionKey) !== generation) return false;
    this.sessions.set(session.sessionKey, session);
    for (const key of this.sessions.keys()) {
      if (this.sessions.size <= MAX_SESSIONS) break;
      this.sessions.delete(key);
      this.generations.delete(key);
    }
    return true;
  }

  discard(key: string, generation: number): boolean {
    if (this.generations.get(key) !== generation) return false;
    this.sessions.delete(key);
    return true;
  }

  delete(key: string): void {
    this.sessions.delete(key);
  }

  clear(): void {
    this.sessions.clear();
    this.generations.clear();
  }
}

/** The last version of each thing, in the order in which the things come up. */
export function deduplicateEvents<Record extends { readonly sequence?: number | null }>(
  records: readonly Record[],
  idField: string & keyof Record,
): Record[] {
  const byId = new Map<unknown, Record>();
  for (const record of records) {
    const known = byId.get(record[idField]);
    if (!known || (record.sequence ?? 0) > (known.sequence ?? 0)) byId.set(record[idField], record);
  }
  return [...byId.values()];
}
