export * from './actions.ts';
export type { SaleDetailScope } from './original-sale.ts';
