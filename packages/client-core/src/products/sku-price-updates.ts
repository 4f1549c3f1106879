import type { MaybePrice } from '@marwinto/shared/pricing';
import type { SkuSpecNames } from '@marwinto/shared/sku';
import { type NamedSku, storedSpecNames } from '../sku-materialisation/index.ts';

/** Prices for one SKU. An absent price stays as it is, null clears it. */
export interface SkuPriceUpdate extends SkuSpecNames {
  /** When absent, the colour and size name the SKU. */
  readonly skuBusinessId?: string | undefined;
  readonly retailPrice?: MaybePrice;
  readonly costPrice?: MaybePrice;
}

export type SkuPrices = Pick<SkuPriceUpdate, 'retailPrice' | 'costPrice'>;

export function findSkuForPriceUpdate(
  skus: readonly NamedSku[],
  { skuBusinessId, ...spec }: SkuPriceUpdate,
): NamedSku | undefined {
  if (skuBusinessId) return skus.find(({ sku }) => sku.business_id === skuBusinessId);
  const { colorName, sizeName } = storedSpecNames(spec);
  return skus.find((sku) => {
    const names = storedSpecNames(sku);
    return names.colorName === colorName && names.sizeName === sizeName;
  });
}

/** One set of prices for each SKU that is named, by its business id. Later ones win. */
export function normalizeSkuPriceUpdates(
  skus: readonly NamedSku[],
  updates: readonly SkuPriceUpdate[],
): Map<string, SkuPrices> {
  const prices = new Map<string, SkuPrices>();
  for (const update of updates) {
    const id = findSkuForPriceUpdate(skus, update)?.sku.business_id;
    if (id === undefined) continue;
    const earlier = prices.get(id);
    prices.set(id, {
      retailPrice: update.retailPrice === undefined ? earlier?.retailPrice : update.retailPrice,
      costPrice: update.costPrice === undefined ? earlier?.costPrice : update.costPrice,
    });
  }
  return prices;
}
