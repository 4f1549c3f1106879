/*
 * Rates how well a product code fits a search intent, by its item-number probe and its name terms.
 * One function returns tiers with readable reasons, the other a single score; both rest on the
 * same matchers for probe and terms. Terms are compared with the Chinese text of the code and then
 * with its pinyin. The two treat an intent without a probe differently: the score falls back to
 * the keyword, the analysis leaves the probe tier at 0.
 */
import { codeKeyFragments } from '../naming/item-number.ts';
import { chineseCharactersOf, chineseRunsOf, pinyinKeyOf } from '../naming/pinyin.ts';
import { canonicalizeProductCodeIdentityKey } from '../naming/product-code.ts';
import { remember } from '../naming/remember.ts';
import type { ProductSearchIntent, ProductSearchNTerm } from './search-intent.ts';

export type HMatchTier = 0 | 1 | 2 | 3;
/** 3 when every term was found, 1 when some were. */
export type CoverageTier = 0 | 1 | 3;

export interface ProductSearchIntentMatchAnalysis {
  readonly hTier: HMatchTier;
  readonly nLiteralTier: CoverageTier;
  readonly nPinyinTier: CoverageTier;
  readonly hReason: string;
  readonly nLiteralReason: string;
  readonly nPinyinReason: string;
}

export interface ProductSearchIntentMatchScore {
  readonly hExact: boolean;
  readonly hPrefix: boolean;
  readonly hContains: boolean;
  readonly nCoverage: number;
  readonly composite: number;
}

/**
 * The position is the tier, here and in H_SCORES, so both lists have to keep the order of
 * HMatchTier.
 */
const H_REASONS = ['h=none', 'h=contains', 'h=prefix', 'h=exact'] as const;
const H_SCORES = [0, 600, 800, 1000] as const;

const N_TERM_MATCH_RANK = { none: 0, fuzzy: 1, pinyin: 2, literal: 3 } as const;
type NTermMatch = keyof typeof N_TERM_MATCH_RANK;
/**
 * Typed by the match kinds, so a new kind does not compile until it has a score.
 */
const N_TERM_SCORES: Readonly<Record<NTermMatch, number>> = { none: 0, fuzzy: 90, pinyin: 170, literal: 220 };
const ALL_TERMS_SCORE = 100;
const SOME_TERM_SCORE = 30;

interface TargetName {
  readonly text: string;
  /** The pinyin of each Chinese run of the code, and of all runs joined. */
  readonly pinyinKeys: readonly string[];
}

/** A product's name is the Chinese text of its code. */
const targetNameOf = remember((productCode: string): TargetName => {
  const text = chineseCharactersOf(productCode);
  // The set drops the joined text when the code has just one Chinese run, which would otherwise be
  // listed twice.
  const names = new Set([...chineseRunsOf(productCode), text]);
  return { text, pinyinKeys: [...names].map(pinyinKeyOf) };
});

export function analyzeProductSearchIntentMatch(
  intent: ProductSearchIntent,
  productCode: string,
): ProductSearchIntentMatchAnalysis {
  const { nTerms } = intent;
  const hTier = matchHProbe(intent.hProbe?.trim() ?? '', productCode);
  const bareMatch = hasBareKeywordLiteralMatch(intent, productCode) ? 1 : 0;
  let literal = bareMatch;
  let soundalike = 0;
  for (const term of nTerms) {
    const match = matchNTerm(term, productCode);
    // A term counts on one side only. With one literal and one pinyin match, both sides report
    // partial(1/2).
    if (match === 'literal') literal++;
    else if (match !== 'none') soundalike++;
  }
  // A bare match occurs only without terms, so the total has to grow with it: 1 of 1 gives tier 3,
  // where 1 of 0 would read as partial.
  const nLiteral = coverageOf('nLiteral', literal, nTerms.length + bareMatch);
  const nPinyin = coverageOf('nPinyin', soundalike, nTerms.length);
  return {
    hTier,
    nLiteralTier: nLiteral.tier,
    nPinyinTier: nPinyin.tier,
    hReason: H_REASONS[hTier],
    nLiteralReason: nLiteral.reason,
    nPinyinReason: nPinyin.reason,
  };
}

