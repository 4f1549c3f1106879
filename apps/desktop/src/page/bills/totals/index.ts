export * from './payloads.ts';
export * from './submit-check.ts';
export * from './totals.ts';
