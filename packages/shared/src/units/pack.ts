import { POWERS_OF_TEN } from '../money/certain-rounding.ts';
import { mulDivDecimal, normalizeZero, roundDecimal } from '../money/decimal.ts';
import { UNIT_PRICE_DECIMAL_PLACES } from '../money/quantity.ts';

declare const unitOfValue: unique symbol;

/** A quantity in the product's base unit. */
export type BaseQty = number & { readonly [unitOfValue]: 'BaseQty' };

/** A price in yuan per base unit. */
export type PiecePrice = number & { readonly [unitOfValue]: 'PiecePrice' };

export const PIECE_PRICE_SCALE = UNIT_PRICE_DECIMAL_PLACES;

export const PACK_UNIT_PRESETS = ['手', '盒', '包', '箱', '袋', '组', '打', '套', '卷', '捆', '扎'] as const;

export const DEFAULT_PACK_UNIT = '盒';

const CENT_DECIMALS = 2;

export function asBaseQty(value: number): BaseQty {
  return value as BaseQty;
}

export function asPiecePrice(value: number): PiecePrice {
  return value as PiecePrice;
}

export function isValidPackRatio(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 2;
}

/** Rounds half away from zero to a multiple of 1 / factor, on the decimal text for powers of ten. */
export function roundToFactor(value: number, factor: number): number {
  if (!Number.isFinite(value)) return value;
  const scale = POWERS_OF_TEN.indexOf(factor);
  if (scale >= 0) return roundDecimal(value, scale);
  const magnitude = Math.round(Math.abs(value) * factor) / factor;
  return value < 0 && magnitude !== 0 ? -magnitude : magnitude;
}

/**
 * The price of one shown unit, in cents. The product is exact, so that a pack's price agrees with its line amount:
 * 3 × 1.005 is 3.015 and shows as 3.02, where floating point would make it 3.01.
 */
export function displayUnitPrice(piecePrice: number, ratio: unknown): number {
  if (!Number.isFinite(piecePrice)) return piecePrice;
  return mulDivDecimal(piecePrice, isValidPackRatio(ratio) ? ratio : 1, 1, CENT_DECIMALS);
}

export function screenQtyFromBase(baseQuantity: number, ratio: unknown): number {
  return isValidPackRatio(ratio) ? baseQuantity / ratio : baseQuantity;
}

export function toBaseQtyNumber(screenQuantity: number, ratio: unknown): number {
  return isValidPackRatio(ratio) ? screenQuantity * ratio : screenQuantity;
}

/** An existing line is opened without adding to it; a new one starts with one. */
export function resolveCartAddQuantity(quantity: number | null | undefined, existing: boolean): number {
  return quantity ?? (existing ? 0 : 1);
}

/** The pack unit as it follows a quantity. */
export function formatPackUnitSuffix(packUnitName: string | null | undefined): string {
  return packUnitName?.trim() || DEFAULT_PACK_UNIT;
}

export function toPiecePrice(enteredPrice: number, ratio: unknown): PiecePrice {
  if (!isValidPackRatio(ratio)) return asPiecePrice(enteredPrice);
  return asPiecePrice(roundToFactor(enteredPrice / ratio, PIECE_PRICE_FACTOR));
}

/** Applies a change of price to the price that the user sees, and gives the piece price for it. */
export function mapPriceInDisplayDenomination(
  piecePrice: number,
  ratio: unknown,
  transformation: (price: number) => number,
): PiecePrice {
  if (!Number.isFinite(piecePrice)) return asPiecePrice(piecePrice);
  if (!isValidPackRatio(ratio)) return asPiecePrice(transformation(piecePrice));
  return toPiecePrice(transformation(displayUnitPrice(piecePrice, ratio)), ratio);
}

export function toBaseQty(screenQuantity: number, ratio: unknown): BaseQty {
  return asBaseQty(toBaseQtyNumber(screenQuantity, ratio));
}

/** The number of packs when nothing is left over; negative for the quantity of a reversal. */
export function packQuantityFromBase(baseQuantity: number, ratio: unknown): number | undefined {
  if (!isValidPackRatio(ratio) || baseQuantity % ratio !== 0) return undefined;
  return normalizeZero(baseQuantity / ratio);
}

export const PIECE_PRICE_FACTOR = 10 ** PIECE_PRICE_SCALE;
