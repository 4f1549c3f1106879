export * from './finance-overview.ts';
export * from './partner-goods.ts';
export * from './sales-overview.ts';
export * from './sums.ts';
