/*
 * Holds the table of units for weight, length and area, and turns text into its rows in two ways.
 * Typed text and product fields go through the aliases, while the pack unit name of a document
 * line has to be a unit's symbol. The lookup maps for both are built once, when the module loads,
 * from the table and the alias record. Products, lines and totals are then judged by whether such
 * a lookup finds a unit, and a failed lookup means counting in pieces. The SQL condition at the
 * end restates the line check, so a change to one has to be made in the other.
 */
import { escapePattern } from '../text/matching.ts';
import { isValidPackRatio } from './pack.ts';

export const MEASURE_DIMENSIONS = ['weight', 'length', 'area'] as const;
export type MeasureDimension = (typeof MEASURE_DIMENSIONS)[number];

/**
 * `satisfies` makes a missing label a compile error and still keeps the literal types.
 */
export const MEASURE_DIMENSION_LABELS = {
  weight: '称重',
  length: '长度',
  area: '面积',
} as const satisfies Record<MeasureDimension, string>;

export const MEASURE_UNIT_DECIMAL_PLACES = 4;

/**
 * A new id also needs a row in CONTINUOUS_UNITS. The compiler doesn't ask for it, and aliases of
 * an id without a row resolve to undefined.
 */
export const CONTINUOUS_UNIT_IDS = ['kg', 'jin', 'g', 'm', 'cm', 'm2'] as const;
export type ContinuousUnitId = (typeof CONTINUOUS_UNIT_IDS)[number];

export interface ContinuousUnit {
  /** Stored on products. */
  readonly id: ContinuousUnitId;
  readonly dimension: MeasureDimension;
  /** Shown after numbers and stored on document lines as their pack unit name. */
  readonly symbol: string;
  readonly label: string;
  /**
   * Differs from `label` for two units: 公斤 beside 千克, and 平方 beside 平方米.
   */
  readonly colloquialLabel: string;
  /**
   * Most decimal places of a quantity in this unit; 0 would mean whole numbers.
   */
  readonly decimals: number;
  /** One unit in grams, millimetres or square centimetres: only ratios within a dimension mean anything. */
  readonly baseFactor: number;
}

/**
 * Stands outside the table so that the default unit and the table row are one object.
 */
const KILOGRAM: ContinuousUnit = {
  id: 'kg',
  dimension: 'weight',
  symbol: 'kg',
  label: '千克',
  colloquialLabel: '公斤',
  decimals: MEASURE_UNIT_DECIMAL_PLACES,
  baseFactor: 1000,
};

/**
 * Used just by the helpers that must return something to show. The resolving functions give
 * undefined instead, so unknown text isn't taken for kilograms there.
 */
export const DEFAULT_CONTINUOUS_UNIT = KILOGRAM;

/**
 * The order of the rows is the order of every list and description made from them. Factors convert
 * by division within a dimension: 1 kg is 1000 / 500 = 2 jin, and 1 m is 1000 / 10 = 100 cm.
 */
export const CONTINUOUS_UNITS: readonly ContinuousUnit[] = [
  KILOGRAM,
  {
    id: 'jin',
    dimension: 'weight',
    symbol: '斤',
    label: '斤',
    colloquialLabel: '斤',
    decimals: MEASURE_UNIT_DECIMAL_PLACES,
    baseFactor: 500,
  },
  {
    id: 'g',
    dimension: 'weight',
    symbol: 'g',
    label: '克',
    colloquialLabel: '克',
    decimals: MEASURE_UNIT_DECIMAL_PLACES,
    baseFactor: 1,
  },
  {
    id: 'm',
    dimension: 'length',
    symbol: 'm',
    label: '米',
    colloquialLabel: '米',
    decimals: MEASURE_UNIT_DECIMAL_PLACES,
    baseFactor: 1000,
  },
  {
    id: 'cm',
    dimension: 'length',
    symbol: 'cm',
    label: '厘米',
    colloquialLabel: '厘米',
    decimals: 2,
    baseFactor: 10,
  },
  {
    id: 'm2',
    dimension: 'area',
    symbol: '㎡',
    label: '平方米',
    colloquialLabel: '平方',
    decimals: MEASURE_UNIT_DECIMAL_PLACES,
    baseFactor: 10000,
  },
];

