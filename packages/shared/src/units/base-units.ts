/*
 * Checks, compares and resolves the names of units that goods are counted in, and keeps measures
 * such as kg or 尺 out of them. Trimming and the form check sit in one normalizing function, on
 * which the validators and the product lookup build. The common validator then refuses supported
 * measure units; the custom one first looks for a wider range of measures and falls back to the
 * common one. Preset lists are filtered through the common validator.
 */
import { getMeasureDimensionSpec } from './measure-dimensions.ts';
import {
  type ContinuousUnit,
  MEASURE_DIMENSIONS,
  type MeasureDimension,
  resolveContinuousUnitInput,
} from './measure-units.ts';

export const DEFAULT_BASE_UNIT = '件';
/**
 * Counted with `length` after trimming, so in UTF-16 units: a character outside the basic plane
 * takes two.
 */
export const BASE_UNIT_MAX_LENGTH = 6;
export const MAX_BASE_UNIT_PRESETS = 24;
export const DEFAULT_BASE_UNIT_PRESETS: readonly string[] = [
  DEFAULT_BASE_UNIT,
  '个',
  '双',
  '条',
  '套',
  '瓶',
  '袋',
  '支',
  '本',
  '张',
  '把',
  '台',
  '桶',
];
export const BASE_UNIT_SETTINGS_KEY = 'baseUnit';
export const BASE_UNIT_INVALID_MESSAGE = `基本单位需为 1-${BASE_UNIT_MAX_LENGTH} 个字符，且不能包含空格或 /¥￥=× 符号`;
export const BASE_UNIT_CONTINUOUS_RESERVED_MESSAGE = '不能使用称重/长度/面积连续计量单位作为基本单位';

/**
 * `\s` also covers the full-width space. There is no g flag, so `test` keeps no position between
 * calls and the shared regex can be reused.
 */
const INVALID_BASE_UNIT_CHARS_REGEX = /[\s/／¥￥=×]/;

/** Measures that the system doesn't sell by: as a base unit they would pass for a weight, length or area. */
const otherMeasureNames: Readonly<Record<MeasureDimension, ReadonlySet<string>>> = {
  weight: wordSet(`
    重量 吨 噸 公吨 公噸 英吨 美吨 t ton tons tonne tonnes 千斤 担 擔 市担 市擔 台斤 臺斤 台两 臺兩 两
    兩 市两 市兩 钱 錢 市钱 市錢 毫克 mg 微克 μg ug mcg 纳克 奈克 ng 磅 英磅 lb lbs pound pounds 盎司
    安士 oz ounce ounces 克拉 ct gram grams kilogram kilograms kilo kilos
  `),
  length: wordSet(`
    长度 長度 丈 市丈 尺 市尺 寸 市寸 里 市里 华里 華里 海里 海浬 毫米 公厘 公釐 mm 微米 μm um 纳米 奈米
    nm 分米 dm 千米 公里 km 英寸 英吋 吋 英尺 英呎 呎 英里 哩 英哩 码 碼 英码 英碼 ft in yd yds mi nmi
    inch inches foot feet yard yards mile miles meter meters metre metres
  `),
  area: wordSet(`
    面积 面積 方 平 坪 亩 畝 市亩 市畝 公亩 公畝 公顷 公頃 顷 頃 英亩 英畝 acre acres ha 方尺 方寸 平尺
    方呎 平方公尺 mm2 cm2 dm2 km2 ft2 in2 yd2 mi2 sqm sqft sqin sqyd sqmi
  `),
};

/**
 * Must stay a hoisted function declaration, as the table above calls it while the module loads.
 * Without the trim, the line breaks around the words would put an empty string into the set. Words
 * have to be in lower case and NFKC form, because the lookup key is.
 */
function wordSet(words: string): ReadonlySet<string> {
  return new Set(words.trim().split(/\s+/));
}

/** The tenant's choice of base units. */
export interface BaseUnitSettings {
  readonly defaultUnit: string;
  /** Distinct names to pick from, the default first. */
  readonly presets: readonly string[];
}

export interface ProductBaseUnit {
  readonly unitName: string;
  /** Prices are written with "/" and the unit name. */
  readonly showPriceSuffix: boolean;
  /** The name is the product's own. */
  readonly isOverridden: boolean;
}

export interface RefusedMeasureName {
  readonly name: string;
  readonly dimension: MeasureDimension;
  /**
   * Undefined for a measure that is known from the word lists and isn't a supported unit.
   */
  readonly unit: ContinuousUnit | undefined;
}

export type BaseUnitValidation =
  | { readonly ok: true; readonly value: string }
  | { readonly ok: false; readonly error: string; readonly measure?: RefusedMeasureName };

