import { scaleIfCertain } from './certain-rounding.ts';
import {
  decimalToScaledBigInt,
  decimalToScaledDigits,
  decimalToScaledNumber,
  isFiniteNumber,
  normalizeZero,
  roundDecimal,
  scaledBigIntToNumber,
} from './decimal.ts';
import { sqlRoundToUnits, sqlUnitsToDecimal } from './sql-rounding.ts';

export const QUANTITY_DECIMAL_PLACES = 4;
export const QUANTITY_SCALE_FACTOR = 10 ** QUANTITY_DECIMAL_PLACES;

export const UNIT_PRICE_DECIMAL_PLACES = 8;
export const UNIT_PRICE_SCALE_FACTOR = 10 ** UNIT_PRICE_DECIMAL_PLACES;

/** Whether the value has no more decimals than allowed and few enough digits to be counted exactly. */
export function hasQuantityPrecision(
  value: number | null | undefined,
  decimals: number = QUANTITY_DECIMAL_PLACES,
): value is number {
  if (!isFiniteNumber(value)) return false;
  return (
    Number.isSafeInteger(decimalToScaledNumber(value, decimals)) && roundDecimal(value, decimals) === value
  );
}

export function addQuantities(...quantities: readonly number[]): number {
  let ticks = 0;
  for (const quantity of quantities) {
    ticks += scaleIfCertain(quantity, QUANTITY_DECIMAL_PLACES);
    if (!Number.isSafeInteger(ticks)) return addExactly(quantities);
  }
  return quantityFromTicks(ticks);
}

function addExactly(quantities: readonly number[]): number {
  let ticks = 0n;
  for (const quantity of quantities) ticks += decimalToScaledBigInt(quantity, QUANTITY_DECIMAL_PLACES);
  return scaledBigIntToNumber(ticks, QUANTITY_DECIMAL_PLACES);
}

export function subtractQuantities(left: number, right: number): number {
  return addQuantities(left, -right);
}

/** Whole ten-thousandths of the unit: what quantities are summed and compared in. */
export function toQuantityTicks(quantity: number): number {
  return decimalToScaledNumber(quantity, QUANTITY_DECIMAL_PLACES);
}

export function quantityFromTicks(ticks: number): number {
  return normalizeZero(ticks / QUANTITY_SCALE_FACTOR);
}

export function quantitiesEqual(left: number | null | undefined, right: number | null | undefined): boolean {
  if (!isFiniteNumber(left) || !isFiniteNumber(right)) return left === right;
  return toQuantityTicks(left) === toQuantityTicks(right);
}

/** `valueExpr` goes into the query as it stands: only ever a fixed expression, never a value from outside. */
export function sqlRoundHalfUpQuantityTicks(valueExpr: string): string {
  return sqlRoundToUnits(valueExpr, QUANTITY_SCALE_FACTOR);
}

/** `scaled` goes into the query as it stands: only ever a fixed expression, never a value from outside. */
export function sqlQuantityFromScaled(scaled: string): string {
  return sqlUnitsToDecimal(scaled, QUANTITY_SCALE_FACTOR);
}

export function roundUnitPrice(price: number): number {
  return roundDecimal(price, UNIT_PRICE_DECIMAL_PLACES);
}

export function toUnitPriceTicksBigInt(price: number): bigint {
  return decimalToScaledBigInt(price, UNIT_PRICE_DECIMAL_PLACES);
}

/** Equal for exactly the prices that `unitPricesEqual` finds equal. */
export function unitPriceKey(price: number): string {
  return decimalToScaledDigits(price, UNIT_PRICE_DECIMAL_PLACES);
}

export function toUnitPriceTicks(price: number): number {
  return decimalToScaledNumber(price, UNIT_PRICE_DECIMAL_PLACES);
}

export function unitPricesEqual(left: number | null | undefined, right: number | null | undefined): boolean {
  if (!isFiniteNumber(left) || !isFiniteNumber(right)) return left === right;
  const ticks = toUnitPriceTicks(left);
  if (ticks !== toUnitPriceTicks(right)) return false;
  return Number.isSafeInteger(ticks) || toUnitPriceTicksBigInt(left) === toUnitPriceTicksBigInt(right);
}
