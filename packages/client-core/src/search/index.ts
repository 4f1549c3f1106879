export {
  fetchProductsByOrderedBusinessIds,
  fetchProductsForQueryScope,
  getSupplierProductBusinessIds,
  type ProductQueryScope,
  productArchiveFilters,
  resolveProductQueryScope,
} from './browse.ts';
export type { DocumentCardData } from './document-card.ts';
export * from './enrichment/index.ts';
export * from './hang-tag.ts';
export * from './hit-prices.ts';
export {
  type PartnerRecord,
  partnerMatchesTags,
  sortPartnersByDebtDesc,
  sortPartnersForPicker,
} from './partner-order.ts';
export { type PartnerKeywordOptions, searchPartnersByKeyword } from './partner-recall.ts';
export { PARTNER_TYPE, type PartnerEntity, type PartnerListSortMode } from './partner-sql.ts';
export * from './partners.ts';
export { prepareProductSearch } from './prepare.ts';
export type { IndexedProduct } from './product-index/index.ts';
export { type ListBySupplierRequest, ProductSearchService } from './product-search.ts';
export * from './request.ts';
export { type ProductShopActivity, ProductShopActivityRepository } from './shop-activity.ts';
export { buildTextContainsClause, PinyinService, QueryBuilder, SEARCH_CONFIGS } from './text-query.ts';
export * from './timeline.ts';
export {
  buildDocumentTimelineQuery,
  DOCUMENT_TABLES,
  type DocumentTimelineAnchor,
  type DocumentTimelineOptions,
  type DocumentTimelineQuery,
} from './timeline-sql.ts';
