export { type BackfillReconciliationResult, executePartnerBackfillReconciliation } from './backfill.ts';
export * from './carry-over.ts';
export * from './snapshot.ts';
export type { AllocatableSource, PartnerInShop } from './sources.ts';
