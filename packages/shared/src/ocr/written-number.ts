import { plainDecimalText } from '../money/decimal-text.ts';
import { UNIT_PRICE_DECIMAL_PLACES } from '../money/quantity.ts';
import { extractAndConvertNumbers, writeYuanAsDecimals } from '../speech/number-readings.ts';
import { normalizeNumericText, SPOKEN_DIGITS, SPOKEN_MAGNITUDES } from '../speech/numbers.ts';
import { normalizeOcrHandwrittenDecimalInput } from './handwritten-decimals.ts';

const FULL_WIDTH = /[０-９＋－．，＝／]/g;
const MINUS_SIGNS = /[−–](?=\s*\d)/g;
/** 千克 is a unit and no thousand. */
const CHINESE_NUMBER = new RegExp(
  `^(?:(?!千克)[${SPOKEN_DIGITS}${SPOKEN_MAGNITUDES}])+(?:点[${SPOKEN_DIGITS}]+)?`,
);
const NO_AMOUNT = '一';
/** Marks that people make when they tick off the figures while counting the goods. */
const TICKS = /^[\s√✓✔☑]+|[\s√✓✔☑、，,。；;]+$/g;
const THOUSANDS_COMMA = /(?<=\d)\s?,\s?(?=\d{3}(?!\d))/g;
const OPERATION = /\d\D*[+\-−×xX*÷]\s*\d/;
const NUMBER = /(?:-\s*)?(?:\d+(?:\.\d+)?|\.\d+)/g;
/** "18半" isn't 18, and "9折" or "21打九折" not 9 or 21. */
const CHANGED = new RegExp(`半|[\\d${SPOKEN_DIGITS}]\\s*折`);

/**
 * Writes the amount of a cell in plain digits. Of a calculation only the result stays: 2+3=5 becomes 5. A 一 alone stays
 * as it is: the stroke that stands for "none" looks the same.
 */
export function plainWrittenAmount(text: string): string {
  const written = withoutTicks(text);
  const arabic = written
    .replace(FULL_WIDTH, (character) => character.normalize('NFKC'))
    .replace(MINUS_SIGNS, '-')
    .replace(CHINESE_NUMBER, (number) =>
      written === NO_AMOUNT ? number : extractAndConvertNumbers(number) || number,
    );
  const plain = normalizeOcrHandwrittenDecimalInput(arabic).replace(THOUSANDS_COMMA, '');
  const [result = '', ...sum] = plain.split('=').reverse();
  return OPERATION.test(sum.join('=')) && /\d/.test(result) ? result.trim() : plain;
}

/** Like `plainWrittenAmount`, but for money, which may be written as it is spoken: 三块五 is 3.5 and 5毛 is 0.5. */
export function plainWrittenMoney(text: string): string {
  const spoken = writeYuanAsDecimals(text);
  return plainWrittenAmount(spoken === text ? text : normalizeNumericText(spoken));
}

export function withoutTicks(text: string): string {
  return text.replace(TICKS, '');
}

/** The number of a text that holds one. Of several, as in the corrected "24/22", only a person knows which counts. */
export function readWrittenNumber(text: string): number | undefined {
  const amount = plainWrittenMoney(text);
  const [number, ...others] = amount.match(NUMBER) ?? [];
  const isPlain = number !== undefined && others.length === 0 && !CHANGED.test(amount);
  return isPlain ? Number(number.replace(/\s/g, '')) : undefined;
}

/** Nothing, or a stroke through the cell. */
export function isEmptyAmount(text: string): boolean {
  return /^[\s\-—–_/\\.·]*$/.test(text);
}

/** Plain digits again, for a cell or an input. */
export function writeAmount(value: number | null | undefined): string {
  return value == null ? '' : plainDecimalText(value, UNIT_PRICE_DECIMAL_PLACES);
}
