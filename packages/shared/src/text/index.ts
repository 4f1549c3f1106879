export * from './matching.ts';
export * from './retry.ts';
