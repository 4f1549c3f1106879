/*
 * Collects the zod schemas for fields that many records share, along with the envelopes of server
 * answers and the parsers for paging input. Text limits go through one custom check, so that all
 * of them count alike. Number fields reuse the decimal schemas and only add a description.
 */
import { z } from 'zod';
import { ERROR_CODES } from '../errors/codes.ts';
import { CHINA_PHONE_REGEX } from '../text/phone-number.ts';
import { PARTNER_TYPES } from '../vocabulary/codes.ts';
import { decimalAmountSchema, decimalQuantitySchema4 } from './decimals.ts';

/** Counted like the columns, in UTF-16 code units: `max` would take an emoji for one character. */
export function limitedText(maxLength: number, message?: string) {
  return z.string().check(limitLength(maxLength, message));
}

export function trimmedText(maxLength: number, message?: string) {
  // The check sees the trimmed text, which is also what parsing returns.
  return z.string().trim().check(limitLength(maxLength, message));
}

function limitLength(maximum: number, message: string | undefined): z.core.CheckFn<string> {
  // A text of exactly `maximum` units passes. `continue: true` keeps the issue from ending the
  // checks that follow, and an undefined message leaves the wording to zod.
  return ({ value: input, issues }) => {
    if (input.length <= maximum) return;
    issues.push({
      code: 'too_big',
      origin: 'string',
      maximum,
      inclusive: true,
      input,
      message,
      continue: true,
    });
  };
}

/** `z.int()` would end the check of the whole record, but a wrong number should be one issue among others. */
export const wholeNumberSchema = z.number().refine(Number.isInteger, '必须为整数');

/**
 * `z.guid` asks only for the 8-4-4-4-12 hex shape, not for a valid UUID version.
 */
export const uuidSchema = z.guid('无效的ID格式');
export const isoDateOnlySchema = z.iso.date('日期必须为有效的 YYYY-MM-DD');
/**
 * With `offset`, a time such as 08:00:00+08:00 is taken as well as one that ends in Z.
 */
export const isoTimeSchema = z.iso.datetime({ offset: true });
export const statusSchema = z.enum(['active', 'inactive']).default('active');
export const priceSchema = decimalAmountSchema.describe('价格');
export const amountSchema = decimalAmountSchema.describe('金额');
export const quantitySchema = decimalQuantitySchema4.describe('数量');
export const phoneSchema = z.string().regex(CHINA_PHONE_REGEX, '手机号格式不正确').describe('手机号');
export const emailSchema = z.email('邮箱格式不正确').describe('邮箱');
export const codeSchema = limitedText(50, '编码长度不能超过50').min(1, '编码不能为空').describe('编码');
export const nameSchema = limitedText(100, '名称长度不能超过100').min(1, '名称不能为空').describe('名称');
export const remarkSchema = limitedText(500, '备注长度不能超过500').optional().describe('备注');
export const billNoSchema = z.string().min(1, '单据号不能为空').describe('单据号');
/**
 * The defaults stand in for undefined only. An empty string is coerced to 0, which is a valid
 * offset but too small for a limit.
 */
export const paginationSchema = z.object({
  limit: z.coerce.number().min(1).max(100).default(50).describe('每页数量'),
  offset: z.coerce.number().min(0).default(0).describe('偏移量'),
});
export const searchSchema = z.object({ search: z.string().optional().describe('搜索关键词') });

export const arFlowTypeSchema = z.enum(['receivable', 'payable', 'receipt', 'payment', 'adjust']);
export const walletFlowTypeSchema = z.enum(['deposit', 'consume', 'refund_in', 'adjust']);
/**
 * The union of the two lists above, with `adjust` once. Nothing links them, so a value added there
 * has to be added here too.
 */
export const balanceFlowTypeSchema = z.enum([
  'receivable',
  'payable',
  'receipt',
  'payment',
  'deposit',
  'consume',
  'refund_in',
  'adjust',
]);
export const moneyFlowActionSchema = z.enum(['create', 'cancel']);
export const paymentTypeSchema = z.enum(['cash']);
export const refundDestinationSchema = z.enum(['cash']);
export const partnerTypeSchema = z.enum(PARTNER_TYPES);

export const apiErrorSchema = z.object({
  success: z.literal(false),
  message: z.string().min(1),
  code: z.enum(ERROR_CODES).optional(),
});

export function createApiSuccessSchema<Data extends z.ZodType>(data: Data) {
  return z.object({ success: z.literal(true), data });
}

/** Opens an answer in its envelope: the record in it, or the validation error. */
export function createDataParser<Data>(
  envelope: z.ZodType<{ readonly data: Data }>,
): (answer: unknown) => Data {
  // Throws the ZodError if the envelope or its data doesn't fit.
  return (answer) => envelope.parse(answer).data;
}

/** A number, or the text of one as a query string carries it. */
export const numericInputSchema = z.union([z.number(), z.string().transform(Number)]);

export function createPageLimitSchema(byDefault: number) {
  // Text that is no number becomes NaN and is refused, as are fractions. The default skips these
  // checks, so `byDefault` itself must lie between 1 and 100.
  return numericInputSchema.pipe(z.int().min(1).max(100)).default(byDefault);
}
