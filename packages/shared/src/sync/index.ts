export * from './conflict-archive.ts';
export * from './conflicts.ts';
export * from './endpoints.ts';
export * from './errors.ts';
export {
  formatFieldLengthMessage,
  type ReportFieldIssue,
  resolveSyncDecimalFieldValue,
  SYNC_DECIMAL_FIELD_ALIASES,
  SYNC_FIELD_DECIMAL_LIMITS,
  SYNC_FIELD_LABELS,
  SYNC_FIELD_MAX_LENGTHS,
  validateSyncRecordDecimalBounds,
  validateSyncRecordFieldLengths,
} from './field-limits.ts';
export * from './hints.ts';
export {
  buildSkuSupplierIdentityKey,
  collectIncomingSkuCodeUpdates,
  detectProductCodeIdentityPullConflict,
  detectProductSkuIdentityPullConflict,
  detectProductSkuSupplierIdentityPullConflict,
  ensureIncomingProductAggregateIndexes,
  indexRecordsByTrimmedField,
  isActiveIncomingSyncRecord,
  listActiveIncomingProductAggregateRows,
  readProductAggregateBusinessId,
  readSyncRecordField,
} from './identity-conflicts.ts';
export * from './messages.ts';
export * from './opening-balance-changes.ts';
export * from './payload.ts';
export * from './pull-cursor.ts';
export * from './pull-migration.ts';
export * from './record-schemas.ts';
export * from './retail-operations.ts';
export * from './snapshots.ts';
export * from './stored-row.ts';
export * from './table-contract.ts';
export * from './trace.ts';
