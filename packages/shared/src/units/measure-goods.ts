/*
 * Validates, converts and sums the quantities of goods sold by measure or by piece, and writes the
 * totals as text. Conversions resolve both unit names to a pair of one dimension, then scale by
 * the ratio of their base factors in decimal arithmetic. Strict quantity conversion refuses an
 * inexact result, while the draft variants return it with a flag. Totals add signed rows first and
 * then choose the unit to write. Failures come back as undefined or false, not as exceptions.
 */
import { decimalToScaledNumber, isFiniteNumber, mulDivDecimal, roundDecimal } from '../money/decimal.ts';
import { plainDecimalText } from '../money/decimal-text.ts';
import {
  addQuantities,
  hasQuantityPrecision,
  QUANTITY_DECIMAL_PLACES,
  UNIT_PRICE_DECIMAL_PLACES,
} from '../money/quantity.ts';
import {
  type ContinuousUnit,
  continuousUnitSymbol,
  type LinePackFields,
  type MeasureDimension,
  MIXED_TOTAL_UNIT,
  type ProductMeasureFields,
  resolveContinuousSnapshotTotalUnit,
  resolveContinuousTotalUnit,
  resolveContinuousUnitInput,
  resolveProductMeasureUnit,
} from './measure-units.ts';
import { formatQuantityNumber } from './quantity-display.ts';

export {
  CONTINUOUS_UNIT_IDS,
  continuousUnitAliasPattern,
  continuousUnitSymbol,
  hasValidProductQuantityUnit,
  isContinuousLineSnapshot,
  isContinuousProduct,
  resolveContinuousSnapshotUnit,
  resolveContinuousTotalUnit,
  resolveContinuousUnitInput,
  resolveProductMeasureUnit,
} from './measure-units.ts';

/** The decimals at which unit prices are converted between units. */
export const CONTINUOUS_UNIT_PRICE_DECIMALS = UNIT_PRICE_DECIMAL_PLACES;

/** A conversion for an editor, which shows an inexact result and says so. */
export interface DraftConversion {
  readonly value: number;
  /**
   * True when `value` differs from the exact result, even if it was rounded to 0.
   */
  readonly rounded: boolean;
}

export interface SnapshotLine extends LinePackFields {
  readonly billNo: string;
  readonly quantity: number;
}

export interface QuantityTotalRow extends ProductMeasureFields {
  readonly quantity: number;
  /** A multiplier, 1 by default. */
  readonly sign?: number | undefined;
}

type MaybeProduct = ProductMeasureFields | null | undefined;

/**
 * Both units have the same dimension; `resolveUnitPair` makes no other pairs.
 */
interface UnitPair {
  readonly source: ContinuousUnit;
  readonly target: ContinuousUnit;
}

export function normalizeProductQuantity(
  quantity: number,
  product?: MaybeProduct,
  mode: 'floor' | 'round' = 'floor',
): number {
  // NaN, infinities and negative numbers all become 0, so the result can always be used as an
  // amount.
  if (!Number.isFinite(quantity) || quantity <= 0) return 0;
  const unit = resolveProductMeasureUnit(product);
  // `mode` has no effect on measured goods: 1.23456 kg becomes 1.2346 under "floor" too.
  if (unit) return roundDecimal(quantity, unit.decimals);
  return mode === 'round' ? roundDecimal(quantity, 0) : Math.floor(quantity);
}

/** Zero is valid; callers that need more test for it. */
export function isValidProductQuantity(
  value: number | null | undefined,
  product?: MaybeProduct,
  options: { readonly signed?: boolean | undefined } = {},
): boolean {
  if (!isFiniteNumber(value)) return false;
  if (value < 0 && !options.signed) return false;
  const unit = resolveProductMeasureUnit(product);
  // Without a measure unit the product is counted, so 3.5 is invalid however it is signed.
  return unit ? hasQuantityPrecision(value, unit.decimals) : Number.isSafeInteger(value);
}

