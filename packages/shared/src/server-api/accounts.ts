import { z } from 'zod';
import {
  createApiSuccessSchema,
  createDataParser,
  limitedText,
  phoneSchema,
  statusSchema,
} from '../fields/fields.ts';
import { tenantFeatureFlagsSchema } from './feature-flags.ts';

export const idParamSchema = z.object({ id: z.guid('无效的 ID 格式') });

/** The user's role in one shop; the permission "*" grants everything. */
export const authRoleDtoSchema = z.object({
  id: z.guid(),
  name: z.string().min(1),
  permissions: z.array(z.string()),
});
export type AuthRoleDto = z.infer<typeof authRoleDtoSchema>;

export const authShopDtoSchema = z.object({
  id: z.guid(),
  name: z.string().min(1),
  tenantId: z.guid(),
  isDefault: z.boolean(),
  role: authRoleDtoSchema,
});
export type AuthShopDto = z.infer<typeof authShopDtoSchema>;

export const authUserDtoSchema = z.object({
  id: z.guid(),
  username: z.string().min(1),
  name: z.string().min(1),
  phone: z.string().optional(),
  isSuperAdmin: z.boolean(),
  tenantId: z.guid(),
  shopId: z.guid(),
  shops: z.array(authShopDtoSchema),
});
export type AuthUserDto = z.infer<typeof authUserDtoSchema>;

export const authLoginResponseDataSchema = z.object({
  token: z.string().min(1),
  needsPasswordSetup: z.boolean(),
  user: authUserDtoSchema,
});
export type AuthLoginResponseData = z.infer<typeof authLoginResponseDataSchema>;

export const authRegisterResponseDataSchema = authLoginResponseDataSchema;
export const authProfileResponseDataSchema = z.object({ user: authUserDtoSchema });

/** `userLastModified` and `permissionsRevision` are markers to compare, without a meaning of their own. */
export const authSessionStatusDataSchema = z.object({
  session: z.object({ state: z.literal('active') }),
  userLastModified: z.string().optional(),
  permissionsRevision: z.string().optional(),
  pendingInvitationsCount: z.int().min(0).default(0),
  tenantFeatureFlags: tenantFeatureFlagsSchema.optional(),
});
export type AuthSessionStatusData = z.infer<typeof authSessionStatusDataSchema>;

export const authLoginResponseSchema = createApiSuccessSchema(authLoginResponseDataSchema);
export const authRegisterResponseSchema = createApiSuccessSchema(authRegisterResponseDataSchema);
export const authProfileResponseSchema = createApiSuccessSchema(authProfileResponseDataSchema);
export const authSessionStatusResponseSchema = createApiSuccessSchema(authSessionStatusDataSchema);

export const parseAuthLoginResponseData = createDataParser(authLoginResponseSchema);
export const parseAuthRegisterResponseData = createDataParser(authRegisterResponseSchema);
export const parseAuthProfileResponseData = createDataParser(authProfileResponseSchema);

/** Gives the whole envelope. */
export function parseAuthSessionStatusResponse(answer: unknown) {
  return authSessionStatusResponseSchema.parse(answer);
}

export const AUTH_DEVICE_TYPES = ['mobile', 'desktop', 'web'] as const;
export const authDeviceTypeSchema = z.enum(AUTH_DEVICE_TYPES);
export type AuthDeviceType = z.infer<typeof authDeviceTypeSchema>;

/** Whether a new sign-in on a device of this type ends the one before. */
export function isSingleDeviceTakeoverType(deviceType: unknown): boolean {
  return deviceType === 'mobile' || deviceType === 'desktop';
}

const deviceFields = { deviceId: z.string().optional(), deviceType: authDeviceTypeSchema.optional() };
const smsCodeSchema = z.string().length(4, '验证码为4位');

export const loginSchema = z.object({
  username: z.string().min(1, '用户名或邮箱不能为空'),
  password: z.string().min(1, '密码不能为空'),
  ...deviceFields,
});

export const registerSchema = z
  .object({
    phone: phoneSchema,
    code: smsCodeSchema,
    inviterPhone: phoneSchema.optional(),
    ...deviceFields,
  })
  .refine(({ phone, inviterPhone }) => !inviterPhone || inviterPhone !== phone, {
    path: ['inviterPhone'],
    message: '邀请人手机号不能与注册手机号相同',
  });

export const sendSmsCodeSchema = z.object({
  phone: phoneSchema,
  purpose: z.enum(['login', 'register']).optional(),
});

export const smsLoginSchema = z.strictObject({ phone: phoneSchema, code: smsCodeSchema, ...deviceFields });

export const passwordStrengthSchema = z
  .string()
  .min(8, '密码至少8个字符')
  .regex(/[A-Za-z]/, '密码需包含字母')
  .regex(/[0-9]/, '密码需包含数字');

export const setInitialPasswordSchema = z
  .object({ password: passwordStrengthSchema, confirmPassword: passwordStrengthSchema })
  .refine(({ password, confirmPassword }) => password === confirmPassword, {
    path: ['confirmPassword'],
    message: '两次输入的密码不一致',
  });

export const createTenantSchema = z.object({ name: limitedText(100).min(1, '店铺名称不能为空') });

export const userInputSchema = z.object({
  username: z.string().min(1),
  name: z.string().min(1),
  mobile: z.string().optional(),
  email: z.email().optional(),
  status: statusSchema,
});
