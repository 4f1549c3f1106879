import { chineseCharactersOf, chineseRunsOf } from '../naming/pinyin.ts';
import type { OptionalText } from '../naming/product-code.ts';
import {
  type IdentifierField,
  PURCHASE_OCR_DESCRIPTOR_FIELD_NAMES,
  PURCHASE_OCR_TAG_LINE_FIELD_NAMES,
  readPurchaseOcrFieldValue,
} from '../ocr/field-vocabulary.ts';
import { CODE_SEPARATOR, cleanCode } from '../sku/sku-code.ts';
import { beginsWithSeasonMarker, stripSeasonWords } from './season-words.ts';

const UNKNOWN_STYLE_NUMBER = '未知款号';
const SEARCH_TOKEN = /[A-Za-z0-9]+(?:-[A-Za-z0-9]+)*/g;
/** How much of the text after a token is read for a season word. */
const SEASON_WORD_REACH = 8;

export interface SpuCodeSegments {
  /** The style number. */
  readonly primary: string;
  /** The product's name. */
  readonly secondary?: string | undefined;
}

export interface SpuSegmentInput {
  readonly primarySegment?: OptionalText;
  readonly secondarySegment?: OptionalText;
}

export interface SpuIdentity {
  readonly code: string;
}

export interface NormalizedSpuIdentity extends SpuIdentity {
  readonly productCode: string;
}

export function composeSpuCode(primarySegment: string, secondarySegment: string): string {
  const secondary = cleanCode(secondarySegment);
  if (secondary === '') throw new Error('secondarySegment is required when composing SPU code');
  return cleanCode(primarySegment) + CODE_SEPARATOR + secondary;
}

export function parseSpuCodeSegments(productCode: string): SpuCodeSegments {
  const end = productCode.indexOf(CODE_SEPARATOR);
  if (end === -1) return { primary: productCode };
  return { primary: productCode.slice(0, end), secondary: productCode.slice(end + CODE_SEPARATOR.length) };
}

export function extractChineseTokens(input: OptionalText): readonly string[] {
  return chineseRunsOf(input ?? '')
    .map(stripSeasonWords)
    .filter((name) => name.length > 1);
}

/** A token that dates the goods, as in "2024春款", names no product. */
export function extractSearchTokens(input: OptionalText): readonly string[] {
  const text = input ?? '';
  const tokens: readonly string[] = text.match(SEARCH_TOKEN) ?? [];
  return tokens.filter((token) => {
    const start = text.indexOf(token);
    return !beginsWithSeasonMarker(text.slice(start, start + token.length + SEASON_WORD_REACH));
  });
}

/** From 0 to 100: 80 for the tokens that the code holds, more for its beginning and for its name. */
export function calculateSimilarityScore(
  ocrIdentifier: string,
  productCode: string,
  descriptorText?: OptionalText,
): number {
  const tokens = extractSearchTokens(ocrIdentifier).map((token) => token.toLowerCase());
  const code = productCode.toLowerCase();
  const matchedCount = tokens.filter((token) => code.includes(token)).length;
  if (matchedCount === 0) return 0;
  const prefixBonus = tokens.filter((token) => code.startsWith(token)).length * 5;
  const codeScore = Math.min(100, (matchedCount / tokens.length) * 80 + prefixBonus);
  return Math.min(100, codeScore + chineseBonus(ocrIdentifier, descriptorText ?? ''));
}

function chineseBonus(ocrIdentifier: string, descriptorText: string): number {
  const names = extractChineseTokens(ocrIdentifier);
  if (descriptorText === '' || names.length === 0) return 0;
  const descriptor = descriptorText.toLowerCase();
  const matchedCount = names.filter((name) => descriptor.includes(name)).length;
  return Math.round((matchedCount / names.length) * 20);
}

export function extractChineseDescriptorCandidate(rawValue: string): string {
  return chineseCharactersOf(rawValue);
}

export function resolveSpuCode({ primarySegment, secondarySegment }: SpuSegmentInput): SpuIdentity {
  const primary = cleanCode(primarySegment ?? '');
  const secondary = cleanCode(secondarySegment ?? '');
  return { code: secondary === '' ? primary : primary + CODE_SEPARATOR + secondary };
}

export function normalizeSpuCode(input: SpuSegmentInput): NormalizedSpuIdentity {
  const { code } = resolveSpuCode(input);
  return { code, productCode: code };
}

export function resolveSpuCodeFromFields(fields: readonly IdentifierField[]): SpuIdentity {
  const styleNumber =
    readPurchaseOcrFieldValue(fields, PURCHASE_OCR_TAG_LINE_FIELD_NAMES) || UNKNOWN_STYLE_NUMBER;
  const descriptor =
    readPurchaseOcrFieldValue(fields, PURCHASE_OCR_DESCRIPTOR_FIELD_NAMES) ||
    extractChineseDescriptorCandidate(styleNumber);
  return resolveSpuCode({ primarySegment: styleNumber, secondarySegment: descriptor });
}

export function normalizeSpuCodeFromFields(fields: readonly IdentifierField[]): NormalizedSpuIdentity {
  const { code } = resolveSpuCodeFromFields(fields);
  return { code, productCode: code };
}

export { composeSkuCode as generateSKU } from '../sku/sku-code.ts';
export {
  composeSpuCode as generateProductCode,
  normalizeSpuCode as normalizeProductIdentity,
  normalizeSpuCodeFromFields as normalizeProductIdentityFromFields,
  parseSpuCodeSegments as parseProductCode,
  resolveSpuCode as resolveProductIdentity,
};
