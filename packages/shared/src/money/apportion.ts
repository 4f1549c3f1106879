import { compareCodeUnits } from '../text/code-units.ts';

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
