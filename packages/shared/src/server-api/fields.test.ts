import { expect, it } from 'vitest';
import { z } from 'zod';
import {
  apiErrorSchema,
  codeSchema,
  createApiSuccessSchema,
  isoDateOnlySchema,
  nameSchema,
  paginationSchema,
  phoneSchema,
  trimmedText,
  unformatPhoneNumber,
} from './fields.ts';
import { camelToSnake, keysToCamel, keysToSnake, snakeToCamel } from './key-case.ts';
import { loadableLoading, loadableReady, readLoadableOr, readLoadableValue } from './loadable.ts';
import { createRequestIdSession } from './request-id.ts';

const issueOf = (schema: z.ZodType, value: unknown) => schema.safeParse(value).error?.issues[0]?.message;

it('refuses a field with its own sentence', () => {
  expect(issueOf(codeSchema, '')).toBe('编码不能为空');
  expect(issueOf(codeSchema, 'x'.repeat(51))).toBe('编码长度不能超过50');
  expect(issueOf(codeSchema, ' ')).toBeUndefined();
  expect(issueOf(isoDateOnlySchema, '2028-02-29')).toBeUndefined();
  for (const date of ['2027-02-29', '2027-2-01', '2027-02-1']) {
    expect(issueOf(isoDateOnlySchema, date)).toBe('日期必须为有效的 YYYY-MM-DD');
  }
  expect(issueOf(phoneSchema, '138 0000 0000')).toBe('手机号格式不正确');
  expect(issueOf(phoneSchema, unformatPhoneNumber('138 0000\u30000000'))).toBeUndefined();
  expect(issueOf(phoneSchema, '12800000000')).toBe('手机号格式不正确');
  expect(issueOf(phoneSchema, '13800000000\n')).toBe('手机号格式不正确');
});

it('measures texts as the columns do', () => {
  expect(issueOf(nameSchema, '😀'.repeat(50))).toBeUndefined();
  expect(issueOf(nameSchema, '😀'.repeat(51))).toBe('名称长度不能超过100');
  expect(trimmedText(4).parse(' 😀😀 ')).toBe('😀😀');
  expect(trimmedText(3).safeParse(' 😀😀 ').error?.issues).toMatchObject([{ code: 'too_big', maximum: 3 }]);
});

it('pages by fifty unless told otherwise', () => {
  expect(paginationSchema.parse({})).toEqual({ limit: 50, offset: 0 });
  expect(paginationSchema.parse({ limit: '2.5' })).toEqual({ limit: 2.5, offset: 0 });
  for (const page of [{ limit: 0 }, { limit: 101 }, { offset: -1 }]) {
    expect(paginationSchema.safeParse(page).success).toBe(false);
  }
});

it('opens an envelope only when its data fits', () => {
  const schema = createApiSuccessSchema(z.object({ id: z.string() }));
  expect(schema.safeParse({ success: true, data: { id: 1 } }).error?.issues[0]?.path).toEqual(['data', 'id']);
  expect(schema.safeParse({ success: false, message: '失败' }).success).toBe(false);
  expect(apiErrorSchema.safeParse({ success: false, message: '失败', code: 'NO_SUCH_CODE' }).success).toBe(
    false,
  );
  expect(apiErrorSchema.safeParse({ success: false, message: '失败' }).success).toBe(true);
});

it('carries every column name there and back', () => {
  for (const column of ['tenant_id', 'is_pack_price', 'axis1_label', 'price1', 'a_b_c']) {
    expect(camelToSnake(snakeToCamel(column))).toBe(column);
  }
  expect(['pack-unit', 'price_1', 'a__b'].map(snakeToCamel)).toEqual(['packUnit', 'price_1', 'a_B']);
});

it('turns times into dates by the name of their key, and back', () => {
  const stored = [{ created_at: 5, bill_date: 6, paid_at: '7', lines: [{ sku_id: 'a', quantity: 1 }] }];
  const application = [
    { createdAt: new Date(5), billDate: new Date(6), paidAt: '7', lines: [{ skuId: 'a', quantity: 1 }] },
  ];
  expect(keysToCamel(stored)).toEqual(application);
  expect(keysToSnake(application)).toEqual(stored);
  const hostile = keysToSnake(JSON.parse('{"_Proto__":{"admin":true}}'));
  expect(Object.getPrototypeOf(hostile)).toBe(Object.prototype);
});

it('holds one request id until the form is reset', () => {
  let count = 0;
  const session = createRequestIdSession(() => `id-${++count}`);
  expect([session.current(), session.current(), session.reset(), session.current()]).toEqual([
    'id-1',
    'id-1',
    'id-2',
    'id-2',
  ]);
  expect(createRequestIdSession().current()).toMatch(/^[0-9a-f-]{36}$/);
});

it('has no value to read until it is loaded', () => {
  const states = [loadableLoading<number>(), loadableReady(0)];
  expect(states.map(readLoadableValue)).toEqual([undefined, 0]);
  expect(states.map((state) => readLoadableOr(state, 7))).toEqual([7, 0]);
});
