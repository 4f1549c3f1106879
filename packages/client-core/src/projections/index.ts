export * from './engine/index.ts';
export * from './generations.ts';
export * from './hints.ts';
export * from './inventory.ts';
export * from './partner-accounts.ts';
export { prepareStockCosts, readStockCostLedger } from './stock-costs.ts';
export * from './up-to-date.ts';
