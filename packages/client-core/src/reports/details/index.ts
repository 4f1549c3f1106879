export * from './purchased-skus.ts';
export * from './returned-goods.ts';
export * from './sales-orders.ts';
export { getSlowMovingSkuSalesDetails } from './slow-sku-sales.ts';
export {
  getProductSalesRanking,
  getSkuSalesDetails,
  type SkuRankingRow,
  type SkuSalesDetailItem,
} from './sold-skus.ts';
export * from './stock-documents.ts';