/**
 * Case and character width stay as typed; just the outer blanks go, before the length is taken.
 */
export function normalizeBaseUnitName(raw: unknown): string | undefined {
  if (typeof raw !== 'string') return undefined;
  const name = raw.trim();
  const isValid =
    name !== '' && name.length <= BASE_UNIT_MAX_LENGTH && !INVALID_BASE_UNIT_CHARS_REGEX.test(name);
  return isValid ? name : undefined;
}

export function isSameBaseOrPackUnitExact(left: unknown, right: unknown): boolean {
  if (typeof left !== 'string' || typeof right !== 'string') return false;
  const name = left.trim().toLowerCase();
  return name !== '' && name === right.trim().toLowerCase();
}

export function resolveProductBaseUnit(
  productBaseUnitName: unknown,
  tenantConfig?: Partial<Pick<BaseUnitSettings, 'defaultUnit'>> | null,
): ProductBaseUnit {
  const ownName = normalizeBaseUnitName(productBaseUnitName);
  if (ownName !== undefined) return { unitName: ownName, showPriceSuffix: true, isOverridden: true };
  // A malformed tenant default is treated like a missing one. The suffix depends on the resulting
  // name, so a tenant default of 件 shows none either.
  const unitName = normalizeBaseUnitName(tenantConfig?.defaultUnit) ?? DEFAULT_BASE_UNIT;
  return { unitName, showPriceSuffix: unitName !== DEFAULT_BASE_UNIT, isOverridden: false };
}

export function isReservedContinuousUnitName(name: string): boolean {
  return resolveContinuousUnitInput(name) !== undefined;
}

export function validateBaseUnitName(raw: unknown): BaseUnitValidation {
  const value = normalizeBaseUnitName(raw);
  // Form comes first, so a malformed name gets the form message whatever it means.
  if (value === undefined) return { ok: false, error: BASE_UNIT_INVALID_MESSAGE };
  if (isReservedContinuousUnitName(value)) return { ok: false, error: BASE_UNIT_CONTINUOUS_RESERVED_MESSAGE };
  return { ok: true, value };
}

/** The stricter check of the tenant's own names: one that means a measure is refused with a hint where to go. */
export function validateCustomBaseUnitName(raw: string): BaseUnitValidation {
  // The key serves the lookup alone; messages and results carry the name as typed. NFKC folds ㎡
  // and m² to m2 and full-width letters to plain ones, and "M^2" becomes "m^2", then "m2".
  const key = raw.trim().normalize('NFKC').toLowerCase().replace(/\^2$/, '2');
  const unit = resolveContinuousUnitInput(key);
  const dimension = unit?.dimension ?? findOtherMeasureDimension(key);
  // Measures are sought before the length is checked, so "kilograms" with its nine letters gets
  // the hint and not the form message.
  if (dimension === undefined) return validateBaseUnitName(raw);
  const name = raw.trim();
  return { ok: false, error: describeMeasureRefusal(name, dimension), measure: { name, dimension, unit } };
}

function findOtherMeasureDimension(key: string): MeasureDimension | undefined {
  // Square units are derived from length names: 平方厘米 leaves 厘米, a length, and so is an area
  // without being listed.
  if (key.startsWith('平方') && isLengthName(key.slice('平方'.length))) return 'area';
  return MEASURE_DIMENSIONS.find((dimension) => otherMeasureNames[dimension].has(key));
}

function isLengthName(key: string): boolean {
  return otherMeasureNames.length.has(key) || resolveContinuousUnitInput(key, ['length']) !== undefined;
}

function describeMeasureRefusal(name: string, dimension: MeasureDimension): string {
  // 方 can mean an area or a volume, so the general text, which points to one setting, would
  // mislead.
  if (name === '方') return '「方」可能指面积或体积。按平方米计量请使用「面积商品」，体积计量暂不支持。';
  const { settingsTitle } = getMeasureDimensionSpec(dimension);
  return `「${name}」不能用作按件商品的基本单位。请在「设置 → 业务设置」开启「${settingsTitle}」，并在商品建档时选择对应计量单位。`;
}

export function normalizeBaseUnitPresets(
  defaultUnit: string,
  presets: readonly string[] = DEFAULT_BASE_UNIT_PRESETS,
): string[] {
  const names = new Set<string>();
  for (const offered of [defaultUnit, ...presets]) {
    const validation = validateBaseUnitName(offered);
    // Refused names drop out silently, the default too, so the list can be empty. The set keeps
    // first positions, and the cut comes after it, so duplicates use up no places.
    if (validation.ok) names.add(validation.value);
  }
  return [...names].slice(0, MAX_BASE_UNIT_PRESETS);
}
