export * from './engine/index.ts';
export * from './generations.ts';
export * from './hints.ts';
export * from './inventory.ts';
export * from './partner-accounts.ts';
export * from './protocol/index.ts';
export { prepareStockCosts, readStockCostLedger } from './stock-costs.ts';
