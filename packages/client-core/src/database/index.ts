export * from './counter-tables.ts';
export * from './domain-service.ts';
export * from './errors.ts';
export * from './local-storage.ts';
export * from './offline-policy.ts';
export * from './offline-rules.ts';
export * from './planner-statistics/index.ts';
export * from './post-commit-hooks.ts';
export { prepareMarkModelsAsSynced } from './prepared-models.ts';
export * from './projection-protocol/index.ts';
export * from './queries.ts';
export * from './recovery.ts';
export * from './schema/index.ts';
export * from './transaction.ts';
// `issueOfflineWritePermit` is left out, because only the offline policy may issue permits.
export {
  assertValidDbWriteAuthority,
  authorizeCancelSyncWrite,
  authorizeRequiredUserSyncWrite,
  authorizeSystemSyncWrite,
  authorizeUserSyncWrite,
  type DbWriteAuthority,
  type DbWriteMode,
  type OfflineWritePermit,
  type SyncWriteContext,
  type SystemWriteAuthority,
  type SystemWriteReason,
  type UserWriteAuthority,
  withUserWriteAuthorityShopId,
} from './write-authority.ts';
export * from './write-permissions.ts';
export * from './writer.ts';
