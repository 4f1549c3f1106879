export {
  billGoodsFilters,
  fetchProductsByOrderedBusinessIds,
  fetchProductsForQueryScope,
  getSupplierProductBusinessIds,
  type ProductQueryScope,
  productArchiveFilters,
  resolveProductQueryScope,
  shopGoodsFilters,
} from './browse.ts';
export * from './context.ts';
export * from './enrichment/index.ts';
export * from './hang-tag.ts';
export * from './hit-prices.ts';
export * from './partners.ts';
export { prepareProductSearch } from './prepare.ts';
export { type IndexedProduct, productIndexOf } from './product-index/index.ts';
export { type ListBySupplierRequest, ProductSearchService } from './product-search.ts';
export * from './request.ts';
export { type ProductShopActivity, ProductShopActivityRepository } from './shop-activity.ts';
