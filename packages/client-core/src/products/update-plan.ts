import {
  areCatalogPricesEqual,
  buildSkuPriceSummary,
  type MaybePrice,
  type PriceKind,
} from '@marwinto/shared/pricing';
import type { SpecMode } from '@marwinto/shared/sku';
import type { SkuRow } from '../sku-materialisation/index.ts';
import type { SkuHeadUpdates } from './heads.ts';
import type { SkuPrices } from './sku-price-updates.ts';

/** Whether the SKUs follow a new price of their product. */
export interface ProductUpdatePricingPolicy {
  readonly retailCascade?: 'never' | 'when_uniform' | undefined;
  readonly costCascade?: 'never' | 'when_uniform' | 'single_spec_only' | undefined;
}

export interface SkuUpdatesInput {
  readonly skus: readonly SkuRow[];
  readonly specMode: SpecMode;
  /** The product's own new prices. */
  readonly productPrices: SkuPrices;
  /** Prices given for single SKUs, by their business ids. */
  readonly skuPrices: ReadonlyMap<string, SkuPrices>;
  /** The codes of the SKUs after a rename, by their business ids. */
  readonly nextSkuCodes: ReadonlyMap<string, string>;
  readonly pricingPolicy: Required<ProductUpdatePricingPolicy>;
}

/** By default the SKUs follow, unless the user has priced some of them in the same edit. */
export function resolveProductUpdatePricingPolicy(
  policy: ProductUpdatePricingPolicy | undefined,
  { specMode, skuPriceUpdatesCount }: { readonly specMode: SpecMode; readonly skuPriceUpdatesCount: number },
): Required<ProductUpdatePricingPolicy> {
  const follows = skuPriceUpdatesCount === 0;
  return {
    retailCascade: policy?.retailCascade ?? (follows ? 'when_uniform' : 'never'),
    costCascade: policy?.costCascade ?? (follows && specMode === 'single' ? 'single_spec_only' : 'never'),
  };
}

/** The changes of the SKUs of an edited product, all those of one SKU together. */
export function planSkuUpdates(input: SkuUpdatesInput): Map<string, SkuHeadUpdates> {
  const { skus, skuPrices, nextSkuCodes } = input;
  const cascaded = cascadingPricesOf(input);
  const plan = new Map<string, SkuHeadUpdates>();
  for (const sku of skus) {
    const id = sku.business_id;
    const nextCode = nextSkuCodes.get(id);
    const own = changedPrices(sku, skuPrices.get(id));
    const keepsOwnPrices = Object.keys(own).length > 0 && nextCode === undefined;
    const updates = {
      ...(nextCode !== undefined && { sku: nextCode }),
      ...own,
      ...(keepsOwnPrices ? {} : changedPrices(sku, cascaded)),
    };
    if (Object.keys(updates).length > 0) plan.set(id, updates);
  }
  return plan;
}

/** SKUs that are priced apart from each other keep their prices. */
function cascadingPricesOf(input: SkuUpdatesInput): SkuPrices {
  const { specMode, skus, productPrices, pricingPolicy } = input;
  const { retailCascade, costCascade } = pricingPolicy;
  const isOnlySku = specMode === 'single' && skus.length === 1;
  const retailFollows = retailCascade !== 'never' && isUniform(input, 'retail');
  const costFollows = costCascade !== 'never' && (isOnlySku || isUniform(input, 'cost'));
  const { retailPrice, costPrice } = productPrices;
  return {
    // SKUs with colours and sizes keep their price when the product's is cleared. An only SKU has no other price.
    retailPrice: retailFollows ? (isOnlySku ? retailPrice : (retailPrice ?? undefined)) : undefined,
    costPrice: costFollows ? (costPrice ?? undefined) : undefined,
  };
}

function isUniform({ skus, skuPrices }: SkuUpdatesInput, kind: PriceKind): boolean {
  const prices = skus.map((sku) => ({
    skuBusinessId: sku.business_id,
    retailPrice: skuPrices.get(sku.business_id)?.retailPrice ?? sku.retail_price,
    costPrice: skuPrices.get(sku.business_id)?.costPrice ?? sku.cost_price,
  }));
  return buildSkuPriceSummary(prices, kind).shape === 'uniform';
}

function changedPrices(sku: SkuRow, { retailPrice, costPrice }: SkuPrices = {}): SkuHeadUpdates {
  return {
    ...(isChanged(sku.retail_price, retailPrice) && { retailPrice }),
    ...(isChanged(sku.cost_price, costPrice) && { costPrice }),
  };
}

function isChanged(current: number | null, next: MaybePrice): next is number | null {
  return next !== undefined && !areCatalogPricesEqual(current, next);
}
