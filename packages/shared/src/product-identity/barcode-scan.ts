/*
 * Reduces what a reader delivers to one barcode identity and finds the products that carry it. A
 * payload is first searched for a GTIN with a valid check digit; only when none turns up is it
 * refused as a link or trace text, refused for its length, or taken as a plain code. Keyboard
 * input loses its line ends, tabs and prefix before it goes the same way. Matching is a separate
 * step on a probe that the caller hands in, and nothing is kept between calls.
 */
import {
  canonicalizeProductBarcodeIdentity,
  isExactProductBarcodeIdentityMatch,
  type OptionalText,
} from '../naming/product-code.ts';

const MAX_USABLE_IDENTITY_LENGTH = 64;

const WEB_LINK = /^(?:https?:\/\/|www\.)/i;
const TRACE_URL_HINT = /trace|verify|fangwei|suyuan|auth|warranty|serial|anti[-_]?fake/i;

/** The places where a GS1 link can carry its GTIN; the first with a valid one wins. */
const GS1_LINK_FORMS = [
  /\/(?:01|gtin)\/(\d{14}|\d{13}|\d{12}|\d{8})(?=[/?#]|$)/i,
  /\/01(\d{14})(?!\d)/,
  /[?&](?:01|gtin)=(\d{14}|\d{13}|\d{12}|\d{8})(?=[&#]|$)/i,
] as const;
/**
 * Nothing marks where the digits end, so the longest alternative has to stand first: with 13 in
 * front, a 14-digit GTIN would lose its last digit.
 */
const GS1_PAREN_GTIN = /\(01\)(\d{14}|\d{13}|\d{12}|\d{8})/;
const GS1_ELEMENT_PREFIX_GTIN = /^(?:\][A-Za-z]\d)?01(\d{14})/;

export type ProductBarcodeIdentityResult =
  | { readonly status: 'usable'; readonly identity: string }
  | {
      readonly status: 'rejected';
      readonly reason: 'empty' | 'unusable' | 'trace_or_url' | 'too_long';
    };

export interface BarcodeScanCandidate {
  readonly productBusinessId: string;
  readonly code?: OptionalText;
  readonly barcode?: OptionalText;
}

export interface BarcodeScanChoice {
  readonly productBusinessId: string;
  readonly code: string;
  readonly barcode: string | undefined;
}

export type BarcodeScanMatch =
  | { readonly status: 'miss' }
  | { readonly status: 'hit'; readonly productBusinessId: string; readonly identity: string }
  | {
      readonly status: 'ambiguous';
      readonly identity: string;
      readonly candidates: readonly BarcodeScanChoice[];
    };

export interface KeyboardWedgeScannerConfig {
  readonly mode?: 'keyboard_wedge' | 'disabled' | undefined;
  readonly prefix?: string | undefined;
}

export interface KeyboardWedgeBarcodeInput {
  readonly raw: string;
  readonly stripped: string;
  readonly identity: string | undefined;
  readonly isScanCandidate: boolean;
}

/** The symbology that a reader reports is accepted and makes no difference. */
export function extractProductBarcodeIdentity(
  payload: OptionalText,
  _symbology?: string,
): ProductBarcodeIdentityResult {
  const scanned = payload?.trim() ?? '';
  if (scanned === '') return { status: 'rejected', reason: 'empty' };
  // Has to come before the refusals below: a link or a long element string that holds a valid GTIN
  // is usable, even if it also contains a word such as verify.
  const gtin = extractGtinFromPayload(scanned);
  if (gtin !== undefined) return { status: 'usable', identity: gtin };
  if (WEB_LINK.test(scanned) || TRACE_URL_HINT.test(scanned)) {
    return { status: 'rejected', reason: 'trace_or_url' };
  }
  if (scanned.length > MAX_USABLE_IDENTITY_LENGTH) return { status: 'rejected', reason: 'too_long' };
  const identity = canonicalizeProductBarcodeIdentity(scanned);
  return identity === '' ? { status: 'rejected', reason: 'empty' } : { status: 'usable', identity };
}

export function resolveBarcodeScanMatch(
  probe: OptionalText,
  candidates: readonly BarcodeScanCandidate[],
): BarcodeScanMatch {
  const hits = candidates.filter(({ barcode }) => isExactProductBarcodeIdentityMatch(probe, barcode));
  const [hit] = hits;
  if (!hit) return { status: 'miss' };
  const identity = canonicalizeProductBarcodeIdentity(probe);
  if (hits.length === 1) return { status: 'hit', productBusinessId: hit.productBusinessId, identity };
  // Hits are counted by candidate, not by product id, and keep the order of the input; two entries
  // with the same barcode leave the choice to the caller.
  return {
    status: 'ambiguous',
    identity,
    candidates: hits.map(({ productBusinessId, code, barcode }) => ({
      productBusinessId,
      code: code ?? '',
      barcode: barcode ?? undefined,
    })),
  };
}

/** Reads what a scanner typed: the line ends and tabs that it adds are no part of the code. */
export function parseKeyboardWedgeBarcodeInput(
  raw: string,
  { mode = 'keyboard_wedge', prefix = '' }: KeyboardWedgeScannerConfig = {},
): KeyboardWedgeBarcodeInput {
  const typed = raw.replace(/[\r\n\t]+/g, '').trim();
  if (mode === 'disabled') return { raw, stripped: typed, identity: undefined, isScanCandidate: false };
  // A missing prefix does not disqualify the input, and the empty default cuts nothing off.
  const stripped = typed.startsWith(prefix) ? typed.slice(prefix.length).trim() : typed;
  const result = extractProductBarcodeIdentity(stripped);
  const identity = result.status === 'usable' ? result.identity : undefined;
  return { raw, stripped, identity, isScanCandidate: identity !== undefined };
}

function extractGtinFromPayload(payload: string): string | undefined {
  const elementForms = WEB_LINK.test(payload) ? [GS1_PAREN_GTIN] : [GS1_PAREN_GTIN, GS1_ELEMENT_PREFIX_GTIN];
  // Digits that fail the check do not end the search, the next form is tried. When no form yields
  // a GTIN, the caller judges the payload by its text.
  for (const form of [...GS1_LINK_FORMS, ...elementForms]) {
    const digits = form.exec(payload)?.[1];
    if (digits !== undefined && hasValidGtinCheckDigit(digits)) return toRetailGtinIdentity(digits);
  }
  return undefined;
}

/** Retail packs print 13 digits; the fourteenth, a leading 0, only says that the pack is a single item. */
function toRetailGtinIdentity(gtin: string): string {
  return gtin.length === 14 && gtin.startsWith('0') ? gtin.slice(1) : gtin;
}

/**
 * The weights 1 and 3 alternate from the last digit backwards, so one loop serves every length.
 * 96385074 gives 4 + 21 + 0 + 15 + 8 + 9 + 6 + 27 = 90, a multiple of 10, and passes.
 */
function hasValidGtinCheckDigit(digits: string): boolean {
  let sum = 0;
  for (let place = 0; place < digits.length; place++) {
    const digit = Number(digits.at(-1 - place));
    sum += place % 2 === 0 ? digit : digit * 3;
  }
  return sum % 10 === 0;
}
