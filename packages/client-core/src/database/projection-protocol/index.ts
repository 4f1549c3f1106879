export * from './changed-scopes.ts';
export * from './invalidations.ts';
export * from './ledgers.ts';
export type { Pause } from './pause.ts';
export * from './receipts.ts';
export * from './specs.ts';
export * from './stored-scopes.ts';
export * from './write-context.ts';
