export * from './business-documents.ts';
export * from './goods-summary.ts';
export * from './product-ranking.ts';
export type { RankedProduct } from './purchased-products.ts';
export * from './sku-breakdown.ts';
