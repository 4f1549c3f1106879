export * from './admin/index.ts';
export {
  ProductAggregate,
  type ProductAggregateDependencies,
  type SupplierOfProduct,
} from './aggregate.ts';
export { ProductCategoryPolicyService } from './category-policy.ts';
export {
  findProductCodeConflict,
  ProductDraftUnitConflictError,
  suggestAlternativeProductCode,
} from './code-conflicts.ts';
export type { ProductCommandContext, ProductCommandResult } from './commands.ts';
export { type DeleteBlockedProduct, describeStockLeft } from './delete-precheck.ts';
export {
  type ProductCommand,
  ProductEditCommandService,
  type ProductEditCommandServiceDependencies,
} from './edit-service.ts';
export {
  type HeadVersion,
  prepareNextProductVersion,
  prepareNextSkuSupplierVersion,
  prepareNextSkuVersion,
  prepareNextSupplierVersion,
  type SkuHeadUpdates,
  type SpuPatch,
  type SupplierLinkUpdates,
} from './heads.ts';
export { buildInitStockMovementOps, type OpeningStock, type OpeningStockInput } from './opening-stock.ts';
export {
  type CatalogCreationContext,
  type MeasureDimensionsReader,
  type PreparedProducts,
  ProductCreationPipeline,
  type ProductCreationPipelineDependencies,
  type PurchaseCreationContext,
} from './product-creation.ts';
export {
  buildSupplierLinkQuotePayload,
  prepareSupplierLinkUpserts,
  type SupplierInput,
  type SupplierLinkQuote,
  supplierLinkQuoteChanged,
} from './supplier-links.ts';
export { fetchActiveProductUnitConversion, type PackConversionInput } from './unit-conversions.ts';
