import { canonicalizeProductCodeIdentity, upperCaseAscii } from '../naming/product-code.ts';

export const PRODUCT_CODE_DIGIT_MAP: ReadonlyMap<string, string> = new Map([
  ...Array.from('零一二三四五六七八九', (spoken, digit) => [spoken, String(digit)] as const),
  ['〇', '0'],
  ['幺', '1'],
]);

const SPOKEN_DIGIT = [...PRODUCT_CODE_DIGIT_MAP.keys()].join('');
const SPOKEN_DIGITS = new RegExp(`[${SPOKEN_DIGIT}]`, 'g');
const SPOKEN_CONNECTOR = new RegExp(
  `(?<=[A-Za-z0-9${SPOKEN_DIGIT}])(?:中横杠|横杠|中杠|杠)(?=[A-Za-z0-9${SPOKEN_DIGIT}])`,
  'g',
);
const PRODUCT_SEARCH_DASH_REGEX = /[\u2043\u2500\u2501\u30fc]/g;
const PURE_SPOKEN_OR_ARABIC_DIGIT_KEYWORD_REGEX = new RegExp(`^[0-9${SPOKEN_DIGIT}]+$`);

export const VOICE_ORDER_CODE_TOKEN_REGEX = new RegExp(
  `^[A-Za-z0-9${SPOKEN_DIGIT}]+(?:-[A-Za-z0-9${SPOKEN_DIGIT}]+)*$`,
);
/** A single spoken digit more often begins a name than ends a code: the code in "A123一字肩" is A123. */
export const VOICE_ORDER_CODE_SPAN_REGEX = new RegExp(
  `(?:[A-Za-z0-9]|[${SPOKEN_DIGIT}]{2,})+(?:-(?:[A-Za-z0-9]|[${SPOKEN_DIGIT}]{2,})+)*`,
  'g',
);

export function normalizeSpokenCodeConnectors(text: string): string {
  return text.replace(SPOKEN_CONNECTOR, '-');
}

export function normalizeProductCodeChars(text: string): string {
  return upperCaseAscii(
    text.replace(SPOKEN_DIGITS, (spoken) => PRODUCT_CODE_DIGIT_MAP.get(spoken) ?? spoken),
  );
}

export function isPureSpokenOrArabicDigitKeyword(text: string | null | undefined): boolean {
  return PURE_SPOKEN_OR_ARABIC_DIGIT_KEYWORD_REGEX.test(normalizeSpokenCodeConnectors(text ?? ''));
}

export function isVoiceOrderCodeLike(text: string): boolean {
  const token = normalizeSpokenCodeConnectors(text);
  return VOICE_ORDER_CODE_TOKEN_REGEX.test(token) && token.length >= (/[A-Za-z]/.test(token) ? 2 : 3);
}

function normalizeVoiceOrderCodeSpans(keyword: string): string {
  return normalizeSpokenCodeConnectors(keyword).replace(VOICE_ORDER_CODE_SPAN_REGEX, (span) =>
    isVoiceOrderCodeLike(span) ? normalizeProductCodeChars(span) : span,
  );
}

/** Every product search starts here, typed or spoken: "a一二三" and "Ａ１２３" both ask for A123. */
export function normalizeProductSearchKeyword(text: string | null | undefined): string {
  const keyword = canonicalizeProductCodeIdentity(text?.trim()).replace(PRODUCT_SEARCH_DASH_REGEX, '-');
  return isPureSpokenOrArabicDigitKeyword(keyword)
    ? normalizeProductCodeChars(keyword)
    : normalizeVoiceOrderCodeSpans(keyword);
}
