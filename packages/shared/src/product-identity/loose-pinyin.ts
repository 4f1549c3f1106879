import {
  chineseCharactersOf,
  deriveFullPinyin,
  everyReadingOf,
  pinyinLettersOf,
  readingsOf,
} from '../naming/pinyin.ts';
import { remember } from '../naming/remember.ts';

const MAX_VARIANTS_PER_CHAR = 8;
const MAX_LIKE_ANCHORS = 24;
const MIN_SYLLABLE_LENGTH = 2;
const TIE_BREAK_MISS_SCORE = 99;
export const CJK_TIER3_PREFILTER_LIMIT = 100;

const ONE_CHINESE_CHARACTER = /^[\u4e00-\u9fff]$/;
/** zh, ch and sh sound like z, c and s to many speakers, and ang, eng and ing like an, en and in. */
const CONFUSED_SOUND = /([zcs])h|([aei]n)g/g;

export interface CjkLabelRow {
  readonly label: string;
  /** The row's stored pinyin, read in place of the label's where there is one. */
  readonly pinyin?: string | null | undefined;
}

export interface CjkSyllableScore {
  readonly hitCount: number;
  /** How far the whole names sound apart, 0 the nearest; absent when they are no match as a whole. */
  readonly tieScore?: number | undefined;
}

interface SoundQuery {
  /** A test for each character of the keyword: whether a numbered syllable sounds like one of its readings. */
  readonly soundsLike: readonly ((syllable: number) => boolean)[];
  readonly loose: string;
}

interface LabelSound {
  readonly syllables: readonly number[];
  readonly loose: string;
}

export const normalizeCjkSearchKeyword = chineseCharactersOf;

const loosePinyin = (text: string): string => pinyinLettersOf(text).replace(CONFUSED_SOUND, '$1$2');

export function cjkSyllablesFromLabel(label: string): readonly string[] {
  return readingsOf(chineseCharactersOf(label)).map(pinyinLettersOf);
}

/** Speakers use some four hundred syllables. Numbered, each is compared with a character only once. */
const looseSyllables: string[] = [];
const syllableNumberOf = remember((syllable: string) => looseSyllables.push(loosePinyin(syllable)) - 1);

const labelSoundOf = remember(
  (label: string): LabelSound => ({
    syllables: cjkSyllablesFromLabel(label).map(syllableNumberOf),
    loose: loosePinyin(deriveFullPinyin(label)),
  }),
);

export function expandCjkCharPinyinVariants(char: string): readonly string[] {
  if (!ONE_CHINESE_CHARACTER.test(char)) return [];
  const syllables = everyReadingOf(char).map(pinyinLettersOf);
  const variants = new Set(syllables.flatMap((syllable) => [syllable, loosePinyin(syllable)]));
  return [...variants]
    .filter((variant) => variant.length >= MIN_SYLLABLE_LENGTH)
    .slice(0, MAX_VARIANTS_PER_CHAR);
}

export function buildCjkPinyinAnchors(chineseKeyword: string): readonly string[] {
  const anchors = new Set(Array.from(chineseKeyword).flatMap(expandCjkCharPinyinVariants));
  return [...anchors].slice(0, MAX_LIKE_ANCHORS);
}

/** A distance above `limit` comes back as some number above it, found without comparing the rest. */
export function levenshteinDistance(a: string, b: string, limit = Number.POSITIVE_INFINITY): number {
  const distances = [0];
  for (let column = 1; column <= b.length; column++) distances.push(column);
  for (let row = 1; row <= a.length; row++) {
    const letter = a.charCodeAt(row - 1);
    let diagonal = row - 1;
    let left = row;
    let nearest = row;
    distances[0] = row;
    for (let column = 1; column <= b.length; column++) {
      const above = distances[column] ?? 0;
      const substituted = letter === b.charCodeAt(column - 1) ? diagonal : diagonal + 1;
      left = Math.min(substituted, above + 1, left + 1);
      distances[column] = left;
      diagonal = above;
      if (left < nearest) nearest = left;
    }
    if (nearest > limit) return nearest;
  }
  return distances[b.length] ?? 0;
}

