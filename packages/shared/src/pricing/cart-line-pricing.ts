/*
 * Decides which of a cart line's candidate prices counts and derives unit prices and amounts from
 * it. Lines and matrix cells carry the same three layers, so both go through resolveActivePrice,
 * and every change to a layer ends in replacePriceLayer, which returns a new object and leaves its
 * input alone. For a matrix the cells' active prices are merged into one unit price by
 * resolveLineUnitPrice. Throughout, a missing price is kept apart from a price of 0, until a
 * display helper deliberately drops the difference.
 */
import { asCents, centsToYuan, lineAmount, lineAmountCents, safeDivide } from '../money/amount.ts';
import { normalizeZero } from '../money/decimal.ts';
import { mapCells } from '../sku/matrix-cells.ts';
import {
  calculateSkuStateQuantity,
  isMatrixSkuState,
  type MatrixSkuState,
  type SkuMatrixAllocation,
  type SkuState,
  type SpecMode,
} from '../sku/sku-state.ts';
import { asPiecePrice, displayUnitPrice, PIECE_PRICE_SCALE, type PiecePrice } from '../units/pack.ts';
import {
  isExplicitFiniteUnitPrice,
  isWritableUnitPrice,
  type MaybePrice,
  type PriceKind,
  priced,
  readExplicitPrice,
  resolveSkuDefaultUnitPrice,
  type SkuPriceInput,
  UNPRICED,
  type UnitPrice,
  unitPriceFrom,
  unitPriceOrZeroForDisplay,
  unitPriceValue,
} from './unit-price.ts';

/** The candidate piece prices of a line or of a matrix cell; an absent layer is not set. */
export interface CartLinePricing {
  /**
   * Comes first in LAYER_ORDER and so overrides the other two, even when it is 0.
   */
  readonly entered?: PiecePrice;
  /** From the partner's trading history. */
  readonly history?: PiecePrice;
  /**
   * In a matrix cell this is rewritten by applyCatalogUnitPricesToMatrixAllocations, which also
   * removes it when no price is found.
   */
  readonly catalog?: PiecePrice;
}

export type CartPriceLayer = keyof CartLinePricing;

/** An absent field leaves its layer, null removes it; a price that cannot be stored is ignored. */
export type CartLinePricingPatch = { readonly [Layer in CartPriceLayer]?: number | null };

/** The first layer with a price is the active one, whatever the prices are. */
const LAYER_ORDER: readonly CartPriceLayer[] = ['entered', 'history', 'catalog'];

export function createEmptyCartLinePricing(): CartLinePricing {
  return {};
}

export function resolveActiveCartPriceLayer(
  pricing: CartLinePricing | null | undefined,
): CartPriceLayer | null {
  if (!pricing) return null;
  // A layer that holds no finite number is skipped like an absent one: with entered NaN and
  // catalog 25 the answer is 'catalog'.
  return LAYER_ORDER.find((layer) => isExplicitFiniteUnitPrice(pricing[layer])) ?? null;
}

export function resolveActivePrice(pricing: CartLinePricing | null | undefined): number | null {
  const layer = resolveActiveCartPriceLayer(pricing);
  // The ?? keeps a price of 0, which || would turn into null.
  return layer && (pricing?.[layer] ?? null);
}

export function resolveUnitPrice(pricing: CartLinePricing | null | undefined): UnitPrice {
  return unitPriceFrom(resolveActivePrice(pricing));
}

/**
 * A cell can be passed as it is, since it carries the layers as fields of its own.
 */
export function resolveAllocationUnitPrice(allocation: SkuMatrixAllocation): UnitPrice {
  return resolveUnitPrice(allocation);
}

/** Sets the layer without a test of the price; no price removes it. */
export function replacePriceLayer<T extends CartLinePricing>(
  pricing: T,
  layer: CartPriceLayer,
  piecePrice: MaybePrice,
): T {
  // The loose comparison catches null and undefined but lets 0 through as a real price.
  if (piecePrice != null) return { ...pricing, [layer]: asPiecePrice(piecePrice) };
  const copy = { ...pricing };
  // The key is deleted rather than set to undefined, so an unset layer is truly absent, as the
  // optional fields promise. The deletion works on the copy; the caller's object keeps its layer.
  Reflect.deleteProperty(copy, layer);
  return copy;
}

function changePriceLayer<T extends CartLinePricing>(
  pricing: T,
  layer: CartPriceLayer,
  piecePrice: MaybePrice,
): T {
  // A price that can't be stored, such as -1 or NaN, leaves the old one in place and returns the
  // same object. Null and undefined pass this test and remove the layer in the next step.
  if (piecePrice != null && !isWritableUnitPrice(piecePrice)) return pricing;
  return replacePriceLayer(pricing, layer, piecePrice);
}

