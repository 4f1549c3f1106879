import { type Cents, toCents } from '../money/amount.ts';

/** An amount as rows and tickets carry it, which may be a text. What isn't a finite number counts as 0. */
export function toFiniteNumber(value: unknown): number {
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? number : 0;
}

export function readCents(amount: unknown): Cents {
  return toCents(toFiniteNumber(amount));
}

/** The cents of an amount; a negative amount counts as 0. */
export function openCents(yuan: number): number {
  return Math.max(0, toCents(yuan));
}

/** Points and other assets that are counted, not measured. An absent value is 0. */
export function wholeUnits(value: number | null | undefined): number {
  return Math.trunc(value ?? 0) || 0;
}

/** `value` × `factor` ÷ `divisor`, rounded down. Exact where the product is past the safe integers. */
export function floorMulDiv(value: number, factor: number, divisor: number): number {
  return Number((BigInt(value) * BigInt(factor)) / BigInt(divisor));
}
