export * from './line-cost.ts';
export * from './moving-average.ts';
