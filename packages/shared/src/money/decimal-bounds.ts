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

export type DecimalKey = keyof typeof DECIMAL_MAX;

export const MAX_WECHAT_MINI_ORDER_LINE_QUANTITY = 100_000_000;

const UNIT_PRICE_TYPE = [19, 8] as const;

export class DecimalBoundsError extends Error {
  override readonly name = 'DecimalBoundsError';
  readonly field: string | undefined;

  constructor(message: string, field?: string) {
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
  if (!isFiniteNumber(unitPrice) || !isFiniteNumber(quantity)) throw boundsError(field, precision, scale);
  const part = (name: string) => (field ? `${field}.${name}` : name);
  assertFitsDecimalBounds(unitPrice, ...UNIT_PRICE_TYPE, part('unitPrice'));
  const amount = unitPrice * quantity;
  if (!isFiniteNumber(amount)) {
    throw new DecimalBoundsError(formatDecimalBoundsMessage(part('amount'), precision, scale), field);
  }
  assertFitsDecimalBounds(centsToYuan(toCents(amount)), precision, scale, part('amount'));
}

/** Sums amounts: every value and the total must fit, and the cents must stay exact on the way. */
export function assertDecimalSumFits(
  values: readonly number[],
  precision: number,
  scale: number,
  field?: string,
): void {
  let cents = 0;
  for (const value of values) {
    assertFitsDecimalBounds(value, precision, scale, field);
    cents += toCents(value);
    if (!Number.isSafeInteger(cents)) throw boundsError(field, precision, scale);
  }
  assertFitsDecimalBounds(centsToYuan(asCents(cents)), precision, scale, field);
}

function boundsError(field: string | undefined, precision: number, scale: number): DecimalBoundsError {
  return new DecimalBoundsError(formatDecimalBoundsMessage(field, precision, scale), field);
}
