import { describe, expect, it } from 'vitest';
import type { z } from 'zod';
import {
  authSessionStatusDataSchema,
  createTenantSchema,
  idParamSchema,
  loginSchema,
  parseAuthLoginResponseData,
  parseAuthSessionStatusResponse,
  registerSchema,
  setInitialPasswordSchema,
  smsLoginSchema,
} from './accounts.ts';
import { normalizeAppEnv } from './app-env.ts';
import {
  mergeTenantFeatureFlags,
  TENANT_FEATURE_FLAG_DEFAULTS,
  tenantFeatureFlagsSchema,
} from './feature-flags.ts';
import { login } from './testing/samples.ts';

const PHONE = '13800000000';
const issuesOf = (schema: z.ZodType, value: unknown) =>
  schema.safeParse(value).error?.issues.map(({ path, message }) => [path.join('.'), message]) ?? [];

describe('inputs of the sign-in', () => {
  it.each([
    [
      registerSchema,
      { phone: PHONE, code: '12ab', inviterPhone: PHONE },
      [['inviterPhone', '邀请人手机号不能与注册手机号相同']],
    ],
    [
      registerSchema,
      { phone: PHONE, code: '1234', inviterPhone: '' },
      [['inviterPhone', '手机号格式不正确']],
    ],
    [smsLoginSchema, { phone: PHONE, code: '123' }, [['code', '验证码为4位']]],
    [
      loginSchema,
      { username: '', password: '' },
      [
        ['username', '用户名或邮箱不能为空'],
        ['password', '密码不能为空'],
      ],
    ],
    [createTenantSchema, { name: '' }, [['name', '店铺名称不能为空']]],
    [idParamSchema, { id: '1' }, [['id', '无效的 ID 格式']]],
    [
      setInitialPasswordSchema,
      { password: 'abcdefg1', confirmPassword: 'abcdefg2' },
      [['confirmPassword', '两次输入的密码不一致']],
    ],
  ])('%# name each fault at its field', (schema, input, issues) => {
    expect(issuesOf(schema, input)).toEqual(issues);
  });

  it.each([
    ['abc', ['密码至少8个字符', '密码需包含数字']],
    ['12345678', ['密码需包含字母']],
    ['密码密码密码é1', ['密码需包含字母']],
    ['a2345678', []],
  ])('tell what the password %s lacks', (password, messages) => {
    const issues = issuesOf(setInitialPasswordSchema.shape.password, password);
    expect(issues.map(([, message]) => message)).toEqual(messages);
  });

  it('drop a stray field, and refuse it where a login is closed', () => {
    const input = { phone: PHONE, code: '1234', admin: true };
    expect(smsLoginSchema.safeParse(input).success).toBe(false);
    expect(loginSchema.parse({ username: 'lan', password: 'x', admin: true })).toEqual({
      username: 'lan',
      password: 'x',
    });
  });
});

it('restores a stored login without the flags of the session', () => {
  const stored = { ...login, catalogVerified: true };
  expect(parseAuthLoginResponseData({ success: true, data: stored })).toEqual(login);
  expect(() => parseAuthLoginResponseData({ success: false, data: stored })).toThrow();
});

it('completes a session status', () => {
  const status = { session: { state: 'active' } };
  expect(parseAuthSessionStatusResponse({ success: true, data: status })).toEqual({
    success: true,
    data: { ...status, pendingInvitationsCount: 0 },
  });
  for (const wrong of [
    { session: { state: 'ended' } },
    { pendingInvitationsCount: 1.5 },
    { pendingInvitationsCount: -1 },
  ]) {
    expect(authSessionStatusDataSchema.safeParse({ ...status, ...wrong }).success).toBe(false);
  }
});

it('knows every feature flag, whatever the server sends', () => {
  const flags = { ...TENANT_FEATURE_FLAG_DEFAULTS, voiceInputEnabled: false };
  expect(tenantFeatureFlagsSchema.parse({ voiceInputEnabled: false, later: true })).toEqual(flags);
  expect(tenantFeatureFlagsSchema.safeParse({ aiAssistantEnabled: 'true' }).success).toBe(false);
  expect(mergeTenantFeatureFlags({ voiceInputEnabled: false, aiAssistantEnabled: 'true' })).toEqual(flags);
});

it('is in development unless told exactly otherwise', () => {
  expect([undefined, 'Production', ' production', 'production'].map(normalizeAppEnv)).toEqual([
    'development',
    'development',
    'development',
    'production',
  ]);
});
