export type { CartItem, MaterializationScene } from './cart-item.ts';
export { assertInventoryProductQuantity } from './inventory-units.ts';
export type { MaterializedItem } from './lines.ts';
export {
  type MaterializedSkus,
  type MaterializeSkuLinesParams,
  type MaterializeSkuParams,
  type SkuMaterializationContext,
  SkuMaterializer,
  type SkuMaterializerDependencies,
} from './materializer.ts';
export type { CreateSkuPriceResolver, NewSkuPrices, SkuCell } from './missing-skus.ts';
export { type SkuRefinementBreakdown, SkuRefinementService } from './refinement.ts';
export {
  type PreparedSkus,
  SkuCreationPipeline,
  type SkuOwner,
  type SkuRequest,
  suggestRetailPrice,
  takeFreeCode,
} from './sku-creation.ts';
export { fetchNamedSkus, fetchSkusByMaterializationKey, type NamedSku } from './sku-names.ts';
export {
  buildSkuMaterializationKey,
  DEFAULT_COLOR,
  DEFAULT_SIZE,
  DEFAULT_SPEC,
  requireSku,
  type SkuRow,
  storedSpecNames,
} from './sku-registry.ts';
