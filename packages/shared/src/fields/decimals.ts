import { z } from 'zod';
import { getDecimalMax } from '../money/decimal-bounds.ts';

interface BoundedDecimal {
  readonly lower: 'positive' | 'nonnegative';
  readonly description: string;
}

function createBoundedDecimalSchema(
  precision: number,
  scale: number,
  { lower, description }: BoundedDecimal,
) {
  const max = getDecimalMax(precision, scale);
  const tooLarge = `${description}（最大 ${max}）`;
  return z
    .number({ error: ({ input }) => (input === Number.POSITIVE_INFINITY ? tooLarge : description) })
    [lower](description)
    .max(max, tooLarge);
}

function createSignedDecimalSchema(precision: number, scale: number, label: string) {
  const max = getDecimalMax(precision, scale);
  const outOfRange = `${label}超出允许范围（最大 ${max}）`;
  return z
    .number({ error: ({ input }) => (isInfinite(input) ? outOfRange : `${label}必须是数字`) })
    .refine((value) => Math.abs(value) <= max, outOfRange);
}

function isInfinite(value: unknown): boolean {
  return value === Number.POSITIVE_INFINITY || value === Number.NEGATIVE_INFINITY;
}

export const signedDecimalQuantitySchema4 = createSignedDecimalSchema(15, 4, '数量');
export const signedDecimalAmountSchema = createSignedDecimalSchema(15, 2, '金额');

export const decimalAmountSchema = createBoundedDecimalSchema(15, 2, {
  lower: 'nonnegative',
  description: '金额不能为负数',
});
export const decimalPiecePriceSchema = createBoundedDecimalSchema(19, 8, {
  lower: 'nonnegative',
  description: '单价不能为负数',
});
export const positiveDecimalAmountSchema = createBoundedDecimalSchema(15, 2, {
  lower: 'positive',
  description: '金额必须大于 0',
});
export const nonNegativeDecimalQuantitySchema4 = createBoundedDecimalSchema(15, 4, {
  lower: 'nonnegative',
  description: '数量不能为负数',
});
export const decimalQuantitySchema4 = createBoundedDecimalSchema(15, 4, {
  lower: 'positive',
  description: '数量必须大于 0',
});
export const decimalDiscountRateSchema = createBoundedDecimalSchema(5, 4, {
  lower: 'nonnegative',
  description: '折扣不能为负数',
}).max(1, '折扣不能大于 1');
