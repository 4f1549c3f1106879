/*
 * Builds the zod schemas for amounts, prices, quantities and discounts from the maxima of their
 * DECIMAL types. Two factories do the work, one with a lower bound and one for either sign, and
 * both run when the module loads. They limit the size only: an amount of 0.123 passes.
 */
import { z } from 'zod';
import { getDecimalMax } from '../money/decimal-bounds.ts';

const outOfRange = (label: string, max: number): string => `${label}超出允许范围（最大 ${max}）`;

function createBoundedDecimalSchema(
  precision: number,
  scale: number,
  lower: 'positive' | 'nonnegative',
  label: string,
) {
  // Throws for a precision and scale that the bounds table doesn't know, so a new schema with such
  // a type fails on import.
  const max = getDecimalMax(precision, scale);
  const tooLarge = outOfRange(label, max);
  const tooSmall = lower === 'positive' ? `${label}必须大于 0` : `${label}不能为负数`;
  // `z.number()` refuses Infinity before `max` can run, hence the choice of sentence here. `lower`
  // doubles as the name of the zod method to call.
  return z
    .number({ error: ({ input }) => (input === Number.POSITIVE_INFINITY ? tooLarge : tooSmall) })
    [lower](tooSmall)
    .max(max, tooLarge);
}

function createSignedDecimalSchema(precision: number, scale: number, label: string) {
  const max = getDecimalMax(precision, scale);
  const tooLarge = outOfRange(label, max);
  // Both infinities count as too large, since the bound is the same on either side of zero.
  return z
    .number({ error: ({ input }) => (isInfinite(input) ? tooLarge : `${label}必须是数字`) })
    .refine((value) => Math.abs(value) <= max, tooLarge);
}

function isInfinite(value: unknown): boolean {
  return value === Number.POSITIVE_INFINITY || value === Number.NEGATIVE_INFINITY;
}

export const signedDecimalQuantitySchema4 = createSignedDecimalSchema(15, 4, '数量');
export const signedDecimalAmountSchema = createSignedDecimalSchema(15, 2, '金额');

export const decimalAmountSchema = createBoundedDecimalSchema(15, 2, 'nonnegative', '金额');
export const decimalPiecePriceSchema = createBoundedDecimalSchema(19, 8, 'nonnegative', '单价');
export const positiveDecimalAmountSchema = createBoundedDecimalSchema(15, 2, 'positive', '金额');
export const nonNegativeDecimalQuantitySchema4 = createBoundedDecimalSchema(15, 4, 'nonnegative', '数量');
export const decimalQuantitySchema4 = createBoundedDecimalSchema(15, 4, 'positive', '数量');
/**
 * The type alone would allow 9.9999; the second maximum narrows it to 1.
 */
export const decimalDiscountRateSchema = createBoundedDecimalSchema(5, 4, 'nonnegative', '折扣').max(
  1,
  '折扣不能大于 1',
);
