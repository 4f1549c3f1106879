import {
  codeContainsItemNo,
  extractItemNoTokens,
  extractProductChineseName,
  hasItemNo,
} from '../naming/item-number.ts';
import type { OptionalText } from '../naming/product-code.ts';
import { OCR_SIZE_TERMS } from '../naming/size-terms.ts';
import { CODE_SEPARATOR } from '../sku/sku-code.ts';
import type { IdentifierField } from './field-vocabulary.ts';

export const PURCHASE_OCR_DISPLAY_CODE_SEPARATOR = '/';

export const PURCHASE_OCR_SIZE_MATRIX_HEADER_NAMES: ReadonlySet<string> = new Set(OCR_SIZE_TERMS);

export const DEFAULT_PURCHASE_OCR_EXCLUDED_FIELD_NAMES: ReadonlySet<string> = new Set([
  '序号',
  '序',
  '描述',
  '数量',
  '件数',
  '单价',
  '小计',
  '合计',
  '金额',
  '备注',
  '库位',
  '颜色',
  '尺码',
  '多规格',
  '品牌',
  '单位',
  '单价单位',
]);

const LETTER_SIZE_PATTERN = /^(?:\d{0,2}X{0,3}[SML]|XXXX[SML]|F)$/;

/** The sizes of small children's clothes, shoes, bras and beds. */
const OTHER_SIZE = /^(?:[3579]|1[1357]|[34]\d\.5|[6-9][05][A-H]|[12]\.\d{1,2}米)$/;
const HEIGHT = String.raw`\d{2,3}(?:[/／]?\d{2,3}[A-C]?)?`;
const SIZE_WITH_HEIGHT = new RegExp(
  `^(?:(\\d{0,2}[SMLXF]+)[/／(（-]${HEIGHT}[)）]?|${HEIGHT}[/／(（-](\\d{0,2}[SMLXF]+)[)）]?)$`,
);

/** 黑, 樱花粉 and 奶茶色, but not 颜色, 货号颜色 and 押金. */
const COLOR_HEADER =
  /^(?:\p{Script=Han}{0,3}[红橙黄绿青蓝兰紫黑白灰粉棕咖杏驼银]|米|卡其|焦糖|(?![花配]).{1,3}(?<!颜)色)$/u;

export interface IdentifierJoinOptions {
  readonly excludedNormalizedNames?: ReadonlySet<string> | undefined;
}

export interface PurchaseOcrLineIdentity {
  readonly itemNos: readonly string[];
  readonly chineseName: string;
}

export interface PurchaseOcrMatchFlags {
  /** The item number, or the name of goods without one, is the candidate's. */
  readonly h: boolean;
  /** The Chinese names are equal. */
  readonly n: boolean;
  /** The price fits. */
  readonly p: boolean;
}

export type PurchaseOcrResolution = 'matched' | 'attention' | 'new_product';

export function formatIdentifierCodeForDisplay(code: OptionalText): string {
  return (code ?? '').replaceAll(CODE_SEPARATOR, PURCHASE_OCR_DISPLAY_CODE_SEPARATOR);
}

export function parseDisplayInputToCanonical(input: OptionalText): string {
  return (input ?? '').trim().replaceAll(PURCHASE_OCR_DISPLAY_CODE_SEPARATOR, CODE_SEPARATOR);
}

/** "90码" and "90#" are the size 90, "110cm" 110, and "M/165" and "165(M)" are M. */
export function matchPurchaseOcrSizeMatrixHeader(header: string): string | undefined {
  const term = header
    .normalize('NFKC')
    .replace(/×/g, 'X')
    .replace(/\s+|\.$/g, '')
    .toUpperCase()
    .replace(/(?<=\.\d+)M$/, '米');
  if (OTHER_SIZE.test(term)) return term;
  const [, letters, otherLetters] = SIZE_WITH_HEIGHT.exec(term) ?? [];
  return [term, term.replace(/(?:码|CM|#)$/, ''), letters ?? otherLetters ?? ''].find((name) =>
    PURCHASE_OCR_SIZE_MATRIX_HEADER_NAMES.has(name),
  );
}

export function isPurchaseOcrSizeMatrixHeader(header: string): boolean {
  return matchPurchaseOcrSizeMatrixHeader(header) !== undefined;
}

/** Bags and hats come in colours alone: 黑, 藏青 and 米白色 may head their quantities as sizes do. */
export function isColorHeader(header: string): boolean {
  return COLOR_HEADER.test(header.trim());
}

/** Whether a column counts the goods of one size or colour. */
export function isMatrixHeader(header: string): boolean {
  return isPurchaseOcrSizeMatrixHeader(header) || isColorHeader(header);
}

/** A lone column headed "160" may hold anything; one headed "XL" holds quantities of that size. */
export function isUnambiguousPurchaseOcrLetterSizeHeader(header: string): boolean {
  return LETTER_SIZE_PATTERN.test(matchPurchaseOcrSizeMatrixHeader(header) ?? '');
}

export function isPurchaseOcrExcludedIdentifierFieldName(
  name: string,
  excludedNames: ReadonlySet<string> = DEFAULT_PURCHASE_OCR_EXCLUDED_FIELD_NAMES,
): boolean {
  return excludedNames.has(name.trim()) || isPurchaseOcrSizeMatrixHeader(name);
}

export function joinExcludedIdentifierFieldsToCode(
  fields: readonly IdentifierField[],
  options: IdentifierJoinOptions = {},
): string {
  const values = fields
    .filter(({ name }) => !isPurchaseOcrExcludedIdentifierFieldName(name, options.excludedNormalizedNames))
    .map(({ value }) => value?.trim() ?? '')
    .filter((value) => value !== '');
  const [first = '', ...others] = values;
  return others.length === 0 ? parseDisplayInputToCanonical(first) : values.join(CODE_SEPARATOR);
}

export function parsePurchaseOcrLineIdentity(code: OptionalText): PurchaseOcrLineIdentity {
  return { itemNos: extractItemNoTokens(code), chineseName: extractProductChineseName(code) };
}

export function purchaseOcrCandidateHasItemNo(productCode: OptionalText, itemNo: string): boolean {
  return codeContainsItemNo(productCode, itemNo, 'token');
}

export function purchaseOcrNameOnlyIdentityMatches(productCode: OptionalText, chineseName: string): boolean {
  return (
    chineseName !== '' && !hasItemNo(productCode) && extractProductChineseName(productCode) === chineseName
  );
}

export function classifyOcrResolutionFromHnp({ h, n, p }: PurchaseOcrMatchFlags): PurchaseOcrResolution {
  if (!h || (!n && !p)) return 'new_product';
  return n && p ? 'matched' : 'attention';
}

export function purchaseOcrWholeCodesEqual(code: OptionalText, other: OptionalText): boolean {
  return (code ?? '').trim() === (other ?? '').trim();
}
