export * from './change-sets.ts';
export * from './helpers.ts';
export * from './pending-rows.ts';
export * from './performance.ts';