export function applyCartLinePricingPatch(
  current: CartLinePricing | null | undefined,
  patch: CartLinePricingPatch,
): CartLinePricing {
  // Copying first means that the result is never the caller's object, and that a null or undefined
  // pricing starts out empty.
  let next: CartLinePricing = { ...current };
  for (const layer of LAYER_ORDER) {
    const piecePrice = patch[layer];
    // Undefined must be stopped here, because changePriceLayer would take it for a removal.
    if (piecePrice !== undefined) next = changePriceLayer(next, layer, piecePrice);
  }
  return next;
}

/** Only null removes an entered price; a missing one leaves it. */
export function setEnteredUnitPrice(
  pricing: CartLinePricing | null | undefined,
  piecePrice: MaybePrice,
): CartLinePricing {
  // Going through the patch is what gives undefined its meaning of "leave it"; a direct call of
  // changePriceLayer would delete the layer.
  return applyCartLinePricingPatch(pricing, { entered: piecePrice });
}

/**
 * Unlike the entered price, an undefined price removes this layer: a history lookup that finds
 * nothing clears the earlier result.
 */
export function setHistoryUnitPrice(pricing: CartLinePricing, piecePrice: MaybePrice): CartLinePricing {
  return changePriceLayer(pricing, 'history', piecePrice);
}

export function setCatalogUnitPrice(pricing: CartLinePricing, piecePrice: MaybePrice): CartLinePricing {
  return changePriceLayer(pricing, 'catalog', piecePrice);
}

/** Only null removes an entered price; a missing one leaves it. */
export function applyEnteredUnitPriceToAllocation(
  allocation: SkuMatrixAllocation,
  piecePrice: MaybePrice,
): SkuMatrixAllocation {
  // The test for undefined comes first for the same reason as in applyCartLinePricingPatch; null
  // still removes the price.
  return piecePrice === undefined ? allocation : changePriceLayer(allocation, 'entered', piecePrice);
}

/**
 * Null and undefined both remove the cell's history price, as in setHistoryUnitPrice.
 */
export function applyHistoryUnitPriceToAllocation(
  allocation: SkuMatrixAllocation,
  piecePrice: MaybePrice,
): SkuMatrixAllocation {
  return changePriceLayer(allocation, 'history', piecePrice);
}

/**
 * The two maps form a chain, from allocation key to SKU id and from SKU id to prices. Either may
 * be missing, and then the product's prices are the only source.
 */
export interface CatalogPricesForMatrix {
  readonly kind: PriceKind;
  readonly skuBusinessIdByAllocationKey?: ReadonlyMap<string, string>;
  readonly skuPricesByBusinessId?: ReadonlyMap<string, SkuPriceInput>;
  readonly productRetailPrice?: MaybePrice;
  readonly productCostPrice?: MaybePrice;
}

export function findSkuPricesOfCell(
  { skuBusinessIdByAllocationKey, skuPricesByBusinessId }: CatalogPricesForMatrix,
  allocationKey: string,
): SkuPriceInput | undefined {
  const skuBusinessId = skuBusinessIdByAllocationKey?.get(allocationKey);
  // A cell without a SKU and a SKU without prices both give undefined, so callers can't tell them
  // apart and fall back in the same way.
  return skuBusinessId === undefined ? undefined : skuPricesByBusinessId?.get(skuBusinessId);
}

/**
 * Touches only the catalogue layer, so entered and history prices survive and stay ahead of it.
 */
export function applyCatalogUnitPricesToMatrixAllocations(
  params: CatalogPricesForMatrix & { readonly skuState: MatrixSkuState },
): MatrixSkuState {
  const { skuState, kind, productRetailPrice, productCostPrice } = params;
  return mapCells(skuState, (cell, key) => {
    const sku = findSkuPricesOfCell(params, key);
    // For the kind 'cost', an SKU cost of 4 wins over a product cost of 5, and the 5 is used where
    // the SKU names no cost.
    const price = resolveSkuDefaultUnitPrice({ kind, sku, productRetailPrice, productCostPrice });
    // replacePriceLayer is used so that a cell for which no price was found loses its old
    // catalogue price instead of keeping a stale one.
    return replacePriceLayer(cell, 'catalog', unitPriceValue(price));
  });
}

export interface LineUnitPriceParams {
  readonly skuState?: SkuState | null;
  readonly specMode: SpecMode;
  readonly linePricing?: CartLinePricing | null;
}

