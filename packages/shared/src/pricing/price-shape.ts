/*
 * Works out whether the SKU prices of a product or cart line are absent, alike or mixed, and
 * whether one price on the row can stand for them. Prices are first completed from the product's
 * defaults, then summarised separately for cost and retail, and the two summaries give one shape.
 * For a cart line, the catalogue's shape is weighed against that of the cells being edited. The
 * persist policy and the check on recognised purchase lines build on that shape, while the price
 * label reads the summaries directly. The functions keep no state between calls.
 */
import { isMatrixSkuState, type SkuState, type SpecMode } from '../sku/sku-state.ts';
import {
  allocationPricingToShapeCostInput,
  allocationPricingToShapeRetailInput,
} from './cart-line-pricing.ts';
import { displayReadPriceSummary } from './pack-display.ts';
import {
  buildSkuPriceSummary,
  formatSkuPriceRangeLabel,
  isExplicitFiniteUnitPrice,
  type MaybePrice,
  type PriceKind,
  readExplicitPrice,
  readSkuPrice,
  resolvePriceKindForCartScene,
  type SkuPriceInput,
  type SkuPriceShape,
  type SkuPriceSummary,
  summarizePrices,
} from './unit-price.ts';

export interface SkuPriceShapeBundle {
  readonly shape: SkuPriceShape;
  readonly costSummary: SkuPriceSummary;
  readonly retailSummary: SkuPriceSummary;
}

/** The flags always agree: a line of mixed SKU prices keeps no row price, and none to pass on to its SKUs. */
export interface SkuPersistPolicy {
  readonly persistsRowUnitPrice: boolean;
  readonly allowRowUnitPriceCascade: boolean;
}

/** The product's own prices, for SKUs without one. */
export interface PriceShapeDefaults {
  readonly defaultCostPrice?: MaybePrice;
  readonly defaultRetailPrice?: MaybePrice;
}

/**
 * The id may be missing here because `deriveProductPriceShape` fills it in before the summaries
 * are built.
 */
export type PriceShapeSku = Omit<SkuPriceInput, 'skuBusinessId'> & { readonly skuBusinessId?: string | null };

export interface EffectivePriceShapeRequest extends PriceShapeDefaults {
  readonly specMode: SpecMode;
  /**
   * When true, the catalogue is ignored and priced cells count even without a quantity.
   */
  readonly isNewProductDraft?: boolean;
  readonly catalogSkus?: readonly PriceShapeSku[] | null;
  readonly skuState?: SkuState | null;
  /**
   * Turns the shape to mixed whatever the prices say, except in single mode, which returns
   * earlier.
   */
  readonly forceSessionMixed?: boolean;
}

/**
 * Lines left without a usable price after the fallback are dropped, so a gap alone does not make
 * the lines mixed. With unit prices 5 and none and a fallback of 6, the prices compared are 5 and
 * 6.
 */
export function resolveSkuPriceShapeModeFromLines(
  lines: readonly { readonly unitPrice?: MaybePrice }[],
  options: { readonly fallbackUnitPrice?: MaybePrice } = {},
): SkuPriceShape {
  const prices = lines.map((line) => readExplicitPrice(line.unitPrice) ?? options.fallbackUnitPrice);
  return summarizePrices(prices.filter(isExplicitFiniteUnitPrice)).shape;
}

export function normalizeSkuPriceInputForProductShape<T extends PriceShapeSku>(
  sku: T,
  defaults: PriceShapeDefaults,
): T & { readonly costPrice: number | undefined; readonly retailPrice: number | undefined } {
  return {
    ...sku,
    costPrice: readExplicitPrice(sku.costPrice) ?? readExplicitPrice(defaults.defaultCostPrice),
    retailPrice: readExplicitPrice(sku.retailPrice) ?? readExplicitPrice(defaults.defaultRetailPrice),
  };
}

export function deriveProductPriceShape(
  params: PriceShapeDefaults & { readonly skus: readonly PriceShapeSku[] },
): SkuPriceShapeBundle {
  const skus = params.skus.map((sku, index) => {
    // `||` replaces an empty id as well as a missing one, and the index keeps the substitutes
    // apart within the list.
    const skuBusinessId = sku.skuBusinessId || `product-shape-sku-${index}`;
    return normalizeSkuPriceInputForProductShape({ ...sku, skuBusinessId }, params);
  });
  const costSummary = buildSkuPriceSummary(skus, 'cost');
  const retailSummary = buildSkuPriceSummary(skus, 'retail');
  // A summary of "none" while some SKU does have a price means that only part of the SKUs are
  // priced. That counts as a difference, because one row price would hide the gap.
  const differs = (summary: SkuPriceSummary, kind: PriceKind): boolean =>
    summary.shape === 'mixed' ||
    (summary.shape === 'none' && skus.some((sku) => readSkuPrice(sku, kind) !== undefined));

  if (skus.length === 0) return { shape: 'none', costSummary, retailSummary };
  // A single SKU has nothing to differ from. Several SKUs without any price come out as "uniform",
  // so a uniform bundle may hold summaries of shape "none".
  const isMixed = skus.length > 1 && (differs(costSummary, 'cost') || differs(retailSummary, 'retail'));
  return { shape: isMixed ? 'mixed' : 'uniform', costSummary, retailSummary };
}

function bareBundle(shape: 'none' | 'uniform'): SkuPriceShapeBundle {
  return { shape, costSummary: { shape }, retailSummary: { shape } };
}

