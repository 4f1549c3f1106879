import type { OptionalText } from '../naming/product-code.ts';
import {
  CHINESE_DIGIT_SEQUENCE_MAP,
  CHINESE_MAGNITUDE_UNIT_REGEX,
  DECIMAL_MARKER_PATTERN,
  NUMERAL_CHARACTERS,
  normalizeNumericText,
  SPOKEN_DIGITS,
  SPOKEN_MAGNITUDES,
} from './numbers.ts';

const DIGIT = `[0-9${SPOKEN_DIGITS}]`;
const WHOLE_NUMERAL = new RegExp(
  `(?<!${DECIMAL_MARKER_PATTERN}[${SPOKEN_DIGITS}]*)[${SPOKEN_DIGITS}${SPOKEN_MAGNITUDES}]+`,
  'g',
);
const NUMBER = /[0-9]+(?:\.[0-9]+)?/g;
const THOUSANDS_COMMA = /(?<=[0-9]),(?=[0-9]{3}(?![0-9]))/g;

/** What may follow an amount: "6块1斤" and "6块1kg" go on with a unit, so their 1 is no tenth of a yuan. */
const END_OF_AMOUNT = '钱?(?=$|[^0-9a-z\\p{Script=Han}]|每|[一1]\\p{Script=Han})';
const YUAN_AND_TENTHS = new RegExp(
  `([${NUMERAL_CHARACTERS}]+)[块元](${DIGIT})(?:[毛角](${DIGIT})?)?${END_OF_AMOUNT}`,
  'giu',
);
const TENTHS = new RegExp(`(?<![块元])(${DIGIT})[毛角](${DIGIT})?${END_OF_AMOUNT}`, 'giu');

/** 三块五 is 3.5 yuan, 八毛 is 0.8. */
export function writeYuanAsDecimals(text: string): string {
  return text
    .replace(YUAN_AND_TENTHS, (_, yuan, tenths, cents = '') => `${yuan}点${tenths}${cents}元`)
    .replace(TENTHS, (_, tenths, cents = '') => `零点${tenths}${cents}元`);
}

/**
 * Every number that the text may mean. More than one is a question to the speaker: 两三件 is 2 or 3, 10到20件 leaves
 * it open.
 */
export function readSpokenNumbers(text: OptionalText): readonly string[] {
  const amounts = writeYuanAsDecimals(text ?? '').replace(THOUSANDS_COMMA, '');
  const numbers = readApproximations(amounts).flatMap(
    (reading) => normalizeNumericText(reading).match(NUMBER) ?? [],
  );
  return [...new Set(numbers)];
}

/** The number of the text; empty when there is none, or more than one. */
export function extractAndConvertNumbers(text: OptionalText): string {
  const [number = '', ...others] = readSpokenNumbers(text);
  return others.length === 0 ? number : '';
}

/** Two neighbouring digits where one belongs, as in 两三件 or 十七八件, give a reading for each. */
function readApproximations(text: string): readonly string[] {
  for (const { 0: numeral, index } of text.matchAll(WHOLE_NUMERAL)) {
    const pair = findApproximatePair(numeral, text.charAt(index + numeral.length));
    if (pair === -1) continue;
    const first = index + pair;
    return [first + 1, first].map((dropped) => text.slice(0, dropped) + text.slice(dropped + 1));
  }
  return [text];
}

function findApproximatePair(numeral: string, next: string): number {
  const isCounted = CHINESE_MAGNITUDE_UNIT_REGEX.test(numeral);
  const isPairAlone = numeral.length === 2 && (/[两兩]/.test(numeral) || /(?!点)\p{Script=Han}/u.test(next));
  if (!isCounted && !isPairAlone) return -1;
  return Array.from(numeral).findIndex((digit, index) => isApproximate(digit, numeral.charAt(index + 1)));
}

function isApproximate(first: string, second: string): boolean {
  const low = Number(CHINESE_DIGIT_SEQUENCE_MAP.get(first) ?? 0);
  const high = Number(CHINESE_DIGIT_SEQUENCE_MAP.get(second) ?? 0);
  return low > 0 && (high === low + 1 || (low === 3 && high === 5));
}