export function parseMeasureQuantityDraft(text: string, decimals: number): number | undefined {
  const [digits, point] = /^\d+(\.\d*)?$/.exec(text.trim()) ?? [];
  if (digits === undefined) return undefined;
  // `point` includes the point itself, hence the + 1: ".5" has length 2 and one decimal. With no
  // decimals allowed, even a bare trailing point is refused.
  if (point !== undefined && (decimals <= 0 || point.length > decimals + 1)) return undefined;
  const value = Number(digits);
  // Digits alone can still make a number too large to be held exactly, which the pattern doesn't
  // catch.
  return hasQuantityPrecision(value, decimals) ? value : undefined;
}

function formatTotalNumber(quantity: number): string {
  return formatQuantityNumber(quantity, { decimals: QUANTITY_DECIMAL_PLACES });
}

/** `unit` is a continuous unit or "mixed"; without one there is nothing measured to write. */
export function formatContinuousTotal(quantity: number, unit: string | null | undefined): string | undefined {
  if (!unit) return undefined;
  const number = formatTotalNumber(quantity);
  return unit === MIXED_TOTAL_UNIT ? number : `${number} ${continuousUnitSymbol(unit)}`;
}

/**
 * The lines decide the unit and nothing else; the caller's quantity is written as given.
 */
export function formatContinuousSnapshotTotals(
  lines: Iterable<LinePackFields>,
  quantity: number,
): string | undefined {
  return formatContinuousTotal(quantity, resolveContinuousSnapshotTotalUnit(lines));
}

export function formatSnapshotTotalsByBillNo<Line extends SnapshotLine>(
  lines: Iterable<Line>,
  format: (lines: readonly Line[], quantity: number) => string | null | undefined,
  quantities?: ReadonlyMap<string, number | null | undefined>,
): Map<string, string> {
  const texts = new Map<string, string>();
  for (const [billNo, billLines] of Map.groupBy(lines, (line) => line.billNo)) {
    // A given quantity of 0 counts, while null or a missing entry falls back to the sum of the
    // lines.
    const text = format(billLines, quantities?.get(billNo) ?? sumQuantities(billLines));
    // An empty text leaves the bill out of the map.
    if (text) texts.set(billNo, text);
  }
  return texts;
}

function sumQuantities(rows: readonly QuantityTotalRow[]): number {
  // Adds in decimal steps, so 0.1 and 0.2 make 0.3.
  return rows.reduce((sum, { quantity, sign = 1 }) => addQuantities(sum, quantity * sign), 0);
}

export function formatQuantityTotals(rows: readonly QuantityTotalRow[]): string {
  const quantity = sumQuantities(rows);
  const unit = resolveContinuousTotalUnit(rows.map((row) => row.measureUnit));
  if (unit === MIXED_TOTAL_UNIT) return `数量 ${formatTotalNumber(quantity)}`;
  // No row is measured when the unit is missing, which includes an empty list: it reads "0 件".
  return formatContinuousTotal(quantity, unit) ?? `${formatTotalNumber(quantity)} 件`;
}

function resolveUnitPair(
  from: unknown,
  to: unknown,
  allowedDimensions?: readonly MeasureDimension[],
): UnitPair | undefined {
  const source = resolveContinuousUnitInput(from, allowedDimensions);
  const target = resolveContinuousUnitInput(to, allowedDimensions);
  return source && target && source.dimension === target.dimension ? { source, target } : undefined;
}

/** Whether value × factor ÷ divisor needs no more than `decimals` decimals. */
function dividesExactly(value: number, factor: number, divisor: number, decimals: number): boolean {
  const ticks = decimalToScaledNumber(value, decimals);
  // Taking the remainder before multiplying leaves the result modulo `divisor` unchanged and keeps
  // the product small enough to be exact. For 1.2345 jin in kg, with factors as 1 to 2, 12345
  // ticks leave 1, so the division isn't exact.
  return ((ticks % divisor) * factor) % divisor === 0;
}

function convertQuantity(value: number, { source, target }: UnitPair): DraftConversion | undefined {
  // The first check applies the source unit's own decimals, two for cm; the second applies the
  // general limit for quantities.
  if (!hasQuantityPrecision(value, source.decimals) || !hasQuantityPrecision(value)) return undefined;
  const converted = mulDivDecimal(value, source.baseFactor, target.baseFactor, QUANTITY_DECIMAL_PLACES);
  // Catches results that grew too large, as when kg become g.
  if (!hasQuantityPrecision(converted)) return undefined;
  const isExact = dividesExactly(value, source.baseFactor, target.baseFactor, QUANTITY_DECIMAL_PLACES);
  return { value: converted, rounded: !isExact };
}

