/*
 * Turns the unit fields of a product or a document line into one tagged measure, and derives price
 * suffixes, unit names and input limits from it. Both ways of building a measure look for a
 * continuous unit first, then for a valid pack ratio, and end with pieces. The functions after
 * that decide by the measure's kind and don't read the raw fields again. Measures are read-only
 * values, and the plain piece is one shared frozen object. The totals functions are exported from
 * here as well, so importers can take both from one module.
 */
import { UNIT_PRICE_DECIMAL_PLACES } from '../money/quantity.ts';
import { DEFAULT_BASE_UNIT, normalizeBaseUnitName } from './base-units.ts';
import {
  type ContinuousUnit,
  type ContinuousUnitId,
  type LinePackFields,
  MEASURE_DIMENSION_LABELS,
  type MeasureDimension,
  type ProductMeasureFields,
  resolveContinuousLineUnit,
  resolveProductMeasureUnit,
} from './measure-units.ts';
import { formatPackUnitSuffix, isValidPackRatio } from './pack.ts';

export { formatPackUnitSuffix, isValidPackRatio } from './pack.ts';
export * from './quantity-totals.ts';

export interface PieceMeasure {
  readonly kind: 'piece';
  /**
   * The key is left out when the product has no usable base unit name, so readers must supply
   * their own fallback.
   */
  readonly unitName?: string;
  readonly showPriceSuffix?: true;
}

export interface PackMeasure {
  readonly kind: 'pack';
  readonly unitName: string;
  /**
   * Has passed isValidPackRatio when the measure is built in this module, so a ratio of 1 never
   * gets here.
   */
  readonly ratio: number;
  /** Quantities and prices are shown per pack, otherwise per piece. */
  readonly displayAsPack: boolean;
  /**
   * Filled from the catalog only; a measure read from a stored line has neither this name nor the
   * suffix flag below.
   */
  readonly baseUnitName?: string;
  readonly showBasePriceSuffix?: true;
}

export interface ContinuousMeasure {
  readonly kind: 'continuous';
  readonly dimension: MeasureDimension;
  readonly unit: ContinuousUnit;
}

/** How a product or a document line is counted. */
export type QuantityMeasure = PieceMeasure | PackMeasure | ContinuousMeasure;

/** The names of a measure, and the quantities and prices that it allows. */
export interface MeasureCapabilities {
  readonly kind: QuantityMeasure['kind'];
  readonly dimension: MeasureDimension | undefined;
  readonly supportsMultiSpec: boolean;
  readonly supportsPackConversion: boolean;
  readonly quantityInputMode: 'decimal' | 'integer';
  readonly quantityEntryMode: 'scalar';
  readonly maxQuantityDecimals: number;
  readonly maxUnitPriceDecimals: number;
  readonly unitId: ContinuousUnitId | undefined;
  /**
   * Undefined for a piece without a name, where measureQuantityUnitName would answer 个 instead.
   */
  readonly unitSymbol: string | undefined;
  readonly unitLabel: string | undefined;
  readonly priceSuffix: string;
  readonly badgeText: string | undefined;
  readonly voiceQuantityPurpose: 'QUANTITY_DECIMAL' | 'QUANTITY_INTEGER';
}

export interface MeasuredValue<Value extends number = number> {
  readonly value: Value;
  readonly measure: QuantityMeasure;
}

/** Names the pieces of a pack whose product has no base unit of its own. */
export const UNNAMED_PIECE_UNIT = '个';
const PIECE_PRICE_DECIMALS = 2;

/**
 * Frozen because the same object is handed to many callers, and a change by one of them would
 * reach all the others.
 */
export const PIECE_MEASURE: PieceMeasure = Object.freeze({ kind: 'piece' });

/**
 * A measured unit beats the pack fields: a product in 公斤 with a pack ratio of 12 is still
 * continuous, and its ratio is ignored.
 */
export function measureFromCatalog(
  product: ProductMeasureFields & {
    readonly baseUnitName?: string | null | undefined;
    readonly showBaseUnitPriceSuffix?: boolean | null | undefined;
  },
  pack: LinePackFields,
): QuantityMeasure {
  const unit = resolveProductMeasureUnit(product);
  if (unit) return continuousMeasure(unit);

  const baseUnitName = normalizeBaseUnitName(product.baseUnitName);
  const showSuffix = product.showBaseUnitPriceSuffix === true;
  if (isValidPackRatio(pack.packRatio)) {
    // Spreading false or undefined adds nothing, so optional keys are absent rather than set to
    // undefined.
    return {
      ...packMeasure(pack, pack.packRatio),
      ...(baseUnitName !== undefined && { baseUnitName }),
      ...(showSuffix && { showBasePriceSuffix: true }),
    };
  }
  // With neither a name nor a suffix there is nothing to store, so the shared constant is returned
  // and can be compared by identity.
  if (baseUnitName === undefined && !showSuffix) return PIECE_MEASURE;
  return {
    kind: 'piece',
    ...(baseUnitName !== undefined && { unitName: baseUnitName }),
    ...(showSuffix && { showPriceSuffix: true }),
  };
}

/**
 * Follows the order of measureFromCatalog but knows only the line's own pack fields. A missing
 * snapshot or an invalid ratio ends as plain pieces.
 */
