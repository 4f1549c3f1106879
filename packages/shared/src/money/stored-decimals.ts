/*
 * Guards values against the limits of the DECIMAL types they are stored in. One table of maxima
 * feeds both the assertions, which throw a `DecimalBoundsError`, and the zod schemas, which report
 * the same limits as validation messages. Computed amounts are turned into cents before they are
 * checked, so products and sums are judged as rounded amounts.
 */
import { z } from 'zod';
import { asCents, centsToYuan, toCents } from './amount.ts';
import { isFiniteNumber, roundDecimal } from './decimal.ts';

/**
 * The largest magnitude of each DECIMAL(p,s) type that values are stored in. No double holds the last decimal of
 * DECIMAL(19,8) near its limit, so its maximum is the largest double below 10^11.
 */
export const DECIMAL_MAX = {
  '19_8': 99999999999.99998,
  '15_2': 9999999999999.99,
  '15_3': 999999999999.999,
  '15_4': 99999999999.9999,
  '12_2': 9999999999.99,
  '10_2': 99999999.99,
  '5_4': 9.9999,
  '5_2': 999.99,
} as const;

/**
 * Adding an entry to the table is enough to support another type; the key is precision and scale,
 * as in "15_2".
 */
export type DecimalKey = keyof typeof DECIMAL_MAX;

export const MAX_WECHAT_MINI_ORDER_LINE_QUANTITY = 100_000_000;

const UNIT_PRICE_TYPE = [19, 8] as const;

export class DecimalBoundsError extends Error {
  override readonly name = 'DecimalBoundsError';
  readonly field: string | undefined;

  constructor(message: string, field?: string) {
    // Keeps the field beside the message, so a handler can find the input without parsing the
    // text.
    super(message);
    this.field = field;
  }
}

/** Recognises the error by its name too: an error that crossed a process has lost its class. */
export function isDecimalBoundsError(error: unknown): error is Error {
  return error instanceof Error && error.name === 'DecimalBoundsError';
}

export function decimalKey(precision: number, scale: number): DecimalKey {
  const key = `${precision}_${scale}`;
  // An unknown type is a programming error, so it throws a plain Error that `isDecimalBoundsError`
  // does not recognise. The schemas below look up their limits while the module loads, so a wrong
  // pair there fails at import.
  if (!isDecimalKey(key)) throw new Error(`Unsupported DECIMAL(${precision},${scale})`);
  return key;
}

function isDecimalKey(key: string): key is DecimalKey {
  return Object.hasOwn(DECIMAL_MAX, key);
}

export function getDecimalMax(precision: number, scale: number): number {
  return DECIMAL_MAX[decimalKey(precision, scale)];
}

/** Looks at the magnitude alone; `fitsDecimalScale` looks at the decimals. */
export function fitsDecimalBounds(value: number, precision: number, scale: number): boolean {
  return isFiniteNumber(value) && Math.abs(value) <= getDecimalMax(precision, scale);
}

export function fitsDecimalScale(value: number, scale: number): boolean {
  // A value fits if rounding changes nothing: 1.25 passes at two decimals, while 1.255 becomes
  // 1.26 and fails.
  return isFiniteNumber(value) && roundDecimal(value, scale) === value;
}

export function formatDecimalBoundsMessage(
  field: string | undefined,
  precision: number,
  scale: number,
): string {
  const max = getDecimalMax(precision, scale);
  return `${field ?? '数值'}超出允许范围（DECIMAL(${precision},${scale})，最大 ${max}）`;
}

export function assertFitsDecimalBounds(
  value: number,
  precision: number,
  scale: number,
  field?: string,
): void {
  if (!fitsDecimalBounds(value, precision, scale)) throw boundsError(field, precision, scale);
}

/** A unit price has a type of its own; precision and scale are those of the amount. */
export function assertDecimalMultiplyFits(
  unitPrice: number,
  quantity: number,
  precision: number,
  scale: number,
  field?: string,
): void {
  // NaN or infinity in either operand is reported against the amount's type, under the caller's
  // field name.
  if (!isFiniteNumber(unitPrice) || !isFiniteNumber(quantity)) throw boundsError(field, precision, scale);
  const part = (name: string) => (field ? `${field}.${name}` : name);
  assertFitsDecimalBounds(unitPrice, ...UNIT_PRICE_TYPE, part('unitPrice'));
  const amount = unitPrice * quantity;
  // A price within its limit can still overflow with a huge quantity: 1e10 × 1e300 is Infinity.
  if (!isFiniteNumber(amount)) {
    throw new DecimalBoundsError(formatDecimalBoundsMessage(part('amount'), precision, scale), field);
  }
  // The rounded amount is what has to fit. For DECIMAL(5,2), 999.994 becomes 999.99 and passes,
  // while 999.996 becomes 1000 and fails.
  assertFitsDecimalBounds(centsToYuan(toCents(amount)), precision, scale, part('amount'));
}