export function scoreProductSearchIntentMatch(
  intent: ProductSearchIntent,
  productCode: string,
): ProductSearchIntentMatchScore {
  const hProbe = intent.hProbe?.trim();
  const hTier = hProbe
    ? matchHProbe(hProbe, productCode)
    : matchText(intent.cleanedKeyword || intent.normalizedKeyword, productCode);
  const matches = intent.nTerms.map((term) => matchNTerm(term, productCode));
  const matchedCount = matches.filter((match) => match !== 'none').length;
  const termScore = matches.reduce((sum, match) => sum + N_TERM_SCORES[match], 0);
  // Full coverage earns a flat 100, partial coverage 30 for each matched term. A prefix probe with
  // one literal term out of two gives 800 + 220 + 30 = 1050; with both literal it is 800 + 440 +
  // 100 = 1340.
  const coverageScore =
    matchedCount > 0 && matchedCount === matches.length ? ALL_TERMS_SCORE : matchedCount * SOME_TERM_SCORE;
  return {
    hExact: hTier === 3,
    hPrefix: hTier === 2,
    hContains: hTier === 1,
    nCoverage: matches.length === 0 ? 0 : matchedCount / matches.length,
    composite: H_SCORES[hTier] + termScore + coverageScore,
  };
}

function matchHProbe(hProbe: string, productCode: string): HMatchTier {
  const probeKey = canonicalizeProductCodeIdentityKey(hProbe);
  // An empty key is contained in any code and would pass as a match.
  if (probeKey === '') return 0;
  const codeKey = canonicalizeProductCodeIdentityKey(productCode);
  if (!codeKey.includes(probeKey)) return 0;
  const fragments = codeKeyFragments(codeKey);
  // Exact means equal to one fragment of the code, not to the whole of it.
  if (fragments.includes(probeKey)) return 3;
  return fragments.some((fragment) => fragment.startsWith(probeKey)) ? 2 : 1;
}

function matchText(query: string, target: string): HMatchTier {
  const wanted = query.trim().toLowerCase();
  const text = target.trim().toLowerCase();
  if (wanted === '' || !text.includes(wanted)) return 0;
  if (text === wanted) return 3;
  return text.startsWith(wanted) ? 2 : 1;
}

/**
 * Tries the strongest kind of match first and returns at once. The checks for empty strings are
 * needed because includes('') is true: an empty value would match every product literally.
 */
function matchNTerm({ value, pinyinKey }: ProductSearchNTerm, productCode: string): NTermMatch {
  if (value === '') return 'none';
  const { text, pinyinKeys } = targetNameOf(productCode);
  if (text.includes(value)) return 'literal';
  if (pinyinKey === '') return 'none';
  if (pinyinKeys.includes(pinyinKey)) return 'pinyin';
  // Either side may contain the other, so shan and chenshan overlap whichever was typed. Codes
  // without Chinese text have an empty key, which must not count.
  const overlaps = pinyinKeys.some(
    (target) => target !== '' && (target.includes(pinyinKey) || pinyinKey.includes(target)),
  );
  return overlaps ? 'fuzzy' : 'none';
}

/** A keyword too short for an item number or a name still matches as plain text. */
function hasBareKeywordLiteralMatch(intent: ProductSearchIntent, productCode: string): boolean {
  if (intent.hProbe?.trim() || intent.nTerms.length > 0) return false;
  const keyword = intent.cleanedKeyword.trim().toLowerCase();
  return keyword !== '' && productCode.toLowerCase().includes(keyword);
}

function coverageOf(
  label: string,
  matched: number,
  total: number,
): { readonly tier: CoverageTier; readonly reason: string } {
  // Comes before the comparison with the total, so that 0 of 0 reads as none and not as all.
  if (matched === 0) return { tier: 0, reason: `${label}=none` };
  if (matched === total) return { tier: 3, reason: `${label}=all` };
  return { tier: 1, reason: `${label}=partial(${matched}/${total})` };
}
