export { type ResolveSyncConflictsResult, resolveSyncConflicts } from './run.ts';
