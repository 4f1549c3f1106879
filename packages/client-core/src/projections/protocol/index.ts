export * from './changed-scopes.ts';
export * from './invalidations.ts';
export * from './receipts.ts';
export * from './specs.ts';
export * from './write-context.ts';
