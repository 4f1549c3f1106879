export * from './attributes.ts';
export {
  appendMissingCustomerTagCreates,
  parseCustomerTagNames,
  resolveMissingCustomerTagDefinitions,
  serializeCustomerTagNames,
} from './customer-tags.ts';
export * from './dictionaries.ts';
export { findActiveByName, getMaxSortOrder } from './named-rows.ts';
export * from './operation-log.ts';
export { type MasterDataFields, MasterDataService, type MasterDataWriteContext } from './service.ts';
export * from './stock-guard.ts';
