import { type Cents, toCents } from '../money/amount.ts';
import { compareCodeUnits } from '../text/code-units.ts';

/** An amount as rows and tickets carry it, which may be a text. What isn't a finite number counts as 0. */
export function toFiniteNumber(value: unknown): number {
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? number : 0;
}

export function readCents(amount: unknown): Cents {
  return toCents(toFiniteNumber(amount));
}

/** The cents of an amount that counts only when there is something of it. */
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

export interface WeightedLine {
  readonly lineBusinessId: string;
  /** A whole number not below 0. At least one line's is above 0. */
  readonly weight: number;
}

/**
 * Splits a whole number over lines by weight. Each exact share is rounded down, and what is left over goes to the
 * largest remainders: the shares always add up to the total.
 */
export function apportionByWeight(total: number, lines: readonly WeightedLine[]): number[] {
  const weightSum = lines.reduce((sum, { weight }) => sum + BigInt(weight), 0n);
  const shares = lines.map(({ lineBusinessId, weight }) => {
    const product = BigInt(weight) * BigInt(total);
    return { lineBusinessId, units: Number(product / weightSum), remainder: product % weightSum };
  });
  const leftOver = total - shares.reduce((sum, { units }) => sum + units, 0);
  const byRemainder = shares.toSorted(
    (left, right) =>
      Number(right.remainder - left.remainder) || compareCodeUnits(left.lineBusinessId, right.lineBusinessId),
  );
  for (const share of byRemainder.slice(0, leftOver)) share.units += 1;
  return shares.map(({ units }) => units);
}
