export { keepKnownPartnersApart } from './apart.ts';
export { handleMergeConflicts, type MergeResult } from './merge.ts';
export { isOpeningFlow, type MergeConflict, partitionLocalOpeningArFlows } from './read.ts';
