export * from './item.ts';
export { enrichWithSkuAndInventory } from './skus-and-stock.ts';
export { attachOcrComparisonPrice, enrichWithSupplierInfo } from './suppliers.ts';
