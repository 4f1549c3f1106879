export { type MergedIds, resolveIdentityMerge, tenantIdOf } from './identity-merge.ts';
export {
  type CausalityConflict,
  planRollbackThenUpsert,
  resolveProductHeadServerWins,
  type ServerHead,
  serverHeadsIn,
} from './server-head.ts';
export { serverHeadsOf } from './server-record.ts';
export * from './server-wins.ts';
export * from './sku-merges.ts';
