import { getMeasureDimensionSpecs } from '../units/measure-dimensions.ts';
import { MEASURE_DIMENSIONS, type MeasureDimension } from '../units/measure-units.ts';
import { DEAL_WORDS, joinWords, PACK_COUNT_WORDS, QUANTITY_WORDS } from './quantity-words.ts';

/** The headers that suppliers print, with the misreadings of recognisers. */
const HEADER_WORDS = {
  款号: ['款号', '货号', '货名', '款号/货号', '货号/品名', '软号'],
  名称: [
    '名称',
    '商品名称',
    '商品名',
    '品名',
    '古称',
    '音你',
    '音称',
    '会际',
    '育标',
    '音标',
    '名标',
    '台称',
    '育称',
    '名除',
    '吉称',
  ],
  商品: ['商品', '面品', '高品', '局品'],
  数量: ['数量', '敷量', '数', '量', '数重', '数最', '数星', '教量'],
  单价: ['单价', '进价', '批发价', '含税单价', '单伦', '票价'],
  金额: ['金额', '金领', '全额'],
  小计: ['小计', '小it', '小让', '小', '小针', '小汁'],
  合计: ['合计', '合it'],
  颜色: ['颜色'],
  尺码: ['尺码', '尺寸', '规格', '多规格'],
  品牌: ['品牌'],
  序: ['序', '序号'],
  备注: ['备注', '鱼注'],
} as const;

const PRICES = ['单价', '价'];

/** Words for the price paid stand before those for the asking price. */
export const PRICE_WORDS: readonly string[] = [
  ...joinWords(['折后', '折扣', '优惠', '结算', '成交', '实际', '实'], PRICES),
  '单价',
  ...joinWords([...DEAL_WORDS, '供货', '出厂', '批'], PRICES),
  '价格',
  '价钱',
  '售价',
  '价',
  '单份',
];

/** Words of delivery notes alone: on a hang tag, 售价 is what customers pay. */
const DELIVERY_NOTE_WORDS = {
  款号: ['款'],
  颜色: ['色', '色号', '花色'],
  尺码: ['码', '码数', '鞋码'],
  数量: [...QUANTITY_WORDS, ...PACK_COUNT_WORDS],
  单价: PRICE_WORDS,
  金额: [
    '总金额',
    '总价',
    '总额',
    '价税合计',
    ...joinWords([...DEAL_WORDS, '折后', '优惠后', '含税', '实付', '应付', '实际'], ['金额']),
  ],
  序: ['行号', '项次'],
};

type HeaderMappings = ReadonlyMap<string, string>;

function mapWords(words: Readonly<Record<string, readonly string[]>>): HeaderMappings {
  return new Map(
    Object.entries(words).flatMap(([canonical, variants]) =>
      variants.map((variant) => [variant, canonical] as const),
    ),
  );
}

export const PURCHASE_OCR_COLUMN_MAPPINGS = mapWords(HEADER_WORDS);

export const PURCHASE_OCR_ALLOWED_TABLE_HEADERS: ReadonlySet<string> = new Set(Object.keys(HEADER_WORDS));

/** Known while any measure dimension is enabled. */
export const PURCHASE_OCR_BASE_UNIT_COLUMN_MAPPINGS: HeaderMappings = new Map([
  ['单位', '单位'],
  ['计量单位', '单位'],
  ['计价单位', '单位'],
  ['单价单位', '单价单位'],
]);

/** Headers about the customer that a delivery note prints beside the goods. */
export const PURCHASE_OCR_REJECTED_TABLE_HEADER_NAMES: ReadonlySet<string> = new Set([
  '客户名称',
  '客户电话',
  '客户地址',
  '累计欠款',
  '上次欠款',
  '本单欠款',
]);

/** Two headers that the recogniser took for one. */
export const PURCHASE_OCR_SPLIT_PATTERNS: ReadonlyMap<string, readonly [string, string]> = new Map([
  ['商品颜色', ['商品', '颜色']],
  ['颜色数量', ['颜色', '数量']],
  ['数量单价', ['数量', '单价']],
  ['单价金额', ['单价', '金额']],
  ['单价小计', ['单价', '小计']],
  ['单价合计', ['单价', '合计']],
  ['序号款号', ['序号', '款号']],
  ['款号名称', ['款号', '名称']],
  ['款号颜色', ['款号', '颜色']],
  ['名称数量', ['名称', '数量']],
  ['货号颜色', ['货号', '颜色']],
  ['颜色尺码', ['颜色', '尺码']],
  ['尺码数量', ['尺码', '数量']],
]);

export const PURCHASE_OCR_HEADER_KEYWORDS: readonly string[] = [
  '款号',
  '货号',
  '数量',
  '单价',
  '金额',
  '小计',
  '合计',
  '颜色',
  '尺码',
  '规格',
  '多规格',
];

export const PURCHASE_OCR_COMPACT_VALUE_HEADERS: ReadonlySet<string> = new Set(['款号', '商品']);

export interface PurchaseOcrHeaderOptions {
  readonly enabledDimensions?: readonly MeasureDimension[] | undefined;
}

