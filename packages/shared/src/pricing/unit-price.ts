import { fitsDecimalBounds } from '../money/decimal-bounds.ts';
import { formatAmountCompact } from '../money/display.ts';
import { unitPricesEqual } from '../money/quantity.ts';

export interface PricedUnitPrice {
  readonly kind: 'priced';
  /** Yuan per base unit; 0 and negative prices are prices. */
  readonly value: number;
}

export interface UnpricedUnitPrice {
  readonly kind: 'unpriced';
}

/** The outcome of a price chain: a missing price is never taken for a price of 0. */
export type UnitPrice = PricedUnitPrice | UnpricedUnitPrice;

export type PriceKind = 'retail' | 'cost';

export interface SkuPriceInput {
  readonly skuBusinessId: string;
  readonly retailPrice?: number | null;
  readonly costPrice?: number | null;
  /** The price registered for the SKU with a supplier. */
  readonly supplierPrice?: number | null;
}

/** "none" when there is nothing to compare. */
export type SkuPriceShape = 'none' | 'uniform' | 'mixed';

export interface PriceRangeSummary {
  readonly shape: SkuPriceShape;
  readonly uniformPrice?: number;
  readonly minPrice?: number;
  readonly maxPrice?: number;
}

export interface SkuPriceSummary extends PriceRangeSummary {
  readonly defaultSkuBusinessId?: string;
  readonly missingSkuBusinessId?: string;
}

export type MaybePrice = number | null | undefined;

type SkuPrices = Pick<SkuPriceInput, 'retailPrice' | 'costPrice'>;

export const UNPRICED: UnpricedUnitPrice = Object.freeze({ kind: 'unpriced' });

export function priced(value: number): PricedUnitPrice {
  if (!Number.isFinite(value)) throw new Error(`priced() requires a finite number, got ${value}`);
  return { kind: 'priced', value };
}

export function unitPriceFrom(value: unknown): UnitPrice {
  return isExplicitFiniteUnitPrice(value) ? { kind: 'priced', value } : UNPRICED;
}

export function isPriced(price: UnitPrice): price is PricedUnitPrice {
  return price.kind === 'priced';
}

export function unitPriceValue(price: UnitPrice): number | undefined {
  return isPriced(price) ? price.value : undefined;
}

export function unitPriceOrZeroForDisplay(price: UnitPrice): number {
  return unitPriceValue(price) ?? 0;
}

export function unitPriceOrZeroForWrite(price: UnitPrice): number {
  return unitPriceValue(price) ?? 0;
}

export function firstPriced(...candidates: readonly UnitPrice[]): UnitPrice {
  return candidates.find(isPriced) ?? UNPRICED;
}

/** Whether a raw value counts as a price at all. */
export function isExplicitFiniteUnitPrice(value: unknown): value is number {
  return Number.isFinite(value);
}

/** Whether a raw value may be written to a stored price. */
export function isWritableUnitPrice(value: unknown): value is number {
  return isExplicitFiniteUnitPrice(value) && value >= 0 && fitsDecimalBounds(value, 19, 8);
}

export function readExplicitPrice(value: unknown): number | undefined {
  return isExplicitFiniteUnitPrice(value) ? value : undefined;
}

export function normalizePersistedCatalogPrice(value: unknown): number | null {
  return readExplicitPrice(value) ?? null;
}

/** A stored 0 means no price: goods saved without one have it, and free goods are priced on the bill. */
export function catalogPriceOnFile(price: MaybePrice): number | null {
  return price || null;
}

export function resolveCreateCostPrice(value: unknown): number {
  return readExplicitPrice(value) ?? 0;
}

export function firstExplicitCatalogPrice(...values: readonly unknown[]): number | null {
  return values.find(isExplicitFiniteUnitPrice) ?? null;
}

/** The SKU's own price, or else that of its product. */
export function skuPriceOnFile(skuPrice: MaybePrice, productPrice: MaybePrice): number | null {
  return catalogPriceOnFile(skuPrice) ?? catalogPriceOnFile(productPrice);
}

/** Equality at eight decimals; two missing prices are equal. */
export function areCatalogPricesEqual(left: unknown, right: unknown): boolean {
  const leftPrice = readExplicitPrice(left);
  const rightPrice = readExplicitPrice(right);
  if (leftPrice === undefined || rightPrice === undefined) return leftPrice === rightPrice;
  return unitPricesEqual(leftPrice, rightPrice);
}

export function readSkuPrice(sku: SkuPrices | null | undefined, kind: PriceKind): number | undefined {
  return readExplicitPrice(kind === 'retail' ? sku?.retailPrice : sku?.costPrice);
}

