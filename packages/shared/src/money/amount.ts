import { roundIfCertain } from './certain-rounding.ts';
import {
  type DecimalInput,
  decimalToScaledBigInt,
  decimalToScaledNumber,
  isFiniteNumber,
  mulDivDecimal,
  normalizeZero,
  roundDivBigIntHalfAway,
} from './decimal.ts';
import {
  QUANTITY_DECIMAL_PLACES,
  toQuantityTicks,
  toUnitPriceTicks,
  toUnitPriceTicksBigInt,
  UNIT_PRICE_DECIMAL_PLACES,
} from './quantity.ts';

declare const centsUnit: unique symbol;

/** A whole number of cents: what amounts are added, subtracted and compared in. */
export type Cents = number & { readonly [centsUnit]: true };

export interface LineItem {
  /** Yuan per base unit. */
  readonly unitPrice?: number | null | undefined;
  /** In base units. */
  readonly quantity?: number | null | undefined;
}

export const MONEY_CENTS_SCALE = 100;

const CENTS_DECIMALS = 2;
const PRODUCT_TO_CENTS_DIVISOR = 10 ** (UNIT_PRICE_DECIMAL_PLACES + QUANTITY_DECIMAL_PLACES - CENTS_DECIMALS);

/** Marks a number that is known to be whole cents; it neither rounds nor checks. */
export function asCents(value: number): Cents {
  return normalizeZero(value) as Cents;
}

export function toCents(yuan: DecimalInput): Cents {
  return asCents(decimalToScaledNumber(yuan, CENTS_DECIMALS));
}

export function centsToYuan(cents: Cents): number {
  return normalizeZero(cents / MONEY_CENTS_SCALE);
}

export function safeAdd(...amounts: readonly number[]): number {
  let cents = 0;
  for (const amount of amounts) cents += toCents(amount);
  return centsToYuan(asCents(cents));
}

export function safeSubtract(a: number, b: number): number {
  return centsToYuan(asCents(toCents(a) - toCents(b)));
}

export function amountsEqual(left: number | null | undefined, right: number | null | undefined): boolean {
  if (!isFiniteNumber(left) || !isFiniteNumber(right)) return left === right;
  return toCents(left) === toCents(right);
}

/** Price and quantity are each rounded at their own scale, their exact product once, to cents. */
export function lineAmountCents(
  piecePrice: number | null | undefined,
  baseQty: number | null | undefined,
): Cents {
  if (!isFiniteNumber(piecePrice) || !isFiniteNumber(baseQty)) return asCents(0);
  const price = toUnitPriceTicks(piecePrice);
  const quantity = toQuantityTicks(baseQty);
  if (Number.isSafeInteger(price) && Number.isSafeInteger(quantity)) {
    const certain = roundIfCertain((price * quantity) / PRODUCT_TO_CENTS_DIVISOR);
    if (!Number.isNaN(certain)) return asCents(certain);
  }
  const product =
    toUnitPriceTicksBigInt(piecePrice) * decimalToScaledBigInt(baseQty, QUANTITY_DECIMAL_PLACES);
  return asCents(Number(roundDivBigIntHalfAway(product, BigInt(PRODUCT_TO_CENTS_DIVISOR))));
}

export function lineAmount(
  piecePrice: number | null | undefined,
  baseQty: number | null | undefined,
): number {
  return centsToYuan(lineAmountCents(piecePrice, baseQty));
}

export function lineAmountFromItem(item: LineItem): number {
  return lineAmount(item.unitPrice, item.quantity);
}

/** Every line is rounded by itself, so that a document's total is the sum of the amounts it shows. */
export function sumLineAmounts(items: readonly LineItem[]): number {
  let cents = 0;
  for (const item of items) cents += lineAmountCents(item.unitPrice, item.quantity);
  return centsToYuan(asCents(cents));
}

/** The price or cost comes first: it keeps eight decimals, the second factor four. */
export function safeMultiply(a: number, b: number): number {
  return lineAmount(a, b);
}

export function safeDivide(a: number, b: number, precision: number = CENTS_DECIMALS): number {
  return mulDivDecimal(a, 1, b, precision);
}

/** The number that a typed text begins with, not rounded; 0 when it begins with none. */
export function parseMoney(value: string | null | undefined): number {
  return Number.parseFloat(value ?? '') || 0;
}
