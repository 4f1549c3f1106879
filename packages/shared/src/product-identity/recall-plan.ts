import {
  canonicalizeProductCodeIdentityKey,
  isExactProductBarcodeIdentityMatch,
  isWholeProductCodeExactMatch,
  type OptionalText,
} from '../naming/product-code.ts';
import { hasChineseCharacter } from '../text/chinese.ts';
import {
  distinctProbes,
  nTermProbes,
  type ProductSearchIntent,
  type ProductSearchNTerm,
} from './search-intent.ts';

const DEFAULT_LIMIT = 8;
const DEFAULT_MAX_TOTAL_CANDIDATES = 80;

export type ProductSearchRecallGroupKind = 'h' | 'full' | 'n';
export type ProductSearchRecallField = 'code' | 'barcode';

export interface ProductSearchRecallGroup {
  readonly kind: ProductSearchRecallGroupKind;
  readonly probes: readonly string[];
  readonly fields: readonly ProductSearchRecallField[];
  /** `exact_then_contains`: the protected candidates of the probe come first, however small the cap. */
  readonly matchMode: 'exact_then_contains' | 'contains';
  /** The most products that one probe may return. */
  readonly maxCandidates: number;
  readonly allowCreatedAtTruncation: boolean;
}

export interface ProductSearchRecallPlan {
  readonly groups: readonly ProductSearchRecallGroup[];
  readonly maxTotalCandidates: number;
  readonly statusFilter: string;
}

export interface ProductSearchRecallOptions {
  /** How many results the caller means to show first. */
  readonly limit?: number | undefined;
  readonly maxTotalCandidates?: number | undefined;
  readonly statusFilter?: string | undefined;
}

export interface ProductSearchRecallCandidate {
  readonly code?: OptionalText;
  readonly barcode?: OptionalText;
}

export interface ProductSearchRecallAssembly<Candidate> {
  readonly candidates: readonly Candidate[];
  readonly maxTotalCandidates: number;
  readonly hProbe?: OptionalText;
}

export interface ProductHomophoneRecallQuestion {
  readonly nTerms: readonly ProductSearchNTerm[];
  readonly hasNLiteralHit: boolean;
  readonly inputSource: 'keyboard' | 'voice';
}

export function buildProductSearchRecallPlan(
  intent: ProductSearchIntent,
  options: ProductSearchRecallOptions = {},
): ProductSearchRecallPlan {
  const { limit = DEFAULT_LIMIT, statusFilter = 'active' } = options;
  const { maxTotalCandidates = Math.max(DEFAULT_MAX_TOTAL_CANDIDATES, limit) } = options;
  const cap = (value: number) => Math.max(1, Math.min(maxTotalCandidates, value));
  const containsLimit = cap(limit * 4);

  const groups: readonly ProductSearchRecallGroup[] = [
    {
      kind: 'h',
      probes: intent.hProbe ? [...namesOfFigures(intent), intent.hProbe] : [],
      fields: ['code', 'barcode'],
      matchMode: 'exact_then_contains',
      maxCandidates: cap(Math.max(limit * 8, 32)),
      allowCreatedAtTruncation: false,
    },
    {
      kind: 'full',
      probes: fullKeywordProbes(intent),
      fields: ['code', 'barcode'],
      matchMode: 'contains',
      maxCandidates: containsLimit,
      allowCreatedAtTruncation: true,
    },
    {
      kind: 'n',
      probes: distinctProbes(nTermProbes(intent.nTerms)),
      fields: ['code'],
      matchMode: 'contains',
      maxCandidates: containsLimit,
      allowCreatedAtTruncation: true,
    },
  ];
  return { groups: groups.filter(({ probes }) => probes.length > 0), maxTotalCandidates, statusFilter };
}

export function flattenProductSearchRecallPlan(plan: ProductSearchRecallPlan): readonly string[] {
  return distinctProbes(plan.groups.flatMap(({ probes }) => probes));
}

/** 九一一 may be said for 911, but the goods may be called just that. */
function namesOfFigures({ nTerms, rawKeyword }: ProductSearchIntent): readonly string[] {
  return nTerms.length === 0 && hasChineseCharacter(rawKeyword) ? [rawKeyword] : [];
}

function fullKeywordProbes(intent: ProductSearchIntent): readonly string[] {
  const { hProbe, nTerms, rawKeyword, normalizedKeyword, cleanedKeyword } = intent;
  if (hProbe && nTerms.length === 0) return [];
  return distinctProbes([rawKeyword, normalizedKeyword, cleanedKeyword]).filter((probe) => probe !== hProbe);
}

/** An exact hit of the item number, which no cap on the candidates may push out. */
export function isProtectedProductSearchRecallCandidate(
  hProbe: OptionalText,
  candidate: ProductSearchRecallCandidate,
): boolean {
  const probe = hProbe?.trim();
  if (!probe) return false;
  return (
    isWholeProductCodeExactMatch(probe, candidate.code) ||
    isExactProductBarcodeIdentityMatch(probe, candidate.barcode)
  );
}

export function shouldStopProductSearchRecallAfterH(
  hasHProbe: boolean,
  nextGroup: ProductSearchRecallGroupKind,
  recalledCount: number,
  nTermCount = 0,
): boolean {
  return hasHProbe && nTermCount === 0 && nextGroup !== 'h' && recalledCount > 0;
}

export function assembleProductSearchRecallCandidates<Candidate extends ProductSearchRecallCandidate>({
  candidates,
  maxTotalCandidates,
  hProbe,
}: ProductSearchRecallAssembly<Candidate>): readonly Candidate[] {
  const cap = Math.max(1, maxTotalCandidates);
  const distinct = dedupeRecallCandidates(candidates);
  const isProtected = (candidate: Candidate) => isProtectedProductSearchRecallCandidate(hProbe, candidate);
  const { exact = [], broad = [] } = Object.groupBy(distinct, (candidate) =>
    isProtected(candidate) ? 'exact' : 'broad',
  );
  return [...exact, ...broad].slice(0, cap);
}

function dedupeRecallCandidates<Candidate extends ProductSearchRecallCandidate>(
  candidates: readonly Candidate[],
): readonly Candidate[] {
  const byCode = new Map<string, Candidate>();
  for (const candidate of candidates) {
    const key = canonicalizeProductCodeIdentityKey(candidate.code);
    if (key !== '' && !byCode.has(key)) byCode.set(key, candidate);
  }
  return [...byCode.values()];
}

export function shouldExpandProductHomophoneRecall({
  nTerms,
  hasNLiteralHit,
  inputSource,
}: ProductHomophoneRecallQuestion): boolean {
  return nTerms.length > 0 && (!hasNLiteralHit || inputSource === 'voice');
}
