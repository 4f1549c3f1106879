export * from './change-notes.ts';
export { buildCjkTier3PinyinAnchors, type CjkTier3Adapter, rankCjkTier3Candidates } from './cjk-recall.ts';
export * from './formatted-phones.ts';
export { isVoiceSearch } from './input-source.ts';
export { preparePartnerNames } from './partner-names.ts';
export {
  fetchLiteralPartners,
  type PartnerKeywordOptions,
  recallPartnersForKeyword,
  searchPartnersByKeyword,
} from './partner-recall.ts';
export {
  buildPartnerListKpiSql,
  buildPartnerListPageSql,
  PARTNER_TYPE,
  type PartnerEntity,
  type PartnerListFilterOptions,
  type PartnerListPageOptions,
  type PartnerListSortMode,
} from './partner-sql.ts';
export * from './partner-tags.ts';
export {
  buildTextContainsClause,
  PinyinService,
  QueryBuilder,
  SEARCH_CONFIGS,
  typedPinyinOf,
} from './text-query.ts';
