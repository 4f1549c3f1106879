import {
  buildProductSearchRankingCache,
  compareUnifiedProductSearchResults,
  type ProductSearchIntent,
  type ProductSearchRankable,
  type ProductSearchRankingSignals,
  type ProductSearchScene,
} from '@marwinto/shared/product-identity';
import type { BusinessReadContext } from '../reads/index.ts';
import { getSupplierProductBusinessIds } from './browse.ts';
import type { ProductSearchContext } from './context.ts';
import { compareIndexedByCreatedDesc, type IndexedProduct } from './product-index/index.ts';
import type { ProductSearchOptions } from './request.ts';
import type { SearchRankingSnapshot } from './sessions.ts';
import { ProductShopActivityRepository } from './shop-activity.ts';

export interface SortResultsRequest {
  readonly intent: ProductSearchIntent;
  readonly options: Pick<ProductSearchOptions, 'shopId' | 'sortBy' | 'preferredSupplierId'>;
  readonly snapshot: Pick<SearchRankingSnapshot, 'nowMs' | 'scene'>;
}

/** Sorts products that fit the keyword equally by what moves in the shop. */
export async function sortResults(
  context: ProductSearchContext,
  reads: BusinessReadContext,
  products: readonly IndexedProduct[],
  { intent, options, snapshot }: SortResultsRequest,
): Promise<readonly IndexedProduct[]> {
  const { shopId, sortBy, preferredSupplierId } = options;
  const { nowMs, scene } = snapshot;
  const hasKeyword = intent.rawKeyword !== '';
  if (!hasKeyword && sortBy === 'createdDesc') return products.toSorted(compareIndexedByCreatedDesc);

  const ids = products.map(({ businessId }) => businessId);
  const activities =
    shopId && hasKeyword && ids.length > 0
      ? await new ProductShopActivityRepository(context.database, reads).readBySpu(
          context.tenantId,
          shopId,
          ids,
          nowMs,
        )
      : undefined;
  const preferred = preferredSupplierId
    ? getSupplierProductBusinessIds(context, preferredSupplierId)
    : undefined;
  return sortProductSearchResults(
    products,
    intent,
    scene as ProductSearchScene,
    ({ businessId, createdAt }) => ({
      ...activities?.get(businessId),
      createdAt,
      ...(preferred?.has(businessId) && { linkedToPreferredSupplier: true }),
    }),
    nowMs,
  );
}

export function sortProductSearchResults(
  products: readonly IndexedProduct[],
  intent: ProductSearchIntent,
  scene: ProductSearchScene,
  resolveSignals: (product: IndexedProduct) => ProductSearchRankingSignals | undefined,
  nowMs: number,
): readonly IndexedProduct[] {
  const entries = products.map((product) => ({
    product,
    rankable: toProductRankable(product, resolveSignals(product)),
  }));
  const rankables = entries.map(({ rankable }) => rankable);
  const cache = buildProductSearchRankingCache(rankables, intent, scene, nowMs);
  return entries
    .sort((left, right) =>
      compareUnifiedProductSearchResults(left.rankable, right.rankable, intent, scene, cache),
    )
    .map(({ product }) => product);
}

function toProductRankable(
  { id, businessId, code }: IndexedProduct,
  signals: ProductSearchRankingSignals | undefined,
): ProductSearchRankable {
  return { id, productBusinessId: businessId, productCode: code, signals };
}
