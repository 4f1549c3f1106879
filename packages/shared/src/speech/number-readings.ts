import type { OptionalText } from '../naming/product-code.ts';
import { continuousUnitAliasPattern } from '../units/measure-units.ts';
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

const NUMERAL_BEGINS = `(?<![${NUMERAL_CHARACTERS}])`;
/** The characters that can follow an amount. In "6块1斤" and "6块1kg" a unit follows, so the 1 is no tenth of a yuan. */
const END_OF_AMOUNT = '钱?(?=$|[^0-9a-z\\p{Script=Han}]|每|[一1]\\p{Script=Han})';
/** "6块1 kg" is 6 a kilo, as "6块1kg" is. */
const ONE_UNIT = `[一1]\\s+(?:${continuousUnitAliasPattern()})`;
const YUAN_AND_TENTHS = new RegExp(
  `${NUMERAL_BEGINS}([${NUMERAL_CHARACTERS}]+)[块元圆](?!${ONE_UNIT})(${DIGIT})(?:[毛角](${DIGIT})?)?${END_OF_AMOUNT}`,
  'giu',
);
const TENTHS = new RegExp(`(?<![块元圆])(${DIGIT})[毛角](${DIGIT})?${END_OF_AMOUNT}`, 'giu');
/** "三块半斤" is 3 for half a jin. */
const AND_A_HALF = new RegExp(`(?<=[${NUMERAL_CHARACTERS}][块元圆毛角])半(?=${END_OF_AMOUNT})`, 'giu');

/** 十几, 二十多, 一百几十: somewhere up to the next round number. */
const ROUND_AND_MORE = new RegExp(
  `${NUMERAL_BEGINS}([${NUMERAL_CHARACTERS}]*[${SPOKEN_MAGNITUDES}0])(?:几[${SPOKEN_MAGNITUDES}]?|多(?!少)|余|来(?![${NUMERAL_CHARACTERS}]))`,
);
const SOME_TENS = new RegExp(`几(?=[${SPOKEN_MAGNITUDES}])`);

/** 三块五 and 三块半 are 3.5 yuan, 八毛 is 0.8. */
export function writeYuanAsDecimals(text: string): string {
  return text
    .replace(AND_A_HALF, '五')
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

/**
 * The text with each number that it may mean. Two neighbouring digits where one belongs, as in 两三件 or 十七八件, give
 * a reading for each, 十几件 one for either end.
 */
export function readApproximations(text: string): readonly string[] {
  const [vague, least] = ROUND_AND_MORE.exec(text) ?? [];
  if (vague !== undefined && least !== undefined) {
    return boundsFrom(least).map((number) => text.replace(vague, String(number)));
  }
  if (SOME_TENS.test(text)) return ['二', '九'].map((digit) => text.replace(SOME_TENS, digit));
  for (const { 0: numeral, index } of text.matchAll(WHOLE_NUMERAL)) {
    const pair = findApproximatePair(numeral, text.charAt(index + numeral.length));
    if (pair === -1) continue;
    const first = index + pair;
    return [first + 1, first].map((dropped) => text.slice(0, dropped) + text.slice(dropped + 1));
  }
  return [text];
}

/** 20 and 30 for 二十, 100 and 200 for 一百. */
function boundsFrom(numeral: string): readonly number[] {
  const least = Number(normalizeNumericText(numeral));
  const [zeros = ''] = /0*$/.exec(String(least)) ?? [];
  return [least, least + Number(`1${zeros}`)];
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
