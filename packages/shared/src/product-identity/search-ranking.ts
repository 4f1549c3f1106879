/*
 * Ranks product search results by a list of numbers that is compared from left to right.
 * rankKeyBuilder prepares the keyword once and returns a function that scores a product by whole
 * code, item number, name, sound, scene activity and age. Sorting first fills a cache with one key
 * for each product, then compares through it; a product that the cache lacks is scored on the spot
 * at the cache's time. Ties fall to the product code and then to the id.
 */
import { canonicalizeProductCodeIdentityKey } from '../naming/product-code.ts';
import { compareCodeUnits } from '../text/code-units.ts';
import { analyzeProductSearchIntentMatch } from './intent-match.ts';
import {
  type CjkSyllableScore,
  normalizeCjkSearchKeyword,
  scoreCjkBySyllableAlignment,
} from './loose-pinyin.ts';
import {
  type ProductSearchRankingSignals,
  type ProductSearchScene,
  type RankComponent,
  recencyComponent,
  sceneComponent,
} from './scene-tier.ts';
import type { ProductSearchIntent } from './search-intent.ts';

/** Written into paging cursors: a page ranked by other rules cannot continue. */
export const PRODUCT_SEARCH_RANK_SCHEMA_VERSION = 2;

/**
 * A lower tie score is better but a larger rank number comes first, so the score is subtracted: 13
 * becomes 987.
 */
const CJK_TIE_SCORE_BASE = 1000;
const WHOLE_CODE_REASONS = {
  0: 'wholeCode=none',
  3: 'wholeCode=exact',
  4: 'wholeCode=exact',
  5: 'wholeCode=asTyped',
} as const;

export interface ProductSearchRankable {
  readonly productCode?: string | null | undefined;
  readonly productBusinessId?: string | null | undefined;
  readonly id: string;
  readonly signals?: ProductSearchRankingSignals | null | undefined;
}

/** Compared from the first number to the last; the larger one comes first. */
export interface ProductSearchRankKey {
  /**
   * Runs parallel to reasons: the entry at an index explains the number at the same index.
   */
  readonly key: readonly number[];
  readonly reasons: readonly string[];
}

export interface ProductSearchRankingCache {
  readonly rankKeyByProductKey: ReadonlyMap<string, ProductSearchRankKey>;
  /**
   * Kept with the keys so that products scored later are aged from the same moment.
   */
  readonly nowMs: number;
}

export function buildProductSearchRankKey(
  item: ProductSearchRankable,
  intent: ProductSearchIntent,
  scene: ProductSearchScene = 'selection',
  nowMs: number = Date.now(),
): ProductSearchRankKey {
  return rankKeyBuilder(intent, scene, nowMs)(item);
}

export function buildProductSearchRankingCache(
  items: readonly ProductSearchRankable[],
  intent: ProductSearchIntent,
  scene: ProductSearchScene = 'selection',
  nowMs: number = Date.now(),
): ProductSearchRankingCache {
  const buildRankKey = rankKeyBuilder(intent, scene, nowMs);
  const rankKeyByProductKey = new Map<string, ProductSearchRankKey>();
  for (const item of items) {
    const productKey = rankCacheKey(item);
    // The first row of a product decides its key; later rows with the same identity reuse it, even
    // if their code or signals differ.
    if (productKey && !rankKeyByProductKey.has(productKey)) {
      rankKeyByProductKey.set(productKey, buildRankKey(item));
    }
  }
  return { rankKeyByProductKey, nowMs };
}

export function compareUnifiedProductSearchResults(
  a: ProductSearchRankable,
  b: ProductSearchRankable,
  intent: ProductSearchIntent,
  scene: ProductSearchScene = 'selection',
  cache?: ProductSearchRankingCache,
  nowMs?: number,
): number {
  // The cache's time wins over nowMs, since its keys were computed at that time.
  const rankingTime = cache?.nowMs ?? nowMs;
  if (rankingTime === undefined) {
    // There is no fallback to the clock: two comparisons within one sort could then see different
    // ages and contradict each other.
    throw new Error('compareUnifiedProductSearchResults requires cache or nowMs');
  }
  const rankKeyOf = (item: ProductSearchRankable) =>
    cache?.rankKeyByProductKey.get(rankCacheKey(item)) ??
    buildProductSearchRankKey(item, intent, scene, rankingTime);
  // Each step decides only when the one before returns 0. The rank key sorts downwards, code and
  // id upwards.
  return (
    compareRankKeys(rankKeyOf(a).key, rankKeyOf(b).key) ||
    compareCodeUnits(a.productCode ?? '', b.productCode ?? '') ||
    compareCodeUnits(a.productBusinessId || a.id, b.productBusinessId || b.id)
  );
}

