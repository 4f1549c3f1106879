export * from './finance-overview.ts';
export * from './sales-overview.ts';