/**
 * Keys are written in lower case because input is lower-cased before its second lookup: M² is
 * found as m². A key with a capital letter would match only when typed exactly so. Every unit id
 * must be a key as well, since products and totals look their ids up here.
 */
export const CONTINUOUS_UNIT_ALIASES: Readonly<Record<string, ContinuousUnitId>> = {
  kg: 'kg',
  kgs: 'kg',
  公斤: 'kg',
  千克: 'kg',
  jin: 'jin',
  斤: 'jin',
  市斤: 'jin',
  g: 'g',
  克: 'g',
  公克: 'g',
  m: 'm',
  米: 'm',
  公尺: 'm',
  cm: 'cm',
  厘米: 'cm',
  公分: 'cm',
  m2: 'm2',
  'm²': 'm2',
  '㎡': 'm2',
  平米: 'm2',
  平方: 'm2',
  平方米: 'm2',
};

/** Longer aliases first, so that a pattern takes 平方米 whole and does not stop at 平方. */
export const CONTINUOUS_UNIT_ALIAS_TOKENS: readonly string[] = Object.keys(CONTINUOUS_UNIT_ALIASES).sort(
  (left, right) => right.length - left.length || (left < right ? -1 : 1),
);

const unitsById = new Map(CONTINUOUS_UNITS.map((unit) => [unit.id, unit]));
/**
 * Symbols have to be unique, or a later row would replace an earlier one.
 */
const unitsBySymbol = new Map(CONTINUOUS_UNITS.map((unit) => [unit.symbol, unit]));
/**
 * A Map finds only its own keys, where indexing the record with text such as constructor would
 * reach inherited properties.
 */
const unitsByAlias = new Map(
  Object.entries(CONTINUOUS_UNIT_ALIASES).map(([alias, id]) => [alias, unitsById.get(id)]),
);

/** A total over several units, or over units and pieces. */
export const MIXED_TOTAL_UNIT = 'mixed';
export type ContinuousTotalUnit = ContinuousUnitId | typeof MIXED_TOTAL_UNIT;

export interface ProductMeasureFields {
  /**
   * Null or undefined for a product counted in pieces.
   */
  readonly measureUnit?: string | null | undefined;
}

export interface LinePackFields {
  readonly isPackPrice?: boolean | null | undefined;
  /**
   * Makes the line a pack line only as a whole number of at least 2; 1 is the same as no ratio.
   */
  readonly packRatio?: number | null | undefined;
  readonly packUnitName?: string | null | undefined;
}

export function getUnitsForDimension(dimension: MeasureDimension): readonly ContinuousUnit[] {
  return getUnitsForDimensions([dimension]);
}

/**
 * Filters the table, so the result keeps the table's order and a dimension given twice adds
 * nothing.
 */
export function getUnitsForDimensions(dimensions: readonly MeasureDimension[]): readonly ContinuousUnit[] {
  return CONTINUOUS_UNITS.filter((unit) => dimensions.includes(unit.dimension));
}

/**
 * Takes exact ids only; aliases and capitals fail, unlike in `resolveContinuousUnitInput`.
 */
export function isContinuousUnitId(value: unknown): value is ContinuousUnitId {
  return CONTINUOUS_UNIT_IDS.some((id) => id === value);
}