/** Undefined also when the result would need more than four decimals. */
export function convertMeasureQuantity(
  value: number,
  from: unknown,
  to: unknown,
  allowedDimensions?: readonly MeasureDimension[],
): number | undefined {
  const units = resolveUnitPair(from, to, allowedDimensions);
  const converted = units && convertQuantity(value, units);
  // Covers a failed conversion as well, since `rounded` is then undefined and not false.
  return converted?.rounded === false ? converted.value : undefined;
}

export function convertDraftMeasureQuantity(
  value: number,
  from: unknown,
  to: unknown,
): DraftConversion | undefined {
  const units = resolveUnitPair(from, to);
  return units && convertQuantity(value, units);
}

export function resolveMeasureQuantityForProduct(
  value: number,
  product: MaybeProduct,
  spokenUnit?: string | null,
): number | undefined {
  const target = resolveProductMeasureUnit(product);
  if (!target) return undefined;
  // Restricting the spoken unit to the product's dimension makes "m" for a kg product undefined.
  // An empty string isn't null, so it is looked up and not replaced by the product's unit.
  const source = spokenUnit == null ? target : resolveContinuousUnitInput(spokenUnit, [target.dimension]);
  if (!source) return undefined;
  // In the product's own unit the value needs no conversion; the check below still refuses too
  // many decimals or a negative value.
  const quantity = source === target ? value : convertMeasureQuantity(value, source.id, target.id);
  return isValidProductQuantity(quantity, product) ? quantity : undefined;
}

/** A price converts the other way round than a quantity: 6 per jin are 12 per kg. */
export function convertMeasureUnitPrice(
  value: number,
  from: unknown,
  to: unknown,
  allowedDimensions?: readonly MeasureDimension[],
): number | undefined {
  const units = resolveUnitPair(from, to, allowedDimensions);
  if (!units || !Number.isFinite(value)) return undefined;
  const { source, target } = units;
  // Spellings such as kg and 公斤 resolve to the same object, so the price passes through with all
  // its decimals.
  if (source === target) return value;
  // The factors are swapped compared with a quantity. The result is rounded to the price decimals
  // without notice; the draft variant reports it.
  const price = mulDivDecimal(value, target.baseFactor, source.baseFactor, CONTINUOUS_UNIT_PRICE_DECIMALS);
  return Number.isFinite(price) ? price : undefined;
}

export function convertDraftMeasureUnitPrice(
  value: number,
  from: unknown,
  to: unknown,
): DraftConversion | undefined {
  const units = resolveUnitPair(from, to);
  if (!units || !Number.isFinite(value)) return undefined;
  // Compares the inputs, not the resolved units: kg to 公斤 goes on to be rounded, and 1.0000000001
  // comes out as 1.
  if (from === to) return { value, rounded: false };
  const factor = units.target.baseFactor;
  const divisor = units.source.baseFactor;
  const price = roundDecimal(value, CONTINUOUS_UNIT_PRICE_DECIMALS);
  // Exact means that neither step lost anything: cutting the price to its decimals, nor dividing
  // it.
  const isExact = price === value && dividesExactly(price, factor, divisor, CONTINUOUS_UNIT_PRICE_DECIMALS);
  return { value: mulDivDecimal(price, factor, divisor, CONTINUOUS_UNIT_PRICE_DECIMALS), rounded: !isExact };
}

/** The bare number, so that callers can put the currency before it and the unit after it. */
export function formatContinuousUnitPrice(value: number): string {
  return plainDecimalText(value, CONTINUOUS_UNIT_PRICE_DECIMALS);
}

/**
 * Unlike `normalizeProductQuantity`, it keeps negative values and takes the decimals from the
 * caller.
 */
export function roundMeasureQuantity(value: number, decimals: number): number {
  return roundDecimal(value, decimals);
}
