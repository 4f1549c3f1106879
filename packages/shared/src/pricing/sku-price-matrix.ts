import { asCents, centsToYuan, lineAmount, lineAmountCents } from '../money/amount.ts';
import { addQuantities } from '../money/quantity.ts';
import { cellName, mapCells } from '../sku/matrix-cells.ts';
import { cleanAttributeName } from '../sku/sku-code.ts';
import {
  buildSkuAllocationKey,
  calculateSkuStateQuantity,
  isMatrixSkuState,
  type MatrixSkuState,
  type SkuMatrixAllocation,
  type SkuState,
} from '../sku/sku-state.ts';
import { asPiecePrice } from '../units/pack.ts';
import {
  applyCatalogUnitPricesToMatrixAllocations,
  type CartLinePricing,
  type CatalogPricesForMatrix,
  calculateActiveLineAmountSafe,
  findSkuPricesOfCell,
  replacePriceLayer,
  resolveActivePrice,
} from './cart-line-pricing.ts';
import {
  isExplicitFiniteUnitPrice,
  type MaybePrice,
  type PriceKind,
  readExplicitPrice,
  readSkuPrice,
  UNPRICED,
  type UnitPrice,
  unitPriceFrom,
} from './unit-price.ts';

/** Catalogue prices by allocation key, for cells without a price layer of their own. */
export type CatalogUnitPriceByKey = Readonly<Record<string, number | null | undefined>>;

export interface MatrixAllocationPriceContext {
  readonly catalogUnitPriceByKey?: CatalogUnitPriceByKey;
}

/** A SKU record as far as it prices a cell. */
export interface MatrixSkuPrice {
  readonly id?: string;
  readonly colorId?: string | null;
  readonly sizeId?: string | null;
  readonly costPrice?: number | null;
  readonly retailPrice?: number | null;
}

export type CellNames = Pick<SkuMatrixAllocation, 'colorName' | 'sizeName'>;

export interface PricedCartItem {
  readonly skuState?: SkuState | null;
  readonly unitPrice?: number | null;
  readonly quantity: number;
  readonly linePricing?: CartLinePricing | null;
  readonly allocationPriceContext?: MatrixAllocationPriceContext;
}

const EMPTY_CONTEXT: MatrixAllocationPriceContext = {};

export function resolveMatrixAllocationPiecePrice(
  cell: SkuMatrixAllocation,
  context: MatrixAllocationPriceContext = EMPTY_CONTEXT,
): number | undefined {
  return resolveActivePrice(cell) ?? readExplicitPrice(context.catalogUnitPriceByKey?.[cell.key]);
}

export function isMatrixAllocationExplicitlyPriced(
  cell: SkuMatrixAllocation,
  context?: MatrixAllocationPriceContext,
): boolean {
  return resolveMatrixAllocationPiecePrice(cell, context) !== undefined;
}

export function buildMatrixAllocationPriceContext({
  catalogUnitPriceByKey,
}: {
  readonly catalogUnitPriceByKey?: CatalogUnitPriceByKey;
}): MatrixAllocationPriceContext {
  return catalogUnitPriceByKey ? { catalogUnitPriceByKey } : EMPTY_CONTEXT;
}

/** The SKUs' own prices; the product's prices play no part. */
export function buildCatalogUnitPriceByAllocationKey({
  skus,
  kind,
}: {
  readonly skus: readonly MatrixSkuPrice[];
  readonly kind: PriceKind;
}): CatalogUnitPriceByKey {
  const prices: Record<string, number> = {};
  for (const sku of skus) {
    const price = readSkuPrice(sku, kind);
    if (!sku.colorId || !sku.sizeId || price === undefined) continue;
    prices[buildSkuAllocationKey(sku.colorId, sku.sizeId)] = price;
  }
  return prices;
}

export function buildMatrixAllocationPriceContextFromSkus({
  skuState,
  kind = 'cost',
  catalogUnitPriceByKey,
  skus,
}: {
  readonly skuState?: SkuState | null;
  readonly kind?: PriceKind;
  readonly catalogUnitPriceByKey?: CatalogUnitPriceByKey;
  readonly skus?: readonly MatrixSkuPrice[];
}): MatrixAllocationPriceContext | undefined {
  if (!isMatrixSkuState(skuState)) return undefined;
  if (catalogUnitPriceByKey || !skus?.length) {
    return buildMatrixAllocationPriceContext({ catalogUnitPriceByKey });
  }
  return buildMatrixAllocationPriceContext({
    catalogUnitPriceByKey: buildCatalogUnitPriceByAllocationKey({ skus, kind }),
  });
}

