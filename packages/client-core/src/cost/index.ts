export * from './fallback.ts';
export * from './moving-average.ts';
export * from './write-policy.ts';
