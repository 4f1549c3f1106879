export * from './purge.ts';
export { fetchRowLevelPurgeRecords, resolveConflictPurgeScope } from './scope.ts';
