import type { OptionalText } from '../naming/product-code.ts';
/** The digits that people read out one by one, as recognisers and typists write them. */
export const CHINESE_DIGIT_SEQUENCE_MAP: ReadonlyMap<string, string> = new Map(
  ['零〇', '一壹幺', '二两兩贰', '三叁', '四肆', '五伍', '六陆', '七柒拐', '八捌', '九玖'].flatMap(
    (spoken, digit) => Array.from(spoken, (character) => [character, String(digit)] as const),
  ),
);

const MAGNITUDES: ReadonlyMap<string, number> = new Map([
  ['十', 10],
  ['拾', 10],
  ['百', 100],
  ['佰', 100],
  ['千', 1000],
  ['仟', 1000],
  ['万', 10_000],
]);
const TEN_THOUSAND = 10_000;

/** Written for use inside the character classes of patterns. */
export const SPOKEN_DIGITS = [...CHINESE_DIGIT_SEQUENCE_MAP.keys()].join('');
export const SPOKEN_MAGNITUDES = [...MAGNITUDES.keys()].join('');
export const NUMERAL_CHARACTERS = `0-9${SPOKEN_DIGITS}${SPOKEN_MAGNITUDES}`;

const SPOKEN_DIGIT = new RegExp(`[${SPOKEN_DIGITS}]`, 'g');
const NUMERIC_CHARACTER = new RegExp(`[0-9${SPOKEN_DIGITS}]`);
const COUNTED_NUMERAL = new RegExp(
  `[${NUMERAL_CHARACTERS}]*[${SPOKEN_MAGNITUDES}][${NUMERAL_CHARACTERS}]*`,
  'g',
);

export const CHINESE_MAGNITUDE_UNIT_REGEX = new RegExp(`[${SPOKEN_MAGNITUDES}]`);
export const CHINESE_ZERO_CHAR_REGEX = /[零〇]/;
export const DECIMAL_MARKER_PATTERN = '[点.．·]';

const DECIMAL_MARKER = new RegExp(DECIMAL_MARKER_PATTERN);
const MARK_BETWEEN_DIGITS = /(?<=[0-9])[点。．·](?=[0-9])/g;
const PLAIN_ARABIC_NUMBER = /^[0-9.,\s]+$/;

/** Every other character keeps its place, so a match in the result can be cut from the original. */
export function normalizeSpokenDigitSequences(text: OptionalText): string {
  return (text ?? '').replace(SPOKEN_DIGIT, (spoken) => CHINESE_DIGIT_SEQUENCE_MAP.get(spoken) ?? spoken);
}

/** Writes the numerals of a text in Arabic digits, with at most one decimal point among them. */
export function normalizeNumericText(text: OptionalText): string {
  if (!text) return '';
  const [whole = '', fraction, ...more] = text.split(DECIMAL_MARKER);
  const isDecimal =
    fraction !== undefined &&
    more.length === 0 &&
    (NUMERIC_CHARACTER.test(whole) || CHINESE_MAGNITUDE_UNIT_REGEX.test(whole)) &&
    NUMERIC_CHARACTER.test(fraction) &&
    !CHINESE_MAGNITUDE_UNIT_REGEX.test(fraction);
  if (!isDecimal) return normalizeIntegerText(text);
  return `${normalizeIntegerText(whole)}.${normalizeSpokenDigitSequences(fraction).replace(/\s/g, '')}`;
}

function normalizeIntegerText(text: string): string {
  // A zero beside a magnitude is a place that is skipped, not a digit: 一百零五 is 105.
  const isCounted = CHINESE_MAGNITUDE_UNIT_REGEX.test(text) && CHINESE_ZERO_CHAR_REGEX.test(text);
  const readable = isCounted ? text : normalizeSpokenDigitSequences(text);
  if (PLAIN_ARABIC_NUMBER.test(readable)) return readable.replace(/[,\s]/g, '');
  return convertCountedNumerals(readable).replace(MARK_BETWEEN_DIGITS, '.');
}

function convertCountedNumerals(text: string): string {
  return normalizeSpokenDigitSequences(text.replace(COUNTED_NUMERAL, (numeral) => readCounted(numeral)));
}

function readCounted(spoken: string): string {
  const numeral = normalizeSpokenDigitSequences(spoken).replace(TRAILING_SHORT_DIGIT, withOwnMagnitude);
  let tenThousands = 0;
  let below = 0;
  let digits = 0;
  for (const character of numeral) {
    const magnitude = MAGNITUDES.get(character);
    if (magnitude === undefined) {
      digits = digits * 10 + Number(character);
      continue;
    }
    if (magnitude === TEN_THOUSAND) {
      tenThousands += (below + digits || 1) * TEN_THOUSAND;
      below = 0;
    } else {
      below += (digits || 1) * magnitude;
    }
    digits = 0;
  }
  return String(tenThousands + below + digits);
}

/** 一百五 is 150: a last digit without a zero before it counts one place below its neighbour. */
const TRAILING_SHORT_DIGIT = /(?<=([百佰千仟万]))[1-9]$/;

function withOwnMagnitude(digit: string, neighbour: string): string {
  return String((Number(digit) * (MAGNITUDES.get(neighbour) ?? 10)) / 10);
}

/** The digits and points of a text that is one number. */
export function chineseToArabic(text: OptionalText): string {
  return normalizeNumericText(text).replace(/[^0-9.]/g, '');
}
