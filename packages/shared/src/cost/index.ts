export * from './line-cost.ts';
export * from './moving-average.ts';
export * from './opening-stock.ts';