export function findMatrixAllocationByNames(
  skuState: MatrixSkuState,
  colorName: string,
  sizeName: string,
): SkuMatrixAllocation | undefined {
  const color = cleanAttributeName(colorName);
  const size = cleanAttributeName(sizeName);
  return Object.values(skuState.allocations).find(
    (cell) => cleanAttributeName(cell.colorName) === color && cleanAttributeName(cell.sizeName) === size,
  );
}

/** The piece price of one colour and size; a single state has none, its line's own price counts. */
export function resolveMaterializedUnitPriceForEntry(params: {
  readonly skuState: SkuState;
  readonly colorName: string;
  readonly sizeName: string;
  readonly allocationPriceContext?: MatrixAllocationPriceContext;
}): UnitPrice {
  const { skuState, colorName, sizeName, allocationPriceContext } = params;
  if (!isMatrixSkuState(skuState)) return UNPRICED;
  const cell = findMatrixAllocationByNames(skuState, colorName, sizeName);
  return cell ? unitPriceFrom(resolveMatrixAllocationPiecePrice(cell, allocationPriceContext)) : UNPRICED;
}

export function applyCatalogPricesToMatrixSkuState(
  params: Omit<CatalogPricesForMatrix, 'productCostPrice'> & {
    readonly skuState: SkuState;
    readonly purchaseContext?: { readonly productCostPrice?: MaybePrice };
    /** Also records the catalogue's retail price on cells that have none recorded. */
    readonly stampRetailPrice?: boolean;
  },
): SkuState {
  const { skuState, purchaseContext, productRetailPrice } = params;
  if (!isMatrixSkuState(skuState)) return skuState;
  const withCatalogPrices = applyCatalogUnitPricesToMatrixAllocations({
    ...params,
    skuState,
    productCostPrice: purchaseContext?.productCostPrice,
  });
  if (!params.stampRetailPrice) return withCatalogPrices;

  return mapCells(withCatalogPrices, (cell, key) => {
    if (isExplicitFiniteUnitPrice(cell.archiveRetailPrice)) return cell;
    const sku = findSkuPricesOfCell(params, key);
    // A known SKU without a retail price keeps none, whatever the product's price is.
    const price = readExplicitPrice(sku ? sku.retailPrice : productRetailPrice);
    return price === undefined ? cell : { ...cell, archiveRetailPrice: asPiecePrice(price) };
  });
}

/** A matrix amounts to the sum of its priced cells, each rounded to cents on its own. */
export function calculatePricedSkuStateAmount(params: {
  readonly skuState: SkuState;
  readonly quantity: number;
  readonly lineUnitPrice: number;
  readonly allocationPriceContext?: MatrixAllocationPriceContext;
}): number {
  const { skuState, allocationPriceContext } = params;
  if (!isMatrixSkuState(skuState)) return lineAmount(params.lineUnitPrice, params.quantity);

  let cents = 0;
  for (const cell of Object.values(skuState.allocations)) {
    if (!(cell.quantity > 0)) continue;
    const price = resolveMatrixAllocationPiecePrice(cell, allocationPriceContext);
    if (price !== undefined) cents += lineAmountCents(price, cell.quantity);
  }
  return centsToYuan(asCents(cents));
}

export function calculateCartItemLineAmount(item: PricedCartItem): number {
  const { skuState, quantity, linePricing, allocationPriceContext } = item;
  const lineUnitPrice = item.unitPrice ?? 0;
  if (isMatrixSkuState(skuState) && calculateSkuStateQuantity(skuState) > 0) {
    return calculatePricedSkuStateAmount({ skuState, quantity, lineUnitPrice, allocationPriceContext });
  }
  const active = calculateActiveLineAmountSafe({ linePricing, quantity });
  return active.noPrice ? lineAmount(lineUnitPrice, quantity) : active.amount;
}

const CELL_PRICES = ['entered', 'history', 'catalog', 'archiveRetailPrice'] as const;

/** Adds the quantities; a price of the incoming cell only fills a gap of the existing one. */
export function mergeSkuMatrixAllocations(
  existing: SkuMatrixAllocation,
  incoming: SkuMatrixAllocation,
): SkuMatrixAllocation {
  const missing = CELL_PRICES.filter((price) => existing[price] == null && incoming[price] != null);
  return {
    ...existing,
    quantity: addQuantities(existing.quantity, incoming.quantity),
    ...Object.fromEntries(missing.map((price) => [price, incoming[price]])),
  };
}

