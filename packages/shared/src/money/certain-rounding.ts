/** Every power of ten that a double holds exactly. */
export const POWERS_OF_TEN: readonly number[] = Array.from({ length: 23 }, (_, exponent) =>
  Number(`1e${exponent}`),
);

/**
 * A double differs from its decimal form, and the result of one operation from its exact value, by at most 2^-53 of
 * its size. Below this limit seven such errors together stay smaller than the margin.
 */
const CERTAIN_BELOW = 2 ** 43;
const HALF_MARGIN = 2 ** -7;

/**
 * Rounds half away from zero what at most seven floating-point errors separate from an exact value, without
 * arbitrary-precision integers. Not-a-number when those errors could change the answer.
 */
export function roundIfCertain(approximate: number): number {
  const magnitude = Math.abs(approximate);
  if (!(magnitude < CERTAIN_BELOW)) return Number.NaN;
  const whole = Math.floor(magnitude);
  const overHalf = magnitude - whole - 0.5;
  if (Math.abs(overHalf) < HALF_MARGIN) return Number.NaN;
  const rounded = overHalf < 0 ? whole : whole + 1;
  return approximate < 0 ? 0 - rounded : rounded;
}

/** value × 10^scale, rounded half away from zero and below 2^43; not-a-number when that takes exact arithmetic. */
export function scaleIfCertain(value: number | string, scale: number): number {
  const factor = POWERS_OF_TEN[scale];
  return typeof value === 'number' && factor !== undefined ? roundIfCertain(value * factor) : Number.NaN;
}
