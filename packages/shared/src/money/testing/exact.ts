import * as fc from 'fast-check';

/** An exact fraction. */
export type Fraction = readonly [numerator: bigint, denominator: bigint];

/** The shortest decimal form of a finite double, as a fraction. */
export function fractionOf(value: number): Fraction {
  const [mantissa = '', exponent = '0'] = String(value).split('e');
  const decimals = mantissa.split('.')[1]?.length ?? 0;
  const digits = BigInt(mantissa.replace('.', ''));
  const power = Number(exponent) - decimals;
  return power >= 0 ? [digits * 10n ** BigInt(power), 1n] : [digits, 10n ** BigInt(-power)];
}

export function multiply([a, b]: Fraction, [c, d]: Fraction): Fraction {
  return [a * c, b * d];
}

/** Units of 10^-scale, rounded half away from zero. */
export function roundedUnits([numerator, denominator]: Fraction, scale: number): bigint {
  const scaled = numerator * 10n ** BigInt(scale);
  const sign = scaled < 0n === denominator < 0n ? 1n : -1n;
  const top = scaled < 0n ? -scaled : scaled;
  const under = denominator < 0n ? -denominator : denominator;
  return sign * ((top * 2n + under) / (under * 2n));
}

/** The double nearest to units ÷ 10^scale. */
export function nearestDouble(units: bigint, scale: number): number {
  return Number(`${units}e-${scale}`) + 0;
}

const TRICKY = [
  0,
  -0,
  1.005,
  0.285,
  4.35,
  2.675,
  1.115,
  0.615,
  8.345,
  10.075,
  0.1 + 0.2,
  1e21,
  1e-7,
  5e-324,
  2 ** 53,
  2 ** 53 - 1,
  2 ** 43 / 100,
  2 ** 43 / 1e4,
  2 ** 43 / 1e8,
  99999999999.99998,
  9999999999999.99,
  2251799813685248.5,
  Number.MAX_VALUE,
  2.2250738585072014e-308,
];

const decimals = (scale: number, max: number) =>
  fc.integer({ min: -max, max }).map((units) => Number(`${units}e-${scale}`));

/** Halves of a unit of each scale in use, some moved to the next double. */
const nearHalves = fc
  .record({
    units: fc.bigInt({ min: 0n, max: 10n ** 13n }),
    scale: fc.constantFrom(0, 2, 4, 8),
    steps: fc.constantFrom(-1, 0, 0, 1),
    sign: fc.constantFrom(-1, 1),
  })
  .map(({ units, scale, steps, sign }) => {
    const half = Number(`${units}5e-${scale + 1}`);
    return sign * (half + steps * half * Number.EPSILON);
  });

/** Finite doubles: those of every day, those that round badly, and any at all. */
export const anyNumber = fc.oneof(
  decimals(2, 1_000_000_000),
  decimals(4, 1_000_000_000),
  decimals(8, 2 ** 50),
  nearHalves,
  fc.constantFrom(...TRICKY, ...TRICKY.map((value) => -value)),
  fc.double({ noNaN: true, noDefaultInfinity: true }),
);
