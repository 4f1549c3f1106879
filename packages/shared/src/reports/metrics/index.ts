export * from './finance-overview.ts';
export * from './net-purchases.ts';
export * from './net-sales.ts';
export * from './partner-goods.ts';
export * from './sales-overview.ts';
export * from './sums.ts';
