export { type MergedIds, resolveIdentityMerge, tenantIdOf } from './identity-merge.ts';
export {
  type CausalityConflict,
  planRefusalsThenUpsert,
  planRefusedProductRollback,
  planRollbackThenUpsert,
  resolveProductHeadServerWins,
  type ServerHead,
} from './server-head.ts';
export { serverHeadsOf } from './server-record.ts';
export * from './server-wins.ts';
export * from './sku-merges.ts';