export function resolveContinuousUnitInput(
  value: unknown,
  allowedDimensions?: readonly MeasureDimension[],
): ContinuousUnit | undefined {
  if (typeof value !== 'string') return undefined;
  // The text is tried as it stands, then trimmed and in lower case, so " KG " is found as kg.
  const unit = unitsByAlias.get(value) ?? unitsByAlias.get(value.trim().toLowerCase());
  // Undefined dimensions set no limit, while an empty list goes on to the next line and rejects
  // every unit.
  if (unit === undefined || allowedDimensions === undefined) return unit;
  return allowedDimensions.includes(unit.dimension) ? unit : undefined;
}

/**
 * Doesn't change the case or try aliases: " 斤 " is found, but KG and jin aren't.
 */
export function resolveContinuousSnapshotUnit(value: unknown): ContinuousUnit | undefined {
  return typeof value === 'string' ? unitsBySymbol.get(value.trim()) : undefined;
}

/** A fragment for callers' regular expressions that matches the aliases as written, in lower case. */
export function continuousUnitAliasPattern(
  options: {
    readonly dimensions?: readonly MeasureDimension[] | undefined;
    readonly unitIds?: readonly ContinuousUnitId[] | undefined;
  } = {},
): string {
  const { dimensions, unitIds } = options;
  // Filtering keeps the longest-first order, on which whole matches depend. Both options must
  // allow a token: weight together with the unit m leaves none.
  const tokens = CONTINUOUS_UNIT_ALIAS_TOKENS.filter((token) => {
    const unit = resolveContinuousUnitInput(token, dimensions);
    return unit !== undefined && (unitIds === undefined || unitIds.includes(unit.id));
  });
  // Without this, no tokens would give `(?:)`, which matches the empty text anywhere.
  if (tokens.length === 0) return '(?!)';
  // The group keeps the alternatives together inside a larger expression and, being non-capturing,
  // doesn't shift the caller's group numbers.
  return `(?:${tokens.map(escapePattern).join('|')})`;
}

/**
 * Hides unknown text behind kilograms, so it suits display but not validation.
 */
function unitOrDefault(value: unknown): ContinuousUnit {
  return resolveContinuousUnitInput(value) ?? DEFAULT_CONTINUOUS_UNIT;
}

export function continuousUnitSymbol(value: unknown): string {
  return unitOrDefault(value).symbol;
}

export function continuousUnitLabel(value: unknown): string {
  return unitOrDefault(value).label;
}

export function continuousUnitColloquialLabel(value: unknown): string {
  return unitOrDefault(value).colloquialLabel;
}

/**
 * Gives the decimals of kilograms for a missing unit, where `resolveProductQuantityDecimals` gives
 * 0.
 */
export function continuousUnitDecimals(value: unknown): number {
  return unitOrDefault(value).decimals;
}

export function resolveProductQuantityDecimals(measureUnit: unknown): number {
  return resolveContinuousUnitInput(measureUnit)?.decimals ?? 0;
}

/** The `step` of a number input field. */
export function resolveProductQuantityInputStep(measureUnit: unknown): 'any' | '1' {
  // With `any` the field accepts every decimal number, so it doesn't enforce the unit's own limit,
  // such as 2 decimals for cm.
  return resolveProductQuantityDecimals(measureUnit) > 0 ? 'any' : '1';
}

export function describeMeasureUnitPrecision(dimensions?: readonly MeasureDimension[]): string {
  const units = dimensions === undefined ? CONTINUOUS_UNITS : getUnitsForDimensions(dimensions);
  return units
    .map(({ symbol, decimals }) =>
      decimals === 0 ? `${symbol} 为整数` : `${symbol} 最多 ${decimals} 位小数`,
    )
    .join('，');
}

/** The unit that a stored document line is measured in; undefined for lines counted in pieces or packs. */
export function resolveContinuousLineUnit(line: LinePackFields): ContinuousUnit | undefined {
  // Comes before the symbol because a pack line may carry one too: kg with a ratio of 2 is a pack
  // of two, not a weight.
  if (line.isPackPrice || isValidPackRatio(line.packRatio)) return undefined;
  return resolveContinuousSnapshotUnit(line.packUnitName);
}

