import { limitReached } from '../text/limits.ts';

/** How strictly a bill's scene creates the SKUs that its lines name but the catalogue lacks. */
export interface SceneMaterialization {
  /** At 0 a cell counted as zero becomes a SKU too, and the cells need not add up to the line's quantity. */
  readonly minQuantity: 0 | 1;
  /** A single-spec line with a locked quantity may still be split by colour and size. */
  readonly allowSingleSpecRefinement: boolean;
  /** Colours and sizes without a quantity don't hold the line back. */
  readonly allowUnallocatedCatalogEntries: boolean;
  readonly requiresPricedSubmitLines: boolean;
  /** Where a new SKU takes its cost from, if not from the shop's baseline for the product. */
  readonly newSkuCostSource?: 'lineUnitPrice' | 'lineUnitPriceIfPositive';
}

const PRICED_DOCUMENT: SceneMaterialization = {
  minQuantity: 1,
  allowSingleSpecRefinement: false,
  allowUnallocatedCatalogEntries: true,
  requiresPricedSubmitLines: true,
};

export const sceneMaterialization = {
  sales: { ...PRICED_DOCUMENT, allowSingleSpecRefinement: true },
  purchase: { ...PRICED_DOCUMENT, newSkuCostSource: 'lineUnitPrice' },
  purchaseReturn: PRICED_DOCUMENT,
  salesExchangeOut: PRICED_DOCUMENT,
  salesExchangeReturn: PRICED_DOCUMENT,
  inventoryCheck: {
    ...PRICED_DOCUMENT,
    minQuantity: 0,
    requiresPricedSubmitLines: false,
    newSkuCostSource: 'lineUnitPriceIfPositive',
  },
  inventoryTransfer: { ...PRICED_DOCUMENT, requiresPricedSubmitLines: false },
} as const satisfies Readonly<Record<string, SceneMaterialization>>;

/** The most colours times sizes that may be set up at once. */
export const MAX_MATRIX_SKU_COMBINATIONS = 200;

/** The most products on one sale. */
export const MAX_SALE_LINES = 100;
export const TOO_MANY_SALE_LINES = limitReached('一单', MAX_SALE_LINES, '款商品', '请分开开单');

const policiesByScene: ReadonlyMap<string, SceneMaterialization> = new Map(
  Object.entries(sceneMaterialization),
);

export function findSceneMaterialization(scene: string): SceneMaterialization | undefined {
  return policiesByScene.get(scene);
}

/** A line whose product is made together with the order. */
export function isDeferredProductSalesOrderItem(item: { readonly isNewProductDraft?: unknown }): boolean {
  return item.isNewProductDraft === true;
}
