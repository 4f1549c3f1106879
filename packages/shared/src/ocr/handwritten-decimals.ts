const SUPERSCRIPT_DIGITS = '⁰¹²³⁴⁵⁶⁷⁸⁹';

const RAISED_FRACTION = new RegExp(`([0-9]+)([${SUPERSCRIPT_DIGITS}]+)`, 'g');
const RAISED_OR_CHINESE_POINT = /([0-9])\s*[·•‧．。]\s*([0-9])/g;

/** Writes the decimals of handwriting with a point: a raised dot, a Chinese full stop, or raised digits as in 12⁵. */
export function normalizeOcrHandwrittenDecimalInput(value: string): string {
  return value
    .replace(RAISED_FRACTION, (_, whole: string, raised: string) => `${whole}.${lowerDigits(raised)}`)
    .replace(RAISED_OR_CHINESE_POINT, '$1.$2');
}

function lowerDigits(raised: string): string {
  return Array.from(raised, (digit) => SUPERSCRIPT_DIGITS.indexOf(digit)).join('');
}