export function measureFromLineSnapshot(snapshot: LinePackFields | null | undefined): QuantityMeasure {
  if (!snapshot) return PIECE_MEASURE;
  // Must come before the ratio check: a pack name such as kg, on a line that isn't priced per
  // pack, stands for a measured unit and not for a pack.
  const unit = resolveContinuousLineUnit(snapshot);
  if (unit) return continuousMeasure(unit);
  return isValidPackRatio(snapshot.packRatio) ? packMeasure(snapshot, snapshot.packRatio) : PIECE_MEASURE;
}

function continuousMeasure(unit: ContinuousUnit): ContinuousMeasure {
  return { kind: 'continuous', dimension: unit.dimension, unit };
}

function packMeasure(pack: LinePackFields, ratio: number): PackMeasure {
  // The ratio comes as a separate argument because the caller has already narrowed it to a number.
  // A null or missing isPackPrice means display per piece.
  return {
    kind: 'pack',
    unitName: formatPackUnitSuffix(pack.packUnitName),
    ratio,
    displayAsPack: pack.isPackPrice === true,
  };
}

export function isContinuousMeasure(measure: QuantityMeasure): measure is ContinuousMeasure {
  return measure.kind === 'continuous';
}

/**
 * Gives the ratio only when amounts are shown per pack. A pack of 12 that is shown per piece
 * yields undefined, just like pieces and continuous goods.
 */
export function measureDisplayRatio(measure: QuantityMeasure): number | undefined {
  return measure.kind === 'pack' && measure.displayAsPack ? measure.ratio : undefined;
}

export function formatPriceUnitSuffix(unit: string | null | undefined): string {
  // Null, undefined and names made of blanks all end as an empty suffix, so no lone slash appears.
  const name = unit?.trim();
  return name ? `/${name}` : '';
}

export function formatMeasuredPriceSuffix(measure: QuantityMeasure): string {
  switch (measure.kind) {
    case 'continuous':
      return formatPriceUnitSuffix(measure.unit.symbol);
    case 'pack':
      if (measure.displayAsPack) return formatPriceUnitSuffix(measure.unitName);
      // A pack that is priced per piece shows a suffix only if the product asks for it, and then
      // names the base unit and not the pack.
      return measure.showBasePriceSuffix ? basePriceSuffix(measure.baseUnitName) : '';
    case 'piece':
      return measure.showPriceSuffix ? basePriceSuffix(measure.unitName) : '';
  }
}

function basePriceSuffix(baseUnitName: string | undefined): string {
  // Falls back to the default base unit 件, while shown quantities fall back to 个.
  return formatPriceUnitSuffix(baseUnitName ?? DEFAULT_BASE_UNIT);
}

/**
 * Computes the suffix once for both branches, then splits measured goods from counted ones. Packs
 * and pieces share the second branch because they differ only in kind, unit name and suffix.
 */
export function resolveMeasureCapabilities(measure: QuantityMeasure): MeasureCapabilities {
  const priceSuffix = formatMeasuredPriceSuffix(measure);
  if (measure.kind === 'continuous') {
    const { dimension, unit } = measure;
    // The quantity decimals come from the unit itself, for example 2 for cm, while the price
    // precision is the same for all continuous units.
    return {
      kind: 'continuous',
      dimension,
      supportsMultiSpec: false,
      supportsPackConversion: false,
      quantityInputMode: 'decimal',
      quantityEntryMode: 'scalar',
      maxQuantityDecimals: unit.decimals,
      maxUnitPriceDecimals: UNIT_PRICE_DECIMAL_PLACES,
      unitId: unit.id,
      unitSymbol: unit.symbol,
      unitLabel: unit.label,
      priceSuffix,
      badgeText: `${MEASURE_DIMENSION_LABELS[dimension]} · ${unit.symbol}`,
      voiceQuantityPurpose: 'QUANTITY_DECIMAL',
    };
  }
  // A pack always has a name to show, but a plain piece may leave this undefined, and both symbol
  // and label then stay undefined.
  const unitName = measure.kind === 'pack' ? shownUnitOfPack(measure) : measure.unitName;
  return {
    kind: measure.kind,
    dimension: undefined,
    supportsMultiSpec: true,
    supportsPackConversion: true,
    quantityInputMode: 'integer',
    quantityEntryMode: 'scalar',
    maxQuantityDecimals: 0,
    maxUnitPriceDecimals: PIECE_PRICE_DECIMALS,
    unitId: undefined,
    unitSymbol: unitName,
    unitLabel: unitName,
    priceSuffix,
    badgeText: undefined,
    voiceQuantityPurpose: 'QUANTITY_INTEGER',
  };
}

function shownUnitOfPack(measure: PackMeasure): string {
  return measure.displayAsPack ? measure.unitName : (measure.baseUnitName ?? UNNAMED_PIECE_UNIT);
}

/** The name that follows a shown quantity. */
export function measureQuantityUnitName(measure: QuantityMeasure): string {
  switch (measure.kind) {
    case 'continuous':
      return measure.unit.symbol;
    case 'pack':
      return shownUnitOfPack(measure);
    case 'piece':
      return measure.unitName ?? UNNAMED_PIECE_UNIT;
  }
}

/**
 * Keeps the narrower number type of the value, so a branded or literal number isn't widened when
 * it is paired with its measure.
 */
export function measuredQuantity<Value extends number>(
  value: Value,
  measure: QuantityMeasure,
): MeasuredValue<Value> {
  return { value, measure };
}

export function measuredPrice<Value extends number>(
  value: Value,
  measure: QuantityMeasure,
): MeasuredValue<Value> {
  return { value, measure };
}
