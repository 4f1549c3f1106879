/*
 * Checks the shared field schemas by the sentence they give for a bad value, and by what they
 * return for a good one. Edge values come in pairs where possible, one that just passes and one
 * that just fails.
 */
import { expect, it } from 'vitest';
import { z } from 'zod';
import { unformatPhoneNumber } from '../text/phone-number.ts';
import {
  apiErrorSchema,
  codeSchema,
  createApiSuccessSchema,
  isoDateOnlySchema,
  nameSchema,
  paginationSchema,
  phoneSchema,
  trimmedText,
} from './fields.ts';

/**
 * Gives the first issue only, and undefined when the value is accepted.
 */
const issueOf = (schema: z.ZodType, value: unknown) => schema.safeParse(value).error?.issues[0]?.message;

it('refuses a field with its own sentence', () => {
  expect(issueOf(codeSchema, '')).toBe('编码不能为空');
  expect(issueOf(codeSchema, 'x'.repeat(51))).toBe('编码长度不能超过50');
  // A code isn't trimmed, so a single space is long enough.
  expect(issueOf(codeSchema, ' ')).toBeUndefined();
  expect(issueOf(isoDateOnlySchema, '2028-02-29')).toBeUndefined();
  for (const date of ['2027-02-29', '2027-2-01', '2027-02-1']) {
    expect(issueOf(isoDateOnlySchema, date)).toBe('日期必须为有效的 YYYY-MM-DD');
  }
  expect(issueOf(phoneSchema, '138 0000 0000')).toBe('手机号格式不正确');
  // The schema takes bare digits only. Spaces, also the ideographic one, have to be removed
  // beforehand.
  expect(issueOf(phoneSchema, unformatPhoneNumber('138 0000\u30000000'))).toBeUndefined();
  expect(issueOf(phoneSchema, '12800000000')).toBe('手机号格式不正确');
  expect(issueOf(phoneSchema, '13800000000\n')).toBe('手机号格式不正确');
});

it('measures texts as the columns do', () => {
  // Each emoji takes two UTF-16 code units, so fifty of them fill the 100 exactly.
  expect(issueOf(nameSchema, '😀'.repeat(50))).toBeUndefined();
  expect(issueOf(nameSchema, '😀'.repeat(51))).toBe('名称长度不能超过100');
  // Trimming comes before measuring: six units with the spaces, four without.
  expect(trimmedText(4).parse(' 😀😀 ')).toBe('😀😀');
  expect(trimmedText(3).safeParse(' 😀😀 ').error?.issues).toMatchObject([{ code: 'too_big', maximum: 3 }]);
});

it('pages by fifty unless told otherwise', () => {
  expect(paginationSchema.parse({})).toEqual({ limit: 50, offset: 0 });
  // Query text is coerced, and a fraction within the range is accepted.
  expect(paginationSchema.parse({ limit: '2.5' })).toEqual({ limit: 2.5, offset: 0 });
  for (const page of [{ limit: 0 }, { limit: 101 }, { offset: -1 }]) {
    expect(paginationSchema.safeParse(page).success).toBe(false);
  }
});

it('opens an envelope only when its data fits', () => {
  const schema = createApiSuccessSchema(z.object({ id: z.string() }));
  expect(schema.safeParse({ success: true, data: { id: 1 } }).error?.issues[0]?.path).toEqual(['data', 'id']);
  expect(schema.safeParse({ success: false, message: '失败' }).success).toBe(false);
  // An unknown code spoils the envelope, whereas a missing one doesn't.
  expect(apiErrorSchema.safeParse({ success: false, message: '失败', code: 'NO_SUCH_CODE' }).success).toBe(
    false,
  );
  expect(apiErrorSchema.safeParse({ success: false, message: '失败' }).success).toBe(true);
});
