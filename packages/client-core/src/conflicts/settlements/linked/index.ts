export * from './auto-resolver.ts';
export * from './conflicts.ts';
export { type AllocationRow, fetchActiveUnsyncedLedgerRows, type SettledOrder } from './ledger.ts';
export * from './reversals.ts';
export { type LinkedSettlementRollbackTarget, planLinkedSettlementRollback } from './rollback.ts';
