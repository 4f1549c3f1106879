/*
 * Scales and rounds decimals as a person would on paper, with halves going away from zero. The
 * converters first try a quick calculation in doubles, whose helper answers NaN when the result is
 * not certain. They then fall back to exact work: the value's text is parsed into bigint digits
 * and an exponent, shifted by a power of ten and divided with one rounding. Values that cannot be
 * read as a decimal, NaN among them, count as zero on that exact path.
 */
import { POWERS_OF_TEN, roundIfCertain, scaleIfCertain } from './certain-rounding.ts';

/** A number, read by its shortest decimal form (0.1 is exactly one tenth), or a decimal text. */
export type DecimalInput = number | string;

export type Sign = 'positive' | 'negative' | 'zero';

/** The value is `digits` × 10^`exponent`. */
interface DecimalParts {
  readonly digits: bigint;
  readonly exponent: number;
}

/**
 * Accepts "5", "5.", ".5" and "1e+21", but not "" or "." alone, so at least one digit is present
 * after a match. The fraction sits in group 3 after whole digits and in group 4 without them.
 */
const DECIMAL_TEXT = /^([+-]?)(?:(\d+)(?:\.(\d*))?|\.(\d+))(?:e([+-]?\d+))?$/i;

/** Far past the range of a double. A longer exponent would only ask for a power of ten that fills the memory. */
const MAX_WRITTEN_EXPONENT = 1000;

/** Smaller operands lose digits (or vanish) in a product of doubles. */
const FULL_PRECISION_ABOVE = 1e-50;

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

export function normalizeZero(value: number): number {
  return value === 0 ? 0 : value;
}

/**
 * Both zeros and NaN fail the two comparisons and come out as 'zero'.
 */
export function signOf(value: number): Sign {
  if (value > 0) return 'positive';
  return value < 0 ? 'negative' : 'zero';
}

export function roundDivBigIntHalfAway(numerator: bigint, divisor: bigint): bigint {
  // BigInt division by zero would throw, so a zero divisor yields zero here, which also decides
  // what `mulDivDecimal` returns for it.
  if (divisor === 0n) return 0n;
  const quotient = numerator / divisor;
  const remainder = numerator % divisor;
  if (magnitudeOf(remainder) * 2n < magnitudeOf(divisor)) return quotient;
  // The sign comes from the operands because a quotient of 0n has none: -1 ÷ 2 truncates to 0n and
  // must become -1n. Likewise -5 ÷ 2 gives -2n, remainder -1n, and then -3n.
  return numerator < 0n === divisor < 0n ? quotient + 1n : quotient - 1n;
}

export function decimalToScaledBigInt(value: DecimalInput, scale: number): bigint {
  const certain = scaleIfCertain(value, scale);
  return Number.isNaN(certain) ? scaleExactly(value, scale) : BigInt(certain);
}

/** `decimalToScaledBigInt` as a number: exact up to 2^53 − 1, the nearest double beyond. */
export function decimalToScaledNumber(value: DecimalInput, scale: number): number {
  const certain = scaleIfCertain(value, scale);
  return Number.isNaN(certain) ? Number(scaleExactly(value, scale)) : certain;
}

/** The decimal digits of `decimalToScaledBigInt`. */
export function decimalToScaledDigits(value: DecimalInput, scale: number): string {
  const certain = scaleIfCertain(value, scale);
  return String(Number.isNaN(certain) ? scaleExactly(value, scale) : certain);
}

export function scaledBigIntToNumber(scaled: bigint, scale: number): number {
  const approximate = Number(scaled);
  const factor = POWERS_OF_TEN[scale];
  // One division of two exact doubles gives the nearest double.
  if (factor !== undefined && Number.isSafeInteger(approximate)) return approximate / factor;
  // Reading "digits e-scale" as text rounds once, where converting the bigint first and dividing
  // would round twice. A tiny negative can underflow to -0, hence the normalizing.
  return normalizeZero(Number(`${scaled}e${-scale}`));
}

export function roundDecimal(value: number, scale: number): number {
  if (!isFiniteNumber(value)) return 0;
  const certain = scaleIfCertain(value, scale);
  const factor = POWERS_OF_TEN[scale];
  if (factor !== undefined && !Number.isNaN(certain)) return certain / factor;
  return scaledBigIntToNumber(scaleExactly(value, scale), scale);
}

/** a × b ÷ divisor, rounded once. */
export function mulDivDecimal(
  a: DecimalInput,
  b: DecimalInput,
  divisor: DecimalInput,
  outScale: number,
): number {
  const factor = POWERS_OF_TEN[outScale];
  // Texts, zeros and tiny operands take the exact path, so a zero divisor never reaches the
  // division of doubles.
  if (factor !== undefined && keepsPrecision(a) && keepsPrecision(b) && keepsPrecision(divisor)) {
    const certain = roundIfCertain(((a * b) / divisor) * factor);
    if (!Number.isNaN(certain)) return certain / factor;
  }
  return mulDivExactly(a, b, divisor, outScale);
}

function mulDivExactly(a: DecimalInput, b: DecimalInput, divisor: DecimalInput, outScale: number): number {
  const left = parseDecimalParts(a);
  const right = parseDecimalParts(b);
  const under = parseDecimalParts(divisor);
  if (!left || !right || !under) return 0;
  const numerator = left.digits * right.digits;
  // For 1.5 × 2.5 ÷ 4 at two decimals the digits are 15 × 25 = 375 and the shift is -1 - 1 - 0 + 2
  // = 0. Then 375 ÷ 4 rounds to 94, which is 0.94.
  const shift = left.exponent + right.exponent - under.exponent + outScale;
  return scaledBigIntToNumber(divideShifted(numerator, under.digits, shift), outScale);
}

function scaleExactly(value: DecimalInput, scale: number): bigint {
  const parts = parseDecimalParts(value);
  return parts ? divideShifted(parts.digits, 1n, parts.exponent + scale) : 0n;
}

/** numerator × 10^shift ÷ divisor, rounded once. */
function divideShifted(numerator: bigint, divisor: bigint, shift: number): bigint {
  return shift >= 0
    ? roundDivBigIntHalfAway(numerator * 10n ** BigInt(shift), divisor)
    : roundDivBigIntHalfAway(numerator, divisor * 10n ** BigInt(-shift));
}

function parseDecimalParts(value: DecimalInput): DecimalParts | undefined {
  // Guards against callers that bypass the types: a missing value throws, while a text that is no
  // decimal only gives undefined.
  if (typeof value !== 'number' && typeof value !== 'string') {
    throw new TypeError(`A decimal is a number or a text, not ${value === null ? 'null' : typeof value}.`);
  }
  const match = DECIMAL_TEXT.exec(String(value).trim());
  if (!match) return undefined;
  const [, sign, whole = '', fraction = match[4] ?? '', , written = '0'] = match;
  const exponent = Number(written);
  if (Math.abs(exponent) > MAX_WRITTEN_EXPONENT) return undefined;
  // "-2.5e3" joins to 25, takes the minus, and gets the exponent 3 - 1 = 2, so it stands for -25 ×
  // 10^2.
  const magnitude = BigInt(whole + fraction);
  return { digits: sign === '-' ? -magnitude : magnitude, exponent: exponent - fraction.length };
}

function keepsPrecision(value: DecimalInput): value is number {
  return typeof value === 'number' && Math.abs(value) > FULL_PRECISION_ABOVE;
}

function magnitudeOf(value: bigint): bigint {
  return value < 0n ? -value : value;
}