function replaceCellPrice(
  skuState: SkuState,
  allocationKey: string | undefined,
  layer: 'entered' | 'history',
  unitPrice: MaybePrice,
): SkuState {
  if (!isMatrixSkuState(skuState) || allocationKey === undefined) return skuState;
  const cell = skuState.allocations[allocationKey];
  if (!cell) return skuState;
  const changed = replacePriceLayer(cell, layer, readExplicitPrice(unitPrice));
  return { ...skuState, allocations: { ...skuState.allocations, [allocationKey]: changed } };
}

/** Takes any price, negative ones too, unlike `applyEnteredUnitPriceToAllocation`. */
export function applyAllocationUnitPrice(params: {
  readonly skuState: SkuState;
  readonly allocationKey?: string;
  readonly colorId?: string;
  readonly sizeId?: string;
  readonly unitPrice: MaybePrice;
}): SkuState {
  const { skuState, allocationKey, colorId, sizeId, unitPrice } = params;
  const keyOfIds = colorId && sizeId ? buildSkuAllocationKey(colorId, sizeId) : undefined;
  return replaceCellPrice(skuState, allocationKey ?? keyOfIds, 'entered', unitPrice);
}

export function applyAllocationHistoryUnitPrice(params: {
  readonly skuState: SkuState;
  readonly allocationKey: string;
  readonly unitPrice: MaybePrice;
}): SkuState {
  return replaceCellPrice(params.skuState, params.allocationKey, 'history', params.unitPrice);
}

/** The price of every allocated and priced cell as text; undefined when there is none. */
export function buildCartMatrixAllocationPriceSignature(
  skuState: SkuState | null | undefined,
  context?: MatrixAllocationPriceContext,
): ReadonlyMap<string, string> | undefined {
  if (!isMatrixSkuState(skuState)) return undefined;
  const signature = new Map<string, string>();
  for (const cell of Object.values(skuState.allocations)) {
    const price = cell.quantity > 0 ? resolveMatrixAllocationPiecePrice(cell, context) : undefined;
    if (price !== undefined) signature.set(cell.key, String(price));
  }
  return signature.size > 0 ? signature : undefined;
}

type MergeCandidate = Pick<PricedCartItem, 'skuState' | 'allocationPriceContext'>;

/** Two lines of a product merge unless a cell that both allocate has two prices. */
export function areCartMatrixAllocationPricesMergeCompatible(
  existing: MergeCandidate,
  incoming: MergeCandidate,
  options: {
    readonly existingContext?: MatrixAllocationPriceContext;
    readonly incomingContext?: MatrixAllocationPriceContext;
  } = {},
): boolean {
  const { existingContext = existing.allocationPriceContext } = options;
  const { incomingContext = incoming.allocationPriceContext } = options;
  const existingPrices = buildCartMatrixAllocationPriceSignature(existing.skuState, existingContext);
  const incomingPrices = buildCartMatrixAllocationPriceSignature(incoming.skuState, incomingContext);
  if (!existingPrices || !incomingPrices) return true;
  return existingPrices
    .entries()
    .every(([key, price]) => !incomingPrices.has(key) || incomingPrices.get(key) === price);
}

export function findMatrixAllocationsMissingPositiveUnitPrice(params: {
  readonly skuState: SkuState;
  readonly allocationPriceContext?: MatrixAllocationPriceContext;
  readonly allowZeroPrice?: boolean;
}): CellNames[] {
  const { skuState, allocationPriceContext, allowZeroPrice } = params;
  if (!isMatrixSkuState(skuState)) return [];
  return Object.values(skuState.allocations)
    .filter((cell) => {
      if (!(cell.quantity > 0)) return false;
      const price = resolveMatrixAllocationPiecePrice(cell, allocationPriceContext);
      return price === undefined || (!allowZeroPrice && price <= 0);
    })
    .map(({ colorName, sizeName }) => ({ colorName, sizeName }));
}

const MISSING_PRICE_NAMES_SHOWN = 5;

export function formatMatrixAllocationsMissingPriceLabel(missing: readonly CellNames[]): string {
  const names = missing.slice(0, MISSING_PRICE_NAMES_SHOWN).map(cellName).join('、');
  return missing.length > MISSING_PRICE_NAMES_SHOWN ? `${names}等 ${missing.length} 个规格` : names;
}
