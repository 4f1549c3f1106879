/*
 * Decides in which unit a set of items can be totalled and writes the total as text. Each item is
 * first reduced to a continuous or a discrete unit; equal units are then added up or named once,
 * and different ones become "mixed" or separate parts of a breakdown. Quantities are never
 * converted from one unit to another here. The document functions build on this and fall back to
 * the snapshot formatters when no line has a base unit name. Nothing is kept between calls.
 */
import { addQuantities, QUANTITY_DECIMAL_PLACES } from '../money/quantity.ts';
import { DEFAULT_BASE_UNIT, resolveProductBaseUnit } from './base-units.ts';
import {
  formatContinuousSnapshotTotals,
  formatSnapshotTotalsByBillNo,
  type SnapshotLine,
} from './measure-goods.ts';
import {
  type ContinuousUnitId,
  continuousUnitSymbol,
  type LinePackFields,
  MIXED_TOTAL_UNIT,
  type ProductMeasureFields,
  resolveContinuousLineUnit,
  resolveProductMeasureUnit,
} from './measure-units.ts';
import { formatPackUnitSuffix, isValidPackRatio } from './pack.ts';
import { formatQuantityNumber } from './quantity-display.ts';

export interface QuantityTotal {
  readonly quantity: number;
  /** A continuous unit or "mixed"; pieces have none. */
  readonly unit?: string | null | undefined;
}

/**
 * One item alone can't be mixed, so that case exists only in the wider type for totals.
 */
type SingleTotalUnit =
  | { readonly kind: 'continuous'; readonly unit: ContinuousUnitId }
  | { readonly kind: 'discrete'; readonly unitName: string };

export type UnifiedQuantityTotalUnit = SingleTotalUnit | { readonly kind: 'mixed' };

export interface UnifiedQuantityTotal {
  readonly quantity: number;
  readonly unit?: UnifiedQuantityTotalUnit | undefined;
}

/** A product or a document line, as far as it tells the unit of its quantity. */
export interface QuantityUnitItem extends ProductMeasureFields, LinePackFields {
  readonly baseUnitName?: string | null | undefined;
}

/** "screen" counts pack-priced lines in packs, "base" in base units. */
export type QuantityView = 'base' | 'screen';

interface TotalTextOptions {
  /** "+" before a total above zero. */
  readonly signed?: boolean | undefined;
  readonly grouping?: boolean | undefined;
  /**
   * Overrides the default precision, which otherwise depends on whether the total is in pieces or
   * in a measured or mixed unit.
   */
  readonly decimals?: number | undefined;
  /**
   * In a unified total this and the other special prefixes win over the general one, even when
   * they are empty strings.
   */
  readonly continuousPrefix?: string | undefined;
  readonly mixedPrefix?: string | undefined;
}

export interface QuantityTotalOptions extends TotalTextOptions {
  /**
   * Left out or undefined it means 件; an empty string shows the bare number.
   */
  readonly pieceSuffix?: string | undefined;
  readonly piecePrefix?: string | undefined;
  /** A blank before the piece suffix, off by default. */
  readonly spaced?: boolean | undefined;
}

export interface UnifiedQuantityTotalOptions extends TotalTextOptions {
  readonly prefix?: string | undefined;
  readonly discretePrefix?: string | undefined;
  /** A blank before a discrete unit's name, on by default. */
  readonly spaced?: boolean | undefined;
}

const PIECE_DECIMALS = 2;

function totalNumber(quantity: number, options: TotalTextOptions, decimals: number): string {
  // Zero gets no sign, and a negative number brings its own minus.
  const sign = options.signed && quantity > 0 ? '+' : '';
  return (
    sign +
    formatQuantityNumber(quantity, {
      decimals: options.decimals ?? decimals,
      grouping: options.grouping,
    })
  );
}

function withUnit(number: string, unitName: string, spaced: boolean): string {
  // Without a name the blank is dropped too, so the text never ends in a space.
  return spaced && unitName !== '' ? `${number} ${unitName}` : number + unitName;
}

