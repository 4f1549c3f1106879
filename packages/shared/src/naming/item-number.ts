import { canonicalizeProductCodeIdentityKey, type OptionalText } from './product-code.ts';
import { PRODUCT_CODE_SIZE_TERMS } from './size-terms.ts';

export const ITEM_NO_MIN_LENGTH = 3;

/** The years of goods still on sale. Style numbers look the same, so the range is kept short. */
export const ITEM_NO_YEAR_TOKENS: ReadonlySet<string> = new Set(
  Array.from({ length: 13 }, (_, index) => String(2018 + index)),
);

/** Words that tags and price lists print beside an item number. */
export const ITEM_NO_EXCLUDED_TOKENS: ReadonlySet<string> = new Set([
  'NEW',
  'HOT',
  'SALE',
  'STYLE',
  'COLOR',
  'COLOUR',
  'SIZE',
  'FREE',
  'FREESIZE',
  'FREE-SIZE',
  'ONESIZE',
  'ONE-SIZE',
  'PCS',
  'SKU',
  'RMB',
  'CNY',
]);

const FRAGMENT = /[A-Z0-9]+(?:-[A-Z0-9]+)*/g;
const SIZE_RANGE = /^(\d+)-(\d+)$/;
const HAN_RUN = /\p{Script=Han}{2,}/gu;

export type ItemNoMatchMode = 'token' | 'substring';

/** `all`: some candidate holds every token. `absent`: no candidate holds the tokens named. */
export type ItemNoDecision =
  | { readonly kind: 'none' }
  | { readonly kind: 'selected' | 'all' | 'absent'; readonly tokens: readonly string[] };

export interface ItemNoCounts {
  readonly tokens: readonly string[];
  readonly countOf: (token: string) => number;
  /** Counts the candidates that hold every token. */
  readonly countOfAll: () => number;
}

export interface ItemNoCandidates<Candidate> {
  readonly tokens: readonly string[];
  readonly candidates: readonly Candidate[];
  readonly mode: ItemNoMatchMode;
}

export interface ItemNoResolution<Candidate> {
  readonly decision: ItemNoDecision;
  readonly candidates: readonly Candidate[];
}

/** The runs of letters and digits of a canonical code, single hyphens inside included. */
export function codeKeyFragments(codeKey: string): readonly string[] {
  return codeKey.match(FRAGMENT) ?? [];
}

export function isItemNoSizeFragment(token: string): boolean {
  if (PRODUCT_CODE_SIZE_TERMS.has(token.toUpperCase())) return true;
  const [, first = '', last = ''] = SIZE_RANGE.exec(token) ?? [];
  return (
    PRODUCT_CODE_SIZE_TERMS.has(first) && PRODUCT_CODE_SIZE_TERMS.has(last) && Number(first) < Number(last)
  );
}

export function isItemNoTieBreakNoise(token: string): boolean {
  return ITEM_NO_YEAR_TOKENS.has(token) || isItemNoSizeFragment(token);
}

export function isItemNoExcludedToken(token: string): boolean {
  return ITEM_NO_YEAR_TOKENS.has(token) || ITEM_NO_EXCLUDED_TOKENS.has(token.toUpperCase());
}

export function extractItemNoRecallFragments(text: OptionalText): readonly string[] {
  const fragments = codeKeyFragments(canonicalizeProductCodeIdentityKey(text));
  return [...new Set(fragments.filter((fragment) => fragment.length >= ITEM_NO_MIN_LENGTH))];
}

export function extractItemNoTokens(text: OptionalText): readonly string[] {
  const fragments = extractItemNoRecallFragments(text);
  const last = fragments.at(-1);
  const kept = fragments.filter(
    (fragment) => !isItemNoExcludedToken(fragment) && !(fragment === last && isItemNoSizeFragment(fragment)),
  );
  if (kept.some((token) => !isItemNoTieBreakNoise(token))) return kept;
  if (extractProductChineseName(text) !== '') return [];
  return kept.length > 0 ? kept : fragments;
}

export function hasItemNo(productCode: OptionalText): boolean {
  return extractItemNoTokens(productCode).length > 0;
}

export function codeContainsItemNo(
  productCode: OptionalText,
  token: OptionalText,
  mode: ItemNoMatchMode,
): boolean {
  const tokenKey = canonicalizeProductCodeIdentityKey(token);
  if (tokenKey === '') return false;
  const codeKey = canonicalizeProductCodeIdentityKey(productCode);
  return mode === 'substring' ? codeKey.includes(tokenKey) : codeKeyFragments(codeKey).includes(tokenKey);
}

/** The rarest token names the product; sizes and years lose ties. */
export function selectItemNo({ tokens, countOf, countOfAll }: ItemNoCounts): ItemNoDecision {
  if (tokens.length === 0) return { kind: 'none' };
  if (tokens.length === 1) return { kind: 'selected', tokens };
  if (countOfAll() > 0) return { kind: 'all', tokens };

  const counts = tokens.map(countOf);
  const smallest = Math.min(...counts);
  const rarest = tokens.filter((_, index) => counts[index] === smallest);
  if (smallest === 0) return { kind: 'absent', tokens: rarest };
  const telling = rarest.filter((token) => !isItemNoTieBreakNoise(token));
  return { kind: 'selected', tokens: telling.length > 0 ? telling : rarest };
}

export function resolveItemNoCandidates<Candidate extends { readonly productCode?: OptionalText }>({
  tokens,
  candidates,
  mode,
}: ItemNoCandidates<Candidate>): ItemNoResolution<Candidate> {
  const holds = (candidate: Candidate, token: string) =>
    codeContainsItemNo(candidate.productCode, token, mode);
  const holdsAll = (candidate: Candidate) => tokens.every((token) => holds(candidate, token));

  const decision = selectItemNo({
    tokens,
    countOf: (token) => candidates.filter((candidate) => holds(candidate, token)).length,
    countOfAll: () => candidates.filter(holdsAll).length,
  });
  if (decision.kind === 'all') return { decision, candidates: candidates.filter(holdsAll) };
  if (decision.kind !== 'selected') return { decision, candidates: [] };
  return {
    decision,
    candidates: candidates.filter((candidate) => decision.tokens.some((token) => holds(candidate, token))),
  };
}

/** The name that stands beside the item number, "连衣裙" in "A123 连衣裙"; a character alone is no name. */
export function extractProductChineseName(text: OptionalText): string {
  return [...new Set(text?.match(HAN_RUN))].join('');
}
