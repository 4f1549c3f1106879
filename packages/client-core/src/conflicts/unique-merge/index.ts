export { handleMergeConflicts, type MergeResult } from './merge.ts';
export { type MergeConflict, partitionLocalOpeningArFlows } from './read.ts';
