export * from './browse.ts';
export * from './cjk-recall.ts';
export * from './document-card.ts';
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
export * from './partner-sql.ts';
export * from './partners.ts';
export * from './prepare.ts';
export * from './product-search.ts';
export * from './request.ts';
export * from './sessions.ts';
export * from './shop-activity.ts';
export * from './text-query.ts';
export * from './timeline.ts';
export * from './timeline-sql.ts';