/** A header that names its unit, as "重量(kg)" and "单价/斤" do. */
export interface EmbeddedHeaderParts {
  readonly base: string;
  readonly suffix: string;
}

const EMBEDDED_UNIT_FORMS = [
  /^([^\s(（/／]+)\s*[(（]([^)）]+)[)）]$/,
  /^([^\s(（/／]+)\s*[/／]\s*([^\s()（）]+)$/,
] as const;
const CURRENCY_PREFIX = /^[元￥¥]\s*[/／]\s*/;
/** Brackets without a unit, as in "单价(元)", "单价(含税)" and "单价(不含运费)". */
const NO_PRICE_UNIT = /^(?:[元￥¥]|人民币|不?含.+)?$/;

export function measureQuantityWords(dimensions: readonly MeasureDimension[]): readonly string[] {
  return getMeasureDimensionSpecs(dimensions).flatMap((spec) => spec.ocrHeaderQuantityAliases);
}

function mappingsOfMeasures(dimensions: readonly MeasureDimension[]): HeaderMappings {
  return new Map([
    ...PURCHASE_OCR_COLUMN_MAPPINGS,
    ...mapWords(DELIVERY_NOTE_WORDS),
    ...PURCHASE_OCR_BASE_UNIT_COLUMN_MAPPINGS,
    ...measureQuantityWords(dimensions).map((word) => [word, '数量'] as const),
  ]);
}

const ALL_KNOWN_MEASURE_COLUMN_MAPPINGS = mappingsOfMeasures(MEASURE_DIMENSIONS);

function mappingsFor(dimensions: readonly MeasureDimension[]): HeaderMappings {
  if (dimensions.length === 0) return PURCHASE_OCR_COLUMN_MAPPINGS;
  // Every cell of a note may be a header.
  return dimensions === MEASURE_DIMENSIONS
    ? ALL_KNOWN_MEASURE_COLUMN_MAPPINGS
    : mappingsOfMeasures(dimensions);
}

export function splitEmbeddedHeaderBaseAndSuffix(header: string): EmbeddedHeaderParts | undefined {
  const text = header.trim();
  for (const form of EMBEDDED_UNIT_FORMS) {
    const [, base = '', suffix = ''] = form.exec(text) ?? [];
    if (base !== '' && suffix.trim() !== '') return { base, suffix: suffix.trim() };
  }
  return undefined;
}

/** Only quantities and prices have a unit in their header: "款号/货号" and "金额(元)" stay whole. */
function stripEmbeddedUnitFromHeader(header: string, mappings: HeaderMappings): string {
  const base = splitEmbeddedHeaderBaseAndSuffix(header)?.base ?? '';
  const canonical = mappings.get(base);
  return canonical === '数量' || canonical === '单价' ? base : header.trim();
}

export function extractHeaderEmbeddedUnit(header: string): string | undefined {
  const parts = splitEmbeddedHeaderBaseAndSuffix(header);
  if (!parts || ALL_KNOWN_MEASURE_COLUMN_MAPPINGS.get(parts.base) !== '数量') return undefined;
  return parts.suffix;
}

export function extractPriceHeaderEmbeddedUnit(header: string): string | undefined {
  const parts = splitEmbeddedHeaderBaseAndSuffix(header);
  if (!parts || ALL_KNOWN_MEASURE_COLUMN_MAPPINGS.get(parts.base) !== '单价') return undefined;
  const unit = parts.suffix.replace(CURRENCY_PREFIX, '').trim();
  return NO_PRICE_UNIT.test(unit) ? undefined : unit;
}

/** The word by which the rules know a column; a header outside the vocabulary stays as it is. */
export function normalizePurchaseOcrTableHeader(
  header: string,
  { enabledDimensions = [] }: PurchaseOcrHeaderOptions = {},
): string {
  const mappings = mappingsFor(enabledDimensions);
  const word = enabledDimensions.length > 0 ? stripEmbeddedUnitFromHeader(header, mappings) : header.trim();
  return mappings.get(word) ?? word;
}

export function resolvePurchaseOcrAllowedTableHeader(
  header: string,
  options: PurchaseOcrHeaderOptions = {},
): string | undefined {
  const word = normalizePurchaseOcrTableHeader(header, options);
  return mappingsFor(options.enabledDimensions ?? []).has(word) ? word : undefined;
}

export function isPurchaseOcrRejectedTableHeader(header: string): boolean {
  return PURCHASE_OCR_REJECTED_TABLE_HEADER_NAMES.has(header.trim());
}

export function splitPurchaseOcrCompoundHeader(header: string): readonly [string, string] | undefined {
  return PURCHASE_OCR_SPLIT_PATTERNS.get(header.trim());
}

/** The words by which the header row is found. */
export function getPurchaseOcrHeaderKeywords({
  enabledDimensions = [],
}: PurchaseOcrHeaderOptions = {}): readonly string[] {
  if (enabledDimensions.length === 0) return PURCHASE_OCR_HEADER_KEYWORDS;
  return [...PURCHASE_OCR_HEADER_KEYWORDS, ...measureQuantityWords(enabledDimensions), '单位'];
}