/**
 * Takes the unit as plain text, unlike formatUnifiedQuantityTotal, which takes a tagged unit.
 */
export function formatQuantityTotal(total: QuantityTotal, options: QuantityTotalOptions = {}): string {
  const { quantity, unit } = total;
  const {
    pieceSuffix = DEFAULT_BASE_UNIT,
    piecePrefix = '',
    continuousPrefix = '',
    mixedPrefix = '',
  } = options;
  // Null, undefined and an empty string all mean pieces.
  if (!unit) {
    const number = totalNumber(quantity, options, PIECE_DECIMALS);
    return piecePrefix + withUnit(number, pieceSuffix, options.spaced ?? false);
  }
  const number = totalNumber(quantity, options, QUANTITY_DECIMAL_PLACES);
  if (unit === MIXED_TOTAL_UNIT) return mixedPrefix + number;
  // The blank before a continuous symbol is fixed; spaced and pieceSuffix apply to pieces only.
  return `${continuousPrefix}${number} ${continuousUnitSymbol(unit)}`;
}

/**
 * Order matters: a measured unit wins in either view, then the pack name if the screen view asks
 * for it, and last the base unit or the given default.
 */
function resolveItemUnit(item: QuantityUnitItem, defaultUnit: string, view: QuantityView): SingleTotalUnit {
  // The product's own unit goes before the one that a line keeps in its pack name.
  const measureUnit = resolveProductMeasureUnit(item) ?? resolveContinuousLineUnit(item);
  if (measureUnit) return { kind: 'continuous', unit: measureUnit.id };
  // Needs a valid ratio as well as the flag, so a line flagged as pack-priced without a usable
  // ratio counts in its base unit.
  if (view === 'screen' && item.isPackPrice && isValidPackRatio(item.packRatio)) {
    return { kind: 'discrete', unitName: formatPackUnitSuffix(item.packUnitName) };
  }
  return { kind: 'discrete', unitName: resolveProductBaseUnit(item.baseUnitName, { defaultUnit }).unitName };
}

/** A base unit can be named like a measure's id, so the kind belongs to the key. */
function unitKey(unit: SingleTotalUnit): string {
  return unit.kind === 'continuous' ? `continuous ${unit.unit}` : `discrete ${unit.unitName}`;
}

/** The one unit that all items can be totalled in; undefined without items. */
export function resolveUnifiedQuantityTotalUnit(
  items: Iterable<QuantityUnitItem>,
  defaultUnit: string = DEFAULT_BASE_UNIT,
  view: QuantityView = 'base',
): UnifiedQuantityTotalUnit | undefined {
  let common: SingleTotalUnit | undefined;
  for (const item of items) {
    const unit = resolveItemUnit(item, defaultUnit, view);
    // Stops at the first difference, so later items aren't read. Items in kg and jin are mixed
    // although both are weights.
    if (common && unitKey(common) !== unitKey(unit)) return { kind: 'mixed' };
    // Only the first item sets the unit; the later ones are just compared with it.
    common ??= unit;
  }
  return common;
}

export function formatUnifiedQuantityTotal(
  total: UnifiedQuantityTotal,
  options: UnifiedQuantityTotalOptions = {},
): string {
  const { quantity, unit } = total;
  const { prefix = '', spaced = true } = options;
  // The default branch takes both mixed totals and those without a unit, which differ only in
  // precision.
  switch (unit?.kind) {
    case 'continuous': {
      const number = totalNumber(quantity, options, QUANTITY_DECIMAL_PLACES);
      // Uses ?? and not || so that an empty continuousPrefix can switch off the general prefix.
      return `${options.continuousPrefix ?? prefix}${number} ${continuousUnitSymbol(unit.unit)}`;
    }
    case 'discrete': {
      const number = totalNumber(quantity, options, PIECE_DECIMALS);
      return (options.discretePrefix ?? prefix) + withUnit(number, unit.unitName, spaced);
    }
    default: {
      // A mixed total may contain measured goods and keeps their precision, so 1.2345 stays whole;
      // without a unit it shows as 1.23.
      const decimals = unit ? QUANTITY_DECIMAL_PLACES : PIECE_DECIMALS;
      return (options.mixedPrefix ?? prefix) + totalNumber(quantity, options, decimals);
    }
  }
}

