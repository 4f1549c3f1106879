import type { ProductSearchItem } from './enrichment/index.ts';
import type { SearchSessionFilters, SearchSessionOptions } from './sessions.ts';

export interface ProductSearchOptions extends SearchSessionOptions {
  readonly keyword: string;
  /** The size of a page. */
  readonly limit?: number | undefined;
  /** The `nextCursor` of the page before. */
  readonly cursor?: string | null | undefined;
}

export interface ProductSearchFilters extends SearchSessionFilters {
  readonly customFilter?: ((item: ProductSearchItem) => boolean) | undefined;
}

export interface ProductSearchResult {
  readonly items: readonly ProductSearchItem[];
  readonly hasMore: boolean;
  readonly nextCursor: string | null;
}