/** Sums amounts: every value and the total must fit, and the cents must stay exact on the way. */
export function assertDecimalSumFits(
  values: readonly number[],
  precision: number,
  scale: number,
  field?: string,
): void {
  // Whole cents add without the drift of decimal fractions. An empty list leaves zero and passes.
  let cents = 0;
  for (const value of values) {
    assertFitsDecimalBounds(value, precision, scale, field);
    cents += toCents(value);
    // Tested after every addition, because a later negative value could bring an inexact sum back
    // into range unnoticed. The DECIMAL limit applies to the final total only: 900, 900 and -900
    // pass for DECIMAL(5,2), though the running sum reaches 1800.
    if (!Number.isSafeInteger(cents)) throw boundsError(field, precision, scale);
  }
  assertFitsDecimalBounds(centsToYuan(asCents(cents)), precision, scale, field);
}

/**
 * Returns the error instead of throwing it, so the `throw` stays visible where control leaves the
 * caller.
 */
function boundsError(field: string | undefined, precision: number, scale: number): DecimalBoundsError {
  return new DecimalBoundsError(formatDecimalBoundsMessage(field, precision, scale), field);
}

interface BoundedDecimal {
  readonly lower: 'positive' | 'nonnegative';
  readonly description: string;
}

/**
 * The scale only selects the maximum here. The schema doesn't count decimals; `fitsDecimalScale`
 * does that.
 */
function createBoundedDecimalSchema(
  precision: number,
  scale: number,
  { lower, description }: BoundedDecimal,
) {
  const max = getDecimalMax(precision, scale);
  const tooLarge = `${description}（最大 ${max}）`;
  // Zod's number type rejects infinity before the maximum is looked at, so the base error has to
  // choose the "too large" message itself. The `lower` name then selects zod's `positive` or
  // `nonnegative` check.
  return z
    .number({ error: ({ input }) => (input === Number.POSITIVE_INFINITY ? tooLarge : description) })
    [lower](description)
    .max(max, tooLarge);
}

function createSignedDecimalSchema(precision: number, scale: number, label: string) {
  const max = getDecimalMax(precision, scale);
  const outOfRange = `${label}超出允许范围（最大 ${max}）`;
  // Both infinities count as out of range here, since the limit applies to either sign; other
  // rejected input, NaN included, is reported as not a number.
  return z
    .number({ error: ({ input }) => (isInfinite(input) ? outOfRange : `${label}必须是数字`) })
    .refine((value) => Math.abs(value) <= max, outOfRange);
}

function isInfinite(value: unknown): boolean {
  return value === Number.POSITIVE_INFINITY || value === Number.NEGATIVE_INFINITY;
}

export const signedDecimalQuantitySchema4 = createSignedDecimalSchema(15, 4, '数量');
export const signedDecimalAmountSchema = createSignedDecimalSchema(15, 2, '金额');

export const decimalAmountSchema = createBoundedDecimalSchema(15, 2, {
  lower: 'nonnegative',
  description: '金额不能为负数',
});
export const decimalPiecePriceSchema = createBoundedDecimalSchema(19, 8, {
  lower: 'nonnegative',
  description: '单价不能为负数',
});
export const positiveDecimalAmountSchema = createBoundedDecimalSchema(15, 2, {
  lower: 'positive',
  description: '金额必须大于 0',
});
export const nonNegativeDecimalQuantitySchema4 = createBoundedDecimalSchema(15, 4, {
  lower: 'nonnegative',
  description: '数量不能为负数',
});
export const decimalQuantitySchema4 = createBoundedDecimalSchema(15, 4, {
  lower: 'positive',
  description: '数量必须大于 0',
});
/**
 * DECIMAL(5,4) could hold up to 9.9999, so the added limit of 1 is the one that matters: 1.5 fits
 * the type but fails here.
 */
export const decimalDiscountRateSchema = createBoundedDecimalSchema(5, 4, {
  lower: 'nonnegative',
  description: '折扣不能为负数',
}).max(1, '折扣不能大于 1');