/** One total per unit, in the order in which the units come up. */
export function formatQuantityBreakdown(
  items: Iterable<QuantityUnitItem & { readonly quantity: number }>,
  options: {
    readonly defaultUnit?: string | undefined;
    readonly view?: QuantityView | undefined;
    readonly signed?: boolean | undefined;
  } = {},
): string {
  const { defaultUnit, view = 'base', signed } = options;
  // A Map keeps the place of a key that is set again, so 双, kg, 双 lists 双 first with both of its
  // quantities added.
  const totals = new Map<string, UnifiedQuantityTotal>();
  for (const item of items) {
    const unit = resolveItemUnit(item, defaultUnit ?? DEFAULT_BASE_UNIT, view);
    const key = unitKey(unit);
    const quantity = addQuantities(totals.get(key)?.quantity ?? 0, item.quantity);
    totals.set(key, { quantity, unit });
  }
  // Without items there is no unit to show, so the text is a zero in the default unit, such as "0
  // 双", or "0 件" if none is given.
  if (totals.size === 0)
    return formatQuantityTotal({ quantity: 0 }, { pieceSuffix: defaultUnit, spaced: true });
  return Array.from(totals.values(), (total) => formatUnifiedQuantityTotal(total, { signed })).join(' · ');
}

/** Undefined when the lines name no unit at all, for callers to show the bare quantity. */
export function formatDocumentQuantityTotal(
  lines: readonly QuantityUnitItem[],
  quantity: number,
): string | undefined {
  // An empty base unit name counts as none. Such lines can still yield a text if they are
  // measured, as a single kg line gives "2.5 kg".
  if (!lines.some((line) => line.baseUnitName)) return formatContinuousSnapshotTotals(lines, quantity);
  // Lines without a base unit name count in 件 here, so 双 beside a nameless line is mixed and gives
  // the bare number.
  return formatUnifiedQuantityTotal({ quantity, unit: resolveUnifiedQuantityTotalUnit(lines) });
}

export function formatDocumentQuantityTotalsByBillNo(
  lines: Iterable<SnapshotLine & QuantityUnitItem>,
  quantities?: ReadonlyMap<string, number | null | undefined>,
): Map<string, string> {
  // Grouping by bill is left to the snapshot helper, with the function above as its formatter. A
  // bill for which that gives undefined has no entry in the map.
  return formatSnapshotTotalsByBillNo(lines, formatDocumentQuantityTotal, quantities);
}

export interface SalesExchangePieceCounts {
  readonly returnQuantity: number;
  readonly outQuantity: number;
  /** Stands in place of the count for goods sold by weight. */
  readonly weighedReturnQuantityText?: string | undefined;
  /**
   * Like its counterpart for returns, it must bring its own unit, since no suffix is added to it.
   */
  readonly weighedOutQuantityText?: string | undefined;
}

export function formatSalesExchangePieceSummary(
  counts: SalesExchangePieceCounts,
  pieceSuffix?: string,
): string {
  // An undefined suffix is passed on and becomes 件, while an empty one leaves the numbers bare, as
  // in "退2 换3".
  const pieces = (quantity: number) => formatQuantityTotal({ quantity }, { pieceSuffix });
  // Only undefined falls back to the count. Each side decides for itself, so a weighed and a
  // counted side can stand in one text.
  const returned = counts.weighedReturnQuantityText ?? pieces(counts.returnQuantity);
  const out = counts.weighedOutQuantityText ?? pieces(counts.outQuantity);
  return `退${returned} 换${out}`;
}
