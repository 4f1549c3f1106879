import { isFiniteNumber } from '../money/decimal.ts';
import { codeContainsItemNo } from '../naming/item-number.ts';
import { pinyinLettersOf } from '../naming/pinyin.ts';
import { canonicalizeProductCodeIdentityKey, type OptionalText } from '../naming/product-code.ts';
import { hasChineseCharacter } from '../text/chinese.ts';
import {
  PRODUCT_NAME_SUGGESTION_DEFAULT_EXISTING_PRODUCTS,
  PRODUCT_NAME_SUGGESTION_MAX_CANDIDATES,
  PRODUCT_NAME_SUGGESTION_MAX_CODE_LENGTH,
  PRODUCT_NAME_SUGGESTION_MAX_EXCLUDED_CANDIDATES,
  PRODUCT_NAME_SUGGESTION_MAX_EXISTING_PRODUCTS,
  PRODUCT_NAME_SUGGESTION_MAX_INPUT_CODE_LENGTH,
  PRODUCT_NAME_SUGGESTION_MAX_REFRESH_COUNT,
} from './name-suggestion-limits.ts';
import {
  deriveProductNamePinyinSyllables,
  parseSpokenProductIdentity,
  type SpokenProductIdentity,
} from './spoken-identity.ts';

const SIMILAR_PERCENT = 45;

export interface ArchiveProduct {
  readonly productCode: string;
  readonly pinyin?: OptionalText;
  /** Epoch milliseconds. */
  readonly updatedAt?: number | null | undefined;
}

export interface NameSuggestionContextParams {
  readonly currentProductCode?: OptionalText;
  /** Codes on the bill being edited. */
  readonly cartProductCodes?: readonly string[] | undefined;
  readonly archiveProducts: readonly ArchiveProduct[];
  readonly limit?: number | undefined;
}

export function hasChineseProductName(productCode: OptionalText): boolean {
  return hasChineseCharacter(productCode ?? '');
}

export function extractProductNameSuggestionPinyin(productCode: OptionalText): readonly string[] {
  return deriveProductNamePinyinSyllables(productCode);
}

export function shouldAutoPrefetchProductNameSuggestion(params: {
  readonly isNewProductDraft?: boolean | undefined;
  readonly isOffline?: boolean | undefined;
  readonly voiceOriginText?: OptionalText;
  readonly productCode?: OptionalText;
}): boolean {
  const { isNewProductDraft = false, isOffline = false, voiceOriginText, productCode } = params;
  return (
    isNewProductDraft && !isOffline && Boolean(voiceOriginText?.trim()) && hasChineseProductName(productCode)
  );
}

export function canRefreshProductNameSuggestions(params: {
  readonly isOffline?: boolean | undefined;
  readonly loading?: boolean | undefined;
  readonly saving?: boolean | undefined;
  readonly productCode?: OptionalText;
  readonly refreshCount: number;
}): boolean {
  const isBusy = params.isOffline || params.loading || params.saving;
  return (
    !isBusy &&
    hasChineseProductName(params.productCode) &&
    params.refreshCount < PRODUCT_NAME_SUGGESTION_MAX_REFRESH_COUNT
  );
}

/** The names of an answer that are worth showing. */
export function normalizeSuggestedProductNameCandidates(
  rawCandidates: readonly unknown[],
  currentProductCode: OptionalText,
  excludedCandidates?: readonly OptionalText[] | null,
): readonly string[] {
  return collectNames(
    rawCandidates,
    [currentProductCode, ...(excludedCandidates ?? [])],
    PRODUCT_NAME_SUGGESTION_MAX_CANDIDATES,
  );
}

export function normalizeExcludedProductNameCandidates(
  rawExcluded: readonly OptionalText[] | null | undefined,
  currentProductCode: OptionalText,
): readonly string[] {
  return collectNames(
    rawExcluded ?? [],
    [currentProductCode],
    PRODUCT_NAME_SUGGESTION_MAX_EXCLUDED_CANDIDATES,
  );
}

