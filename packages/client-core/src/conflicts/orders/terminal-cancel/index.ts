export { isDocumentTerminalCancelCandidate, normalizeDocumentTerminalCancelConflict } from './accept.ts';
export { resolveDocumentTerminalCancelConflicts } from './auto-resolver.ts';
export { convergeDuplicateTerminalCancelReplays } from './replays.ts';
