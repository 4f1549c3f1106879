import { isSameColorName } from '@marwinto/shared/naming';
import {
  firstPriced,
  type MaybePrice,
  resolveCatalogCostUnitPrice,
  resolveSupplierHistoryUnitPrice,
  unitPriceFrom,
  unitPriceValue,
} from '@marwinto/shared/pricing';
import { cleanAttributeName } from '@marwinto/shared/sku';
import type { ProductSearchItem, ProductSearchSku } from './enrichment/index.ts';

type OptionalName = string | null | undefined;

interface NamedSpec {
  readonly colorName?: OptionalName;
  readonly sizeName?: OptionalName;
}

/** The fields of a search hit that tell its prices. */
export type PricedSearchHit = Pick<
  ProductSearchItem,
  'costPrice' | 'supplierId' | 'supplierPrice' | 'allSuppliers'
> & { readonly skus?: readonly Pick<ProductSearchSku, 'id' | 'costPrice' | 'supplierPrice'>[] };

export interface PurchasePriceRequest {
  readonly hit: PricedSearchHit;
  readonly explicitUnitPrice?: MaybePrice;
  readonly preferredSupplierId?: OptionalName;
  /** The price that was last paid to that supplier. */
  readonly lastDealPrice?: MaybePrice;
  /** The SKU that the purchase is about. */
  readonly skuBusinessId?: OptionalName;
}

const cleanName = (name: OptionalName): string => cleanAttributeName(name ?? '');

/** Colours may be named loosely, 红 for 红色. Sizes never. */
export function matchByAttributeNames<Candidate extends NamedSpec>(
  candidates: readonly Candidate[],
  colorName?: OptionalName,
  sizeName?: OptionalName,
): Candidate | undefined {
  const color = cleanName(colorName);
  const size = cleanName(sizeName);
  const ofSize = candidates.filter((candidate) => size === '' || cleanName(candidate.sizeName) === size);
  if (color === '') return ofSize[0];
  return (
    ofSize.find((candidate) => cleanName(candidate.colorName) === color) ??
    ofSize.find((candidate) => isSameColorName(cleanName(candidate.colorName), color))
  );
}

export function findSkuBusinessIdByAttributeNames(
  skus: readonly (NamedSpec & { readonly id: string })[],
  colorName?: OptionalName,
  sizeName?: OptionalName,
): string | undefined {
  const isUnnamed = cleanName(colorName) === '' && cleanName(sizeName) === '';
  if (isUnnamed) return skus.length === 1 ? skus[0]?.id : undefined;
  return matchByAttributeNames(skus, colorName, sizeName)?.id;
}

export function resolveSearchProductSpuRegisteredSupplierPrice(
  hit: PricedSearchHit,
  preferredSupplierId: OptionalName,
): number | undefined {
  if (!preferredSupplierId) return undefined;
  const listed = hit.allSuppliers?.find(({ id }) => id === preferredSupplierId)?.price;
  return listed ?? (hit.supplierId === preferredSupplierId ? hit.supplierPrice : undefined);
}

export function resolveSearchProductSupplierHistoryPrice(request: PurchasePriceRequest): number | undefined {
  const { hit, preferredSupplierId, lastDealPrice } = request;
  if (!preferredSupplierId) return unitPriceValue(unitPriceFrom(lastDealPrice));
  return unitPriceValue(
    resolveSupplierHistoryUnitPrice({
      lastDeal: lastDealPrice,
      skuRegistered: findSkuByContext(request)?.supplierPrice,
      spuRegistered: resolveSearchProductSpuRegisteredSupplierPrice(hit, preferredSupplierId),
    }),
  );
}

/** The purchase price of a hit: the one agreed now, else what the supplier took before, else the catalogue's cost. */
export function resolveSearchProductPurchasePrice(request: PurchasePriceRequest): number | undefined {
  const price = firstPriced(
    unitPriceFrom(request.explicitUnitPrice),
    unitPriceFrom(resolveSearchProductSupplierHistoryPrice(request)),
    resolveCatalogCostUnitPrice({
      sku: findSkuByContext(request) ?? null,
      productCostPrice: request.hit.costPrice,
    }),
  );
  return unitPriceValue(price);
}

function findSkuByContext({ hit, skuBusinessId }: PurchasePriceRequest) {
  return skuBusinessId ? hit.skus?.find(({ id }) => id === skuBusinessId) : undefined;
}