export function isContinuousLineSnapshot(line: LinePackFields): boolean {
  return resolveContinuousLineUnit(line) !== undefined;
}

export function resolveProductMeasureUnit(
  product: ProductMeasureFields | null | undefined,
): ContinuousUnit | undefined {
  return resolveContinuousUnitInput(product?.measureUnit);
}

/**
 * An alias is enough here, so a product with 公斤 counts as measured although
 * `hasValidProductQuantityUnit` refuses it.
 */
export function isContinuousProduct(product: ProductMeasureFields | null | undefined): boolean {
  return resolveProductMeasureUnit(product) !== undefined;
}

/** A measured product has a single spec, no pack price and no base unit of its own. */
export function hasValidProductQuantityUnit(
  product: ProductMeasureFields & {
    readonly baseUnitName?: string | null | undefined;
    readonly specMode?: string | null | undefined;
    readonly isPackPrice?: boolean | null | undefined;
  },
): boolean {
  // The loose comparison covers undefined as well. An empty text isn't let through and fails as an
  // unknown id below.
  if (product.measureUnit == null) return true;
  if (product.baseUnitName?.trim()) return false;
  return isContinuousUnitId(product.measureUnit) && product.specMode === 'single' && !product.isPackPrice;
}

/**
 * Compares the stored text, not the unit it names: kg and 公斤 differ, while null and undefined are
 * the same.
 */
export function isSameProductQuantityUnit(left: ProductMeasureFields, right: ProductMeasureFields): boolean {
  return (left.measureUnit ?? null) === (right.measureUnit ?? null);
}

/** The unit of a total over products' measure units; undefined when all of them count in pieces. */
export function resolveContinuousTotalUnit(units: Iterable<unknown>): ContinuousTotalUnit | undefined {
  let found: ContinuousUnitId | undefined;
  let hasPieces = false;
  for (const entry of units) {
    const id = resolveContinuousUnitInput(entry)?.id;
    // Unknown text counts as pieces, just like null.
    if (id === undefined) hasPieces = true;
    else if (found !== undefined && found !== id) return MIXED_TOTAL_UNIT;
    else found = id;
    // Tested after each entry, so pieces and units are noticed in either order: for null then kg,
    // the first sets `hasPieces` and the second `found`, and the total is mixed.
    if (hasPieces && found !== undefined) return MIXED_TOTAL_UNIT;
  }
  return found;
}

export function resolveContinuousSnapshotTotalUnit(
  lines: Iterable<LinePackFields>,
): ContinuousTotalUnit | undefined {
  // Hands over ids, which are aliases of themselves and resolve again. A piece or pack line gives
  // undefined and counts as pieces.
  return resolveContinuousTotalUnit(Array.from(lines, (line) => resolveContinuousLineUnit(line)?.id));
}

/** `isContinuousLineSnapshot` as an SQL condition; `alias` is the caller's own table alias, never input. */
export function sqlContinuousLineSnapshotPredicate(alias: string, unitId?: string): string {
  // `unitId` is only compared with the table and never becomes part of the SQL text.
  const units = unitId ? CONTINUOUS_UNITS.filter((unit) => unit.id === unitId) : CONTINUOUS_UNITS;
  // The symbols are written as plain literals, so a symbol in the table mustn't contain a single
  // quote.
  const symbols = units.map((unit) => `'${unit.symbol}'`).join(', ');
  // `COALESCE` is needed because NULL = 0 isn't true in SQL and would drop rows without a flag. A
  // row with NULL, NULL and kg passes all three parts; a ratio of 12 fails the second.
  return (
    `COALESCE(CAST(${alias}.is_pack_price AS INTEGER), 0) = 0` +
    ` AND (${alias}.pack_ratio IS NULL OR ${alias}.pack_ratio < 2)` +
    ` AND TRIM(COALESCE(${alias}.pack_unit_name, '')) IN (${symbols})`
  );
}
