export { applyDbMutationPlanWithConflictRecording as applyOrderAggregatePlan } from '../../../sync/index.ts';
export * from './cancellations.ts';
export * from './collect.ts';
export * from './money.ts';
export { collectRecordsForBinding, fetchUnsyncedRecords, fetchUnsyncedTenantRecords } from './records.ts';
