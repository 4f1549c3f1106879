export * from './cursor.ts';
export * from './documents.ts';
export {
  type CustomerGoodsTradeMetrics,
  customerGoodsWeighedSummary,
  summarizeCustomerGoodsProductRows,
} from './metrics.ts';
export * from './products.ts';