export function appendExcludedProductNameCandidates(
  existingExcluded: readonly string[],
  newlyShown: readonly string[],
  currentProductCode: OptionalText,
): readonly string[] {
  return normalizeExcludedProductNameCandidates([...existingExcluded, ...newlyShown], currentProductCode);
}

function collectNames(
  rawNames: readonly unknown[],
  taken: readonly OptionalText[],
  limit: number,
): readonly string[] {
  const takenKeys = new Set(['', ...taken.map(canonicalizeProductCodeIdentityKey)]);
  const names: string[] = [];
  for (const rawName of rawNames) {
    if (names.length === limit) break;
    if (typeof rawName !== 'string') continue;
    const name = rawName.trim().replace(/\s+/g, ' ');
    const key = canonicalizeProductCodeIdentityKey(name);
    if (takenKeys.has(key) || Array.from(name).length > PRODUCT_NAME_SUGGESTION_MAX_CODE_LENGTH) continue;
    takenKeys.add(key);
    names.push(name);
  }
  return names;
}

/** The codes sent as context: those on the bill, then similar ones, then the latest. */
export function rankExistingProductsForNameSuggestion({
  currentProductCode,
  cartProductCodes = [],
  archiveProducts,
  limit = PRODUCT_NAME_SUGGESTION_DEFAULT_EXISTING_PRODUCTS,
}: NameSuggestionContextParams): readonly string[] {
  const capacity = Math.min(Math.max(Math.floor(limit), 1), PRODUCT_NAME_SUGGESTION_MAX_EXISTING_PRODUCTS);
  const takenKeys = new Set(['', canonicalizeProductCodeIdentityKey(currentProductCode)]);
  const codes: string[] = [];
  const addUpTo = (length: number, candidates: readonly string[]): void => {
    for (const candidate of candidates) {
      if (codes.length >= length) return;
      const code = candidate.trim();
      const key = canonicalizeProductCodeIdentityKey(code);
      if (takenKeys.has(key) || code.length > PRODUCT_NAME_SUGGESTION_MAX_INPUT_CODE_LENGTH) continue;
      takenKeys.add(key);
      codes.push(code);
    }
  };

  addUpTo(capacity, cartProductCodes);
  if (codes.length === capacity) return codes;

  const latestFirst = archiveProducts.toSorted((a, b) => changeTimeOf(b) - changeTimeOf(a));
  const similarShare = Math.ceil((capacity * SIMILAR_PERCENT) / 100);
  addUpTo(Math.min(codes.length + similarShare, capacity), similarCodes(currentProductCode, latestFirst));
  addUpTo(
    capacity,
    latestFirst.map(({ productCode }) => productCode),
  );
  return codes;
}

function changeTimeOf({ updatedAt }: ArchiveProduct): number {
  return isFiniteNumber(updatedAt) ? updatedAt : 0;
}

function similarCodes(
  currentProductCode: OptionalText,
  latestFirst: readonly ArchiveProduct[],
): readonly string[] {
  const probe = parseSpokenProductIdentity(currentProductCode);
  return latestFirst
    .map((product) => ({ code: product.productCode, score: scoreSimilarity(probe, product) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ code }) => code);
}

function scoreSimilarity(probe: SpokenProductIdentity, product: ArchiveProduct): number {
  const hasItemNo = probe.itemNoKeys.some((key) => codeContainsItemNo(product.productCode, key, 'substring'));
  const sharedCount = Array.from(product.productCode).filter((character) =>
    probe.chineseName.includes(character),
  ).length;
  return (hasItemNo ? 40 : 0) + Math.min(sharedCount * 8, 24) + scorePinyin(probe, product.pinyin);
}

function scorePinyin(probe: SpokenProductIdentity, stored: OptionalText): number {
  const pinyin = pinyinLettersOf(stored ?? '');
  if (!pinyin || !probe.namePinyin) return 0;
  if (pinyin === probe.namePinyin) return 35;
  if (pinyin.includes(probe.namePinyin) || probe.namePinyin.includes(pinyin)) return 20;
  const sharedCount = probe.namePinyinSyllables.filter(
    (syllable) => syllable.length >= 2 && pinyin.includes(syllable),
  ).length;
  return Math.min(sharedCount * 6, 18);
}