const soundsLikeCharacter = remember((char: string) => {
  const variants = expandCjkCharPinyinVariants(char).map(loosePinyin);
  const answers: boolean[] = [];
  return (syllable: number): boolean => {
    const sound = looseSyllables[syllable] ?? '';
    answers[syllable] ??=
      sound !== '' && variants.some((variant) => levenshteinDistance(variant, sound) <= 1);
    return answers[syllable];
  };
});

const soundQueryOf = remember(
  (chineseKeyword: string): SoundQuery => ({
    soundsLike: Array.from(chineseKeyword, soundsLikeCharacter),
    loose: labelSoundOf(chineseKeyword).loose,
  }),
);

function loosePinyinThreshold(queryLength: number): number {
  if (queryLength <= 4) return 1;
  return queryLength <= 8 ? 2 : 3;
}

export function scoreCjkLoosePinyinTieBreak(row: CjkLabelRow, chineseKeyword: string): number | undefined {
  const query = soundQueryOf(chineseKeyword).loose;
  const target = row.pinyin ? loosePinyin(row.pinyin) : labelSoundOf(row.label).loose;
  if (query === '' || target === '') return undefined;
  if (target.includes(query)) return 0;
  if (target.length >= MIN_SYLLABLE_LENGTH && query.includes(target)) return 1;

  const threshold = loosePinyinThreshold(query.length);
  if (Math.abs(query.length - target.length) > threshold) return undefined;
  const distance = levenshteinDistance(query, target, threshold);
  return distance <= threshold ? 10 + distance : undefined;
}

/** Lays the keyword against the label in every place where the shorter one fits inside the longer. */
function bestSyllableHitCount({ soundsLike }: SoundQuery, syllables: readonly number[]): number {
  const spare = syllables.length - soundsLike.length;
  let best = 0;
  for (let offset = Math.min(0, spare); offset <= Math.max(0, spare); offset++) {
    let hits = 0;
    for (let index = 0; index < soundsLike.length; index++) {
      const syllable = syllables[index + offset];
      if (syllable !== undefined && soundsLike[index]?.(syllable)) hits++;
    }
    if (hits > best) best = hits;
  }
  return best;
}

export function scoreCjkBySyllableAlignment(
  row: CjkLabelRow,
  chineseKeyword: string,
): CjkSyllableScore | undefined {
  const hitCount = bestSyllableHitCount(soundQueryOf(chineseKeyword), labelSoundOf(row.label).syllables);
  if (hitCount === 0) return undefined;
  return { hitCount, tieScore: scoreCjkLoosePinyinTieBreak(row, chineseKeyword) };
}

function compareSyllableScores(a: CjkSyllableScore, b: CjkSyllableScore): number {
  return (
    b.hitCount - a.hitCount || (a.tieScore ?? TIE_BREAK_MISS_SCORE) - (b.tieScore ?? TIE_BREAK_MISS_SCORE)
  );
}

export function rankCjkRowsBySyllableAlignment<Row extends CjkLabelRow>(
  rows: readonly Row[],
  chineseKeyword: string,
  limit: number,
): readonly Row[] {
  return rows
    .flatMap((row) => {
      const score = scoreCjkBySyllableAlignment(row, chineseKeyword);
      return score ? [{ row, score }] : [];
    })
    .sort((a, b) => compareSyllableScores(a.score, b.score))
    .slice(0, limit)
    .map(({ row }) => row);
}

export function rankCjkTier3Candidates<Row extends CjkLabelRow>(
  rows: readonly Row[],
  chineseKeyword: string,
  limit: number,
): readonly Row[] {
  return rankCjkRowsBySyllableAlignment(rows, chineseKeyword, Math.min(limit, CJK_TIER3_PREFILTER_LIMIT));
}
