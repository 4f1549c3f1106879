/*
 * Orders size names the way a shopper reads them: letter sizes, plain numbers, mixed names,
 * one-size names, then the rest. Each name is normalised and parsed into a token of category, rank
 * and name, and all comparisons work on tokens. Before sorting a list, the axis label and the
 * names decide whether size order fits; otherwise the given order stays. The sorts return new
 * arrays and leave their input as it was.
 */
import { isReservedSkuAttributeName } from './sku-code.ts';
import { isApparelSizeAxisLabel, isSkipSkuAttributeName } from './spec-axis-labels.ts';

type SizeCategory = 'letter' | 'number' | 'mixed' | 'one-size' | 'other';

/**
 * A rank has meaning only within its category: 5 is L among letters but the size 5 among numbers.
 */
interface SizeToken {
  readonly category: SizeCategory;
  readonly rank: number;
  readonly name: string;
}

const ONE_SIZE_NAMES: ReadonlySet<string> = new Set([
  '均码',
  '均',
  'ONE SIZE',
  'ONESIZE',
  'F',
  'FREE',
  'FREESIZE',
  'FREE SIZE',
]);

/**
 * Spellings of one size share a rank, which is also how XXL and 2XL are recognised as the same
 * size.
 */
const LETTER_SIZE_ORDER: ReadonlyMap<string, number> = new Map([
  ['XXXS', 0],
  ['XXS', 1],
  ['XS', 2],
  ['S', 3],
  ['M', 4],
  ['L', 5],
  ['XL', 6],
  ['XXL', 7],
  ['2XL', 7],
  ['XXXL', 8],
  ['3XL', 8],
  ['XXXXL', 9],
  ['4XL', 9],
  ['5XL', 10],
  ['6XL', 11],
]);

const SIZE_CATEGORY_ORDER: Readonly<Record<SizeCategory, number>> = {
  letter: 0,
  number: 1,
  mixed: 2,
  'one-size': 3,
  other: 4,
};

const FIRST_NUMBER = /\d+(?:\.\d+)?/;

const collator = new Intl.Collator('zh-Hans-CN');

/** "42码" is 42, and "110cm" 110. */
const normalizeSizeName = (name: string): string =>
  name
    .trim()
    .toUpperCase()
    .replace(/\s+/g, ' ')
    .replace(/(?<=[A-Z0-9]) ?码$|(?<=\d) ?CM$/, '');
const compactSizeName = (normalizedName: string): string => normalizedName.replaceAll(' ', '');

function parseSizeToken(sizeName: string): SizeToken {
  const name = normalizeSizeName(sizeName);
  const compact = compactSizeName(name);
  // Both forms are looked up, so inner blanks don't matter: 'F R E E' matches as FREE.
  if (ONE_SIZE_NAMES.has(name) || ONE_SIZE_NAMES.has(compact)) return { category: 'one-size', rank: 0, name };

  const letterRank = LETTER_SIZE_ORDER.get(compact);
  if (letterRank !== undefined) return { category: 'letter', rank: letterRank, name };

  // Blanks are gone by now, so '1 2' reads as 12. Only the first number ranks the name: 165/88A is
  // mixed with rank 165, whereas 36.5 is a number throughout.
  const number = FIRST_NUMBER.exec(compact)?.[0];
  if (number === undefined) return { category: 'other', rank: 0, name };
  return { category: number === compact ? 'number' : 'mixed', rank: Number(number), name };
}

function compareSizeTokens(a: SizeToken, b: SizeToken): number {
  if (a.category !== b.category) return SIZE_CATEGORY_ORDER[a.category] - SIZE_CATEGORY_ORDER[b.category];
  if (a.rank !== b.rank) return a.rank - b.rank;
  // Names equal after normalisation tie, as ' s' and 'S' do, and a stable sort then keeps their
  // given order.
  return a.name === b.name ? 0 : collator.compare(a.name, b.name);
}

export function compareSizeNamesForDisplay(aName: string, bName: string): number {
  return compareSizeTokens(parseSizeToken(aName), parseSizeToken(bName));
}

/** Whether both names stand for one letter size, such as XXL and 2XL. */
export function isSameLetterSize(aName: string, bName: string): boolean {
  const [a, b] = [parseSizeToken(aName), parseSizeToken(bName)];
  return a.category === 'letter' && b.category === 'letter' && a.rank === b.rank;
}

/** Whether goods of the one size are goods of the other: XXL is 2XL, and F 均码. */
export function isSameSize(aName: string, bName: string): boolean {
  // Equal rank alone isn't enough outside letter sizes: 165/88A and 165/92A both rank 165 but
  // remain different sizes.
  const [a, b] = [parseSizeToken(aName), parseSizeToken(bName)];
  return (
    a.category === b.category &&
    (a.name === b.name || a.category === 'one-size' || isSameLetterSize(aName, bName))
  );
}

/** An axis not named as a size axis is ordered by size only when most of its values read like sizes. */
export function shouldUseApparelSizeOrdering(
  axisLabel: string | null | undefined,
  names: readonly string[],
): boolean {
  if (!axisLabel?.trim() || isApparelSizeAxisLabel(axisLabel)) return true;
  // Blank, skipped and reserved names say nothing about the axis, so they don't count against the
  // sizes.
  const candidates = names
    .map((name) => name.trim())
    .filter((name) => name !== '' && !isSkipSkuAttributeName(name) && !isReservedSkuAttributeName(name));
  const sizeLike = candidates.filter((name) => {
    const { category } = parseSizeToken(name);
    return category === 'letter' || category === 'number';
  });
  // A strict majority is needed: two sizes among four names keep the given order, and so does a
  // list with no candidates.
  return sizeLike.length * 2 > candidates.length;
}

export function sortSizeQuantitiesForDisplay<T extends { readonly sizeName: string }>(
  sizes: readonly T[],
  options?: { readonly axisLabel?: string | null },
): T[] {
  const names = sizes.map((size) => size.sizeName);
  if (!shouldUseApparelSizeOrdering(options?.axisLabel, names)) return [...sizes];
  // Each name is parsed once up front instead of at every comparison.
  return sizes
    .map((size) => ({ size, token: parseSizeToken(size.sizeName) }))
    .sort((a, b) => compareSizeTokens(a.token, b.token))
    .map(({ size }) => size);
}

/** Colour by colour, each from its smallest size on. */
export function sortSkusForDisplay<T extends { readonly colorName: string; readonly sizeName: string }>(
  skus: readonly T[],
): T[] {
  // Colours keep the order of their first SKU, and names must match exactly to share a group.
  // 黑/XL, 白/S, 黑/M becomes 黑 M, 黑 XL, 白 S.
  const colors = Map.groupBy(skus, ({ colorName }) => colorName);
  return [...colors.values()].flatMap((sizes) => sortSizeQuantitiesForDisplay(sizes));
}
