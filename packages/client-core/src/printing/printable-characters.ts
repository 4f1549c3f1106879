import iconv from 'iconv-lite';

export const PRINTER_ENCODING = 'gb18030';
/** The printers' fonts hold the one- and two-byte characters of GB18030. */
export const THERMAL_PRINT_MAX_GLYPH_BYTES = 2;
export const THERMAL_PRINT_FALLBACK_CHAR = '?';

const REPLACED: Readonly<Record<string, string>> = {
  '×': '✕✖⨯✗✘☓❌⛔',
  '√': '✅',
  '￥': '¥',
  L: '£',
  c: '¢',
  W: '₩',
  R: '₹',
  '-': '−‑',
  '·': '•‧∙',
  '"': '«»',
  '2': '²',
  '3': '³',
  '1/2': '½',
  '1/4': '¼',
  '3/4': '¾',
  '1/3': '⅓',
  '2/3': '⅔',
  '1/8': '⅛',
  '3/8': '⅜',
  '5/8': '⅝',
  '7/8': '⅞',
  心: '♥❤',
  '◆': '♦♣♠',
  '*': '♪♫🔥',
  '→': '⇒',
  '←': '⇐',
  '←→': '⇔↔',
  '(C)': '©',
  '(R)': '®',
  TM: '™',
  '(P)': '℗',
  '※': '¶',
  '+': '†‡',
  '℡': '☎📞',
  好: '👍',
  '^_^': '😀',
};

/** The replacements for characters that the printers don't have, by code point. */
export const THERMAL_PRINT_CHAR_SUBSTITUTIONS: ReadonlyMap<number, string> = new Map(
  Object.entries(REPLACED).flatMap(([replacement, characters]) =>
    Array.from(characters, (character) => [codePointOf(character), replacement] as const),
  ),
);

/** All invisible characters but the line break, the only one that a ticket's text means. */
const INVISIBLE = /(?!\n)[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu;

interface Glyph {
  readonly printed: string;
  readonly width: number;
}

/** Kept because a ticket measures the same few hundred characters over and over. */
const glyphs = new Map<number, Glyph>();

export function isThermalPrintable(char: string): boolean {
  return iconv.encode(char, PRINTER_ENCODING).length <= THERMAL_PRINT_MAX_GLYPH_BYTES;
}

/** Removes control characters, because one in a customer's remark could open the cash drawer. */
export function dropControlCharacters(text: string): string {
  return text.replaceAll('\t', ' ').replace(INVISIBLE, '');
}

export function normalizeThermalPrintChar(char: string): string {
  return char === '' ? '' : glyphOf(char).printed;
}

export function normalizeThermalPrintText(text: string): string {
  return Array.from(text, normalizeThermalPrintChar).join('');
}

/** The columns that a character takes: one if it is Latin, two if it is Chinese. */
export function getNormalizedCharWidth(char: string): number {
  return char === '' ? 0 : glyphOf(char).width;
}

function glyphOf(char: string): Glyph {
  const codePoint = codePointOf(char);
  const known = glyphs.get(codePoint);
  if (known) return known;
  const visible = dropControlCharacters(char);
  const printed =
    THERMAL_PRINT_CHAR_SUBSTITUTIONS.get(codePoint) ??
    (isThermalPrintable(visible) ? visible : THERMAL_PRINT_FALLBACK_CHAR);
  const glyph = { printed, width: iconv.encode(printed, PRINTER_ENCODING).length };
  glyphs.set(codePoint, glyph);
  return glyph;
}

function codePointOf(char: string): number {
  return char.codePointAt(0) ?? 0;
}