export function sortUnifiedProductSearchResults<Item extends ProductSearchRankable>(
  items: readonly Item[],
  intent: ProductSearchIntent,
  scene: ProductSearchScene = 'selection',
  nowMs: number = Date.now(),
): readonly Item[] {
  const cache = buildProductSearchRankingCache(items, intent, scene, nowMs);
  // toSorted returns a new array and leaves the caller's items in their order.
  return items.toSorted((a, b) => compareUnifiedProductSearchResults(a, b, intent, scene, cache));
}

/**
 * Uses || so that an empty id is passed over like a missing one. Filling and reading the cache
 * must both go through here, or lookups would miss.
 */
function rankCacheKey({ productBusinessId, id, productCode }: ProductSearchRankable): string {
  return productBusinessId || id || productCode || '';
}

/**
 * Subtracts a from b, so the larger number comes first. A missing entry counts as 0.
 */
function compareRankKeys(a: readonly number[], b: readonly number[]): number {
  const length = Math.max(a.length, b.length);
  for (let index = 0; index < length; index++) {
    const difference = (b[index] ?? 0) - (a[index] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}

/** Reads the keyword once for all the products that it ranks. */
function rankKeyBuilder(
  intent: ProductSearchIntent,
  scene: string,
  nowMs: number,
): (item: ProductSearchRankable) => ProductSearchRankKey {
  // A question made only of noise words, such as 库存多少, cleans to nothing; the normalized keyword
  // then stands in.
  const query = intent.cleanedKeyword || intent.normalizedKeyword;
  const wholeCodeTier = wholeCodeMatcher(query || intent.rawKeyword, intent);
  const chineseKeyword = normalizeCjkSearchKeyword(query);

  return ({ productCode, signals }) => {
    const code = productCode ?? '';
    const match = analyzeProductSearchIntentMatch(intent, code);
    const sound = chineseKeyword ? scoreCjkBySyllableAlignment({ label: code }, chineseKeyword) : undefined;
    const wholeCode = wholeCodeTier(code);
    const coverage = cjkCoverageComponent(sound, chineseKeyword.length);
    const hitCount = sound?.hitCount ?? 0;
    const tieRank = cjkTieScoreRankValue(sound);
    const sceneTier = sceneComponent(scene, signals, nowMs);
    const createdAt = recencyComponent('createdAt', signals?.createdAt, nowMs);
    // The order of the entries is the ranking itself: a later number matters only when all the
    // earlier ones are equal. Moving, adding or removing one means the same change in reasons and
    // a new schema version.
    return {
      key: [
        wholeCode,
        match.hTier,
        match.nLiteralTier,
        match.nPinyinTier,
        coverage.value,
        hitCount,
        tieRank,
        sceneTier.value,
        createdAt.value,
      ],
      reasons: [
        WHOLE_CODE_REASONS[wholeCode],
        match.hReason,
        match.nLiteralReason,
        match.nPinyinReason,
        coverage.reason,
        `cjkHit=${hitCount}`,
        `cjkTie=${tieRank}`,
        sceneTier.reason,
        createdAt.reason,
      ],
    };
  };
}

/**
 * A keyword loses the words that only ask for something, and a code may hold just these: who types 格子呢外套 means
 * the product of that name, not 格子外套. And 九一一 is 911 only where no name has it as it was typed.
 */
function wholeCodeMatcher(
  query: string,
  { normalizedKeyword, rawKeyword }: ProductSearchIntent,
): (code: string) => keyof typeof WHOLE_CODE_REASONS {
  const queryKey = canonicalizeProductCodeIdentityKey(query);
  const readKey = canonicalizeProductCodeIdentityKey(normalizedKeyword);
  const typedKey = canonicalizeProductCodeIdentityKey(rawKeyword);
  const hasSpokenFigures = typedKey !== readKey;
  return (code) => {
    const codeKey = canonicalizeProductCodeIdentityKey(code);
    // Without this, a product that has no code could equal an empty keyword.
    if (codeKey === '') return 0;
    // Must come before the equality checks, and asks only for containment: for 九一一, a name that
    // holds 九一一 gets 5 and beats the code 911.
    if (hasSpokenFigures && codeKey.includes(typedKey)) return 5;
    // For 格子呢外套 the cleaned 格子外套 gets 3 and the full name 4. If cleaning removed nothing, both
    // keys are equal and an exact code gets 3.
    if (codeKey === queryKey) return 3;
    return codeKey === readKey ? 4 : 0;
  };
}

function cjkCoverageComponent(score: CjkSyllableScore | undefined, queryLength: number): RankComponent {
  if (!score) return { value: 0, reason: 'cjk=none' };
  if (score.hitCount >= queryLength) return { value: 3, reason: 'cjk=full' };
  // A partial hit is 1 however many syllables fit; the hit count comes next in the key and
  // separates them.
  return { value: 1, reason: `cjk=partial(${score.hitCount}/${queryLength})` };
}

function cjkTieScoreRankValue(score: CjkSyllableScore | undefined): number {
  // No score gives 0, not the base, which would rank a product without a match as the best one.
  return score?.tieScore === undefined ? 0 : CJK_TIE_SCORE_BASE - score.tieScore;
}
