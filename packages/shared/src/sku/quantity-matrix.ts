/*
 * Computes what a colour-by-size quantity matrix shows and what a change to a whole colour yields.
 * Quantities and prices live outside the rows, in records keyed by SKU business id, and nothing
 * here modifies them. Reads pass through one clamp that turns negatives into 0 unless the options
 * allow them, so groups, steps and totals agree on what counts. The functions that step or fill a
 * colour return a record of just that colour's SKUs.
 */
import { lineAmount, safeAdd } from '../money/amount.ts';
import { roundDecimal } from '../money/decimal.ts';
import { addQuantities, QUANTITY_DECIMAL_PLACES, roundUnitPrice } from '../money/quantity.ts';
import { compareSizeNamesForDisplay, sortSizeQuantitiesForDisplay } from './size-order.ts';

export interface SkuQuantityRow {
  readonly skuBusinessId: string;
  readonly colorName: string;
  readonly sizeName: string;
  readonly defaultPrice?: number | null;
}

/** Quantities or unit prices by SKU business id; a missing entry is a quantity of 0, or no price of its own. */
export type NumberBySku = Readonly<Record<string, number>>;

export interface NegativeQuantityOptions {
  readonly allowNegative?: boolean;
}

export interface ColorQuantityOptions extends NegativeQuantityOptions {
  /** Decimals that new quantities are rounded to. */
  readonly decimals?: number;
}

/**
 * The key is the trimmed, lower-cased label used for grouping, while the name keeps the spelling
 * of the group's first row.
 */
export interface SkuColorGroup<Row extends SkuQuantityRow = SkuQuantityRow> {
  readonly colorKey: string;
  readonly colorName: string;
  readonly totalQty: number;
  readonly badgeText: string;
  readonly skus: readonly Row[];
}

export interface MatrixTotals {
  readonly totalQty: number;
  readonly activeSkuCount: number;
  readonly subtotal: number;
  readonly hasMixedPrices: boolean;
  readonly uniformPrice: number | undefined;
}

const EMPTY_COLOR_LABEL = '默认色';
const BADGE_CAP = 999;

export const compareSizeNames = compareSizeNamesForDisplay;

export function roundCurrency(value: number): number {
  return roundDecimal(value, 2);
}

export function formatQtyBadge(qty: number, options: NegativeQuantityOptions = {}): string {
  // NaN and infinities get no badge, like 0. The caps are tested before rounding, so 999.5 reads
  // 999+.
  if (!Number.isFinite(qty) || qty === 0) return '';
  if (qty < 0 && !options.allowNegative) return '';
  if (qty > BADGE_CAP) return `${BADGE_CAP}+`;
  if (qty < -BADGE_CAP) return `-${BADGE_CAP}+`;
  return String(roundDecimal(qty, QUANTITY_DECIMAL_PLACES));
}

function allowedQuantity(quantity: number, options: NegativeQuantityOptions): number {
  return options.allowNegative ? quantity : Math.max(0, quantity);
}

function quantityOf(qtyBySku: NumberBySku, sku: SkuQuantityRow, options: NegativeQuantityOptions): number {
  return allowedQuantity(qtyBySku[sku.skuBusinessId] ?? 0, options);
}

export function groupSkusByColor<Row extends SkuQuantityRow>(
  skus: readonly Row[],
  qtyBySku: NumberBySku,
  options: NegativeQuantityOptions = {},
): SkuColorGroup<Row>[] {
  // A blank colour takes the default label, and so joins rows whose colour is really called that.
  const labelOf = (sku: Row) => sku.colorName.trim() || EMPTY_COLOR_LABEL;
  const rowsByColor = Map.groupBy(skus, (sku) => labelOf(sku).toLowerCase());
  return Array.from(rowsByColor, ([colorKey, rows]) => {
    const totalQty = addQuantities(...rows.map((sku) => quantityOf(qtyBySku, sku, options)));
    return {
      colorKey,
      colorName: rows[0] ? labelOf(rows[0]) : EMPTY_COLOR_LABEL,
      totalQty,
      badgeText: formatQtyBadge(totalQty, options),
      skus: sortSizeQuantitiesForDisplay(rows),
    };
  });
}

/**
 * Keyed by SKU id, so a repeated id keeps the last value.
 */
function mapSkus(
  colorSkus: readonly SkuQuantityRow[],
  toValue: (sku: SkuQuantityRow) => number,
): Record<string, number> {
  return Object.fromEntries(colorSkus.map((sku) => [sku.skuBusinessId, toValue(sku)]));
}

export function bumpColorAllSizes(
  qtyBySku: NumberBySku,
  colorSkus: readonly SkuQuantityRow[],
  delta: number,
  options: ColorQuantityOptions = {},
): Record<string, number> {
  const { decimals = QUANTITY_DECIMAL_PLACES } = options;
  return mapSkus(colorSkus, (sku) => {
    // The old quantity is clamped before the step and the result after it. Without negatives, -3
    // stepped by 1 gives 1, and 0 stepped by -1 stays 0.
    const quantity = addQuantities(quantityOf(qtyBySku, sku, options), delta);
    return roundDecimal(allowedQuantity(quantity, options), decimals);
  });
}

export function fillColorSizeColumn(
  colorSkus: readonly SkuQuantityRow[],
  targetQty: number,
  options: ColorQuantityOptions = {},
): Record<string, number> {
  const { decimals = QUANTITY_DECIMAL_PLACES } = options;
  const quantity = roundDecimal(allowedQuantity(targetQty, options), decimals);
  return mapSkus(colorSkus, () => quantity);
}

export function fillColorPriceColumn(
  colorSkus: readonly SkuQuantityRow[],
  targetPrice: number,
): Record<string, number> {
  // Written as a test for >= 0 so that NaN, which fails every comparison, becomes 0 just like a
  // negative price.
  const price = targetPrice >= 0 ? roundUnitPrice(targetPrice) : 0;
  return mapSkus(colorSkus, () => price);
}

export function summarizeMatrixTotals(
  skus: readonly SkuQuantityRow[],
  qtyBySku: NumberBySku,
  priceBySku: NumberBySku,
  fallbackPrice = 0,
  options: NegativeQuantityOptions = {},
): MatrixTotals {
  const quantities: number[] = [];
  const amounts: number[] = [];
  const prices = new Set<number>();
  for (const sku of skus) {
    const quantity = quantityOf(qtyBySku, sku, options);
    // SKUs without a quantity drop out here, before their price is looked at, so an unused SKU
    // can't make the prices mixed.
    if (!quantity) continue;
    // The SKU's own price wins, then its default, then the fallback. A price of 0 counts as given,
    // because ?? passes over only null and undefined. Rounding comes before the set below, so
    // prices that differ beyond the unit price's decimals count as one.
    const price = roundUnitPrice(
      Math.max(0, priceBySku[sku.skuBusinessId] ?? sku.defaultPrice ?? fallbackPrice),
    );
    quantities.push(quantity);
    amounts.push(lineAmount(price, quantity));
    prices.add(price);
  }
  // With no active SKU the price set is empty: prices aren't mixed, yet there is no uniform price
  // either.
  return {
    totalQty: addQuantities(...quantities),
    activeSkuCount: quantities.length,
    subtotal: safeAdd(...amounts),
    hasMixedPrices: prices.size > 1,
    uniformPrice: prices.size === 1 ? [...prices][0] : undefined,
  };
}