const COST_PRICED_SCENES: ReadonlySet<string> = new Set(['purchase', 'purchaseReturn', 'inventoryCheck']);

export function resolvePriceKindForCartScene(scene: string): PriceKind {
  return COST_PRICED_SCENES.has(scene) ? 'cost' : 'retail';
}

export function resolveSkuDefaultUnitPrice(params: {
  readonly kind: PriceKind;
  readonly explicitUnitPrice?: MaybePrice;
  readonly sku?: SkuPrices | null;
  readonly productRetailPrice?: MaybePrice;
  readonly productCostPrice?: MaybePrice;
}): UnitPrice {
  const { kind, explicitUnitPrice, sku, productRetailPrice, productCostPrice } = params;
  const productPrice = kind === 'retail' ? productRetailPrice : productCostPrice;
  return unitPriceFrom(firstExplicitCatalogPrice(explicitUnitPrice, readSkuPrice(sku, kind), productPrice));
}

export function resolveRetailUnitPrice(input: {
  readonly explicitUnitPrice?: MaybePrice;
  readonly sku?: SkuPrices | null;
  readonly productRetailPrice?: MaybePrice;
}): UnitPrice {
  return resolveSkuDefaultUnitPrice({ ...input, kind: 'retail' });
}

export function resolveCatalogCostUnitPrice(input: {
  readonly explicitUnitPrice?: MaybePrice;
  readonly sku?: SkuPrices | null;
  readonly productCostPrice?: MaybePrice;
}): UnitPrice {
  return resolveSkuDefaultUnitPrice({ ...input, kind: 'cost' });
}

export function resolveSupplierHistoryUnitPrice(input: {
  readonly lastDeal?: MaybePrice;
  readonly skuRegistered?: MaybePrice;
  readonly spuRegistered?: MaybePrice;
}): UnitPrice {
  return unitPriceFrom(firstExplicitCatalogPrice(input.lastDeal, input.skuRegistered, input.spuRegistered));
}

/** The shape and range of some prices; prices that are equal at eight decimals are uniform. */
export function summarizePrices(prices: readonly number[]): PriceRangeSummary {
  if (prices.length === 0) return { shape: 'none' };
  let minPrice = Number.POSITIVE_INFINITY;
  let maxPrice = Number.NEGATIVE_INFINITY;
  for (const price of prices) {
    if (price < minPrice) minPrice = price;
    if (price > maxPrice) maxPrice = price;
  }
  return unitPricesEqual(minPrice, maxPrice)
    ? { shape: 'uniform', uniformPrice: minPrice, minPrice, maxPrice }
    : { shape: 'mixed', minPrice, maxPrice };
}

/** A product's own price never stands in here: one SKU without a price leaves nothing to summarise. */
export function buildPriceSummary(
  skus: readonly SkuPriceInput[],
  kind: PriceKind,
  options: { readonly includeSupplier?: boolean } = {},
): SkuPriceSummary {
  const readsSupplier = kind !== 'retail' && options.includeSupplier;
  const prices: number[] = [];
  for (const sku of skus) {
    const supplierPrice = readsSupplier ? readExplicitPrice(sku.supplierPrice) : undefined;
    const price = supplierPrice ?? readSkuPrice(sku, kind);
    if (price === undefined) {
      const { skuBusinessId } = sku;
      return { shape: 'none', defaultSkuBusinessId: skuBusinessId, missingSkuBusinessId: skuBusinessId };
    }
    prices.push(price);
  }
  const [first] = skus;
  return { ...summarizePrices(prices), ...(first && { defaultSkuBusinessId: first.skuBusinessId }) };
}

export function buildSkuPriceSummary(skus: readonly SkuPriceInput[], kind: PriceKind): SkuPriceSummary {
  return buildPriceSummary(skus, kind);
}

export function formatSkuPriceRangeLabel(
  summary: PriceRangeSummary,
  _kind?: PriceKind,
  formatPrice: (price: number) => string = formatAmountCompact,
): string | null {
  const { shape, uniformPrice, minPrice, maxPrice } = summary;
  if (shape === 'uniform' && uniformPrice !== undefined) return `¥${formatPrice(uniformPrice)}`;
  if (shape === 'mixed' && minPrice !== undefined && maxPrice !== undefined) {
    return `¥${formatPrice(minPrice)}-${formatPrice(maxPrice)}`;
  }
  return null;
}

/** A price of 0 entered on a matrix cell is a price. */
export function allowsExplicitZeroAllocationUnitPrice(_kind: PriceKind): boolean {
  return true;
}

export function shouldRejectAllocationUnitPriceWrite(price: unknown, _kind: PriceKind): boolean {
  return !isWritableUnitPrice(price);
}