/** The shape of the cells being edited; undefined when there are not two of them to compare. */
function deriveSessionPriceShape(
  request: EffectivePriceShapeRequest,
  includeZeroQuantityPriced: boolean,
): SkuPriceShapeBundle | undefined {
  const { skuState, defaultCostPrice, defaultRetailPrice } = request;
  if (!isMatrixSkuState(skuState)) return undefined;
  const skus: PriceShapeSku[] = [];
  for (const cell of Object.values(skuState.allocations)) {
    const costPrice = allocationPricingToShapeCostInput(cell);
    const retailPrice = allocationPricingToShapeRetailInput(cell);
    const isPriced = costPrice !== undefined || retailPrice !== undefined;
    // A cell with a quantity counts even when it has no price, since the product's default may
    // supply one. Cells without a quantity join only on request, and then only if priced.
    if (cell.quantity > 0 || (includeZeroQuantityPriced && isPriced)) {
      skus.push({ skuBusinessId: cell.key, costPrice, retailPrice });
    }
  }
  return skus.length < 2
    ? undefined
    : deriveProductPriceShape({ skus, defaultCostPrice, defaultRetailPrice });
}

/** Combines the catalogue's prices with those of the line being edited. */
export function resolveEffectiveSkuPriceShapeBundle(
  request: EffectivePriceShapeRequest,
): SkuPriceShapeBundle {
  const { specMode, isNewProductDraft = false, forceSessionMixed, catalogSkus } = request;
  // Comes before `forceSessionMixed` is looked at, so a line without variants cannot be forced to
  // mixed.
  if (specMode === 'single') return bareBundle('none');

  // Fewer than two catalogue SKUs give nothing to compare, so the cells decide alone. If there are
  // not two of those either, the shape is uniform.
  if (isNewProductDraft || !catalogSkus || catalogSkus.length < 2) {
    const session = deriveSessionPriceShape(request, isNewProductDraft) ?? bareBundle('uniform');
    return forceSessionMixed ? { ...session, shape: 'mixed' } : session;
  }

  const { defaultCostPrice, defaultRetailPrice } = request;
  const archive = deriveProductPriceShape({ skus: catalogSkus, defaultCostPrice, defaultRetailPrice });
  if (archive.shape === 'mixed') return archive;
  // Only the shape is overridden; the summaries remain those of the catalogue and can still say
  // "uniform".
  if (forceSessionMixed) return { ...archive, shape: 'mixed' };
  const session = deriveSessionPriceShape(request, false);
  // Cells being edited replace the catalogue's result only when they are mixed. Otherwise the
  // catalogue's summaries are kept, since they cover SKUs that the line does not use.
  return session?.shape === 'mixed' ? session : archive;
}

export function resolveEffectiveSkuPriceShape(request: EffectivePriceShapeRequest): SkuPriceShape {
  return resolveEffectiveSkuPriceShapeBundle(request).shape;
}

/**
 * "none" persists too: only differing SKU prices make a row price misleading.
 */
export function shouldPersistRowUnitPrice(shape: SkuPriceShape): boolean {
  return shape !== 'mixed';
}

export function buildSkuPersistPolicy(shape: SkuPriceShape): SkuPersistPolicy {
  const persists = shouldPersistRowUnitPrice(shape);
  return { persistsRowUnitPrice: persists, allowRowUnitPriceCascade: persists };
}

/** Whether a recognised purchase line keeps its differing SKU prices against a catalogue that prices all alike. */
export function shouldStickyOcrPurchaseMixedPrice(params: {
  readonly specMode: SpecMode;
  readonly catalogSkus?: readonly PriceShapeSku[] | null;
  readonly defaultCostPrice?: MaybePrice;
  readonly ocrLines?: readonly { readonly unitPrice?: MaybePrice }[] | null;
  readonly ocrUnitPrice?: MaybePrice;
}): boolean {
  const { specMode, catalogSkus, defaultCostPrice, ocrLines, ocrUnitPrice } = params;
  if (specMode !== 'multi' || !catalogSkus || catalogSkus.length < 2) return false;
  // Cost and retail both have to agree here, so a catalogue with equal costs but differing retail
  // prices answers false.
  if (deriveProductPriceShape({ skus: catalogSkus, defaultCostPrice }).shape !== 'uniform') return false;
  return resolveSkuPriceShapeModeFromLines(ocrLines ?? [], { fallbackUnitPrice: ocrUnitPrice }) === 'mixed';
}

export function resolveArchivePriceLabelForScene(params: {
  readonly scene: string;
  readonly costSummary: SkuPriceSummary;
  readonly retailSummary: SkuPriceSummary;
  readonly displayRatio?: number | null;
}): string | null {
  const { scene, costSummary, retailSummary, displayRatio } = params;
  const kind = resolvePriceKindForCartScene(scene);
  // A ratio that is present, whatever its value, marks the price as one per pack; null and
  // undefined leave it per piece.
  const pack = { isPackPrice: displayRatio != null, packRatio: displayRatio };
  const summary = displayReadPriceSummary(kind === 'cost' ? costSummary : retailSummary, pack);
  return formatSkuPriceRangeLabel(summary, kind);
}

/**
 * Looks at the given SKUs only, without the cells of a cart line or a forced shape.
 */
export function deriveEditSkuPriceMode(
  params: PriceShapeDefaults & { readonly skus: readonly PriceShapeSku[] },
): SkuPriceShape {
  return deriveProductPriceShape(params).shape;
}