/** A matrix line's unit price is the average of its cells, weighted by amounts that are each rounded to cents. */
export function resolveLineUnitPrice(params: LineUnitPriceParams): UnitPrice {
  const { skuState, specMode, linePricing } = params;
  // Without a matrix there are no cells to average, and the line's own layers decide.
  if (!isMatrixSkuState(skuState)) return resolveUnitPrice(linePricing);

  const cells = Object.values(skuState.allocations);
  const totalQuantity = calculateSkuStateQuantity(skuState);
  // Leaving here when there are no pieces also keeps the division below from getting a zero total.
  if (totalQuantity <= 0) {
    // Only an optional matrix on a product without variants may be ignored in favour of the line;
    // in the other cases the cells have to agree on a price.
    const pricesItself = skuState.policy === 'optional' && specMode === 'single';
    return pricesItself ? resolveUnitPrice(linePricing) : commonUnitPrice(cells);
  }

  let cents = 0;
  for (const cell of cells) {
    // Written as a negation so that a NaN quantity is skipped too. A skipped cell needs no price.
    if (!(cell.quantity > 0)) continue;
    const price = resolveActivePrice(cell);
    // A single unpriced cell with a quantity ends the calculation, since its share of the amount
    // is unknown.
    if (price === null) return UNPRICED;
    // Adding whole cents avoids the drift of adding decimals: 3 at 10 and 1 at 12.5 are 3000 +
    // 1250 = 4250 cents.
    cents += lineAmountCents(price, cell.quantity);
  }
  // Continuing that example, 42.5 / 4 = 10.625. Because of the rounding to cents, the result can
  // differ slightly from the price of the cells: 3 at 0.333333333 amount to 1.00, and the unit
  // price is 0.33333333.
  return priced(safeDivide(centsToYuan(asCents(cents)), totalQuantity, PIECE_PRICE_SCALE));
}

function commonUnitPrice(cells: readonly SkuMatrixAllocation[]): UnitPrice {
  // Cells without a price are dropped and don't count as disagreement; 0 stays in as a price.
  const prices = new Set(cells.map(resolveActivePrice).filter((price) => price !== null));
  const [price] = prices;
  // An empty set (no cell has a price) and a set of two or more (15 and 15.5) both mean that there
  // is no common price.
  return prices.size === 1 ? unitPriceFrom(price) : UNPRICED;
}

/**
 * For display only: an unpriced line comes back as 0, just like a free one. Use
 * resolveLineUnitPrice where that matters.
 */
export function deriveLineUnitPrice(params: LineUnitPriceParams): number {
  return unitPriceOrZeroForDisplay(resolveLineUnitPrice(params));
}

export interface ActiveLineAmountParams {
  readonly linePricing?: CartLinePricing | null;
  readonly quantity: number;
}

/** Looks at the line's own layers only. */
export function calculateActiveLineAmount({ linePricing, quantity }: ActiveLineAmountParams): number | null {
  const price = resolveActivePrice(linePricing);
  // Null is returned before any multiplication, so an amount of 0 means a price or quantity of 0,
  // or an amount that rounds to it.
  return price === null ? null : lineAmount(price, quantity);
}

/**
 * Testing noPrice lets the compiler narrow amount to a number or to null.
 */
export type ActiveLineAmount =
  { readonly amount: number; readonly noPrice: false } | { readonly amount: null; readonly noPrice: true };

export function calculateActiveLineAmountSafe(params: ActiveLineAmountParams): ActiveLineAmount {
  const amount = calculateActiveLineAmount(params);
  return amount === null ? { amount, noPrice: true } : { amount, noPrice: false };
}

export function resolveCartDisplayUnitPrice(params: {
  readonly linePricing?: CartLinePricing | null;
  readonly displayRatio?: number | null;
}): number | undefined {
  const price = resolveActivePrice(params.linePricing);
  // The layers hold prices per piece, so the ratio scales them up: 2.5 with a ratio of 12 is shown
  // as 30.
  return price === null ? undefined : displayUnitPrice(price, params.displayRatio);
}

/**
 * Takes the cell's active price, whichever layer it comes from, and gives undefined instead of
 * null for none.
 */
export function allocationPricingToShapeCostInput(allocation: SkuMatrixAllocation): number | undefined {
  return resolveActivePrice(allocation) ?? undefined;
}

export function allocationPricingToShapeRetailInput(allocation: SkuMatrixAllocation): number | undefined {
  // The retail price is a field of its own beside the layers, so changing a layer doesn't affect
  // it.
  return readExplicitPrice(allocation.archiveRetailPrice);
}

export type PriceAdjustment = 'set' | 'delta' | 'percent';

/**
 * The result isn't checked here: a delta of -0.3 on 0.1 gives -0.2, which changePriceLayer would
 * ignore.
 */
export function calculateAdjustedUnitPrice(
  current: MaybePrice,
  operation: PriceAdjustment,
  value: number,
): number | undefined {
  // A set value is returned as given, without rounding, and needs no current price.
  if (operation === 'set') return value;
  // There is nothing to shift or scale without a price; a current price of 0 does go on.
  if (current == null) return undefined;
  // For percent the value is the change and not the target: -15 on 10 is 10 × 0.85 = 8.5.
  const adjusted = operation === 'delta' ? current + value : current * (1 + value / 100);
  // A bulk change rounds the binary value itself (as toFixed does), not its shortest decimal text.
  return normalizeZero(Number(adjusted.toFixed(PIECE_PRICE_SCALE)));
}
