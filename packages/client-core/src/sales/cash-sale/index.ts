export { type CashSaleRuntime, submitSale } from './commit.ts';
export * from './payload.ts';
export * from './status.ts';
