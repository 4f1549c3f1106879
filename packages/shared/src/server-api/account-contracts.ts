import { z } from 'zod';
import {
  authLoginResponseDataSchema,
  authProfileResponseDataSchema,
  authRegisterResponseDataSchema,
  authUserDtoSchema,
  createTenantSchema,
  idParamSchema,
  loginSchema,
  registerSchema,
  sendSmsCodeSchema,
  setInitialPasswordSchema,
  smsLoginSchema,
} from './accounts.ts';
import { appVersionPolicyDataSchema } from './app-version.ts';
import { v2BootstrapInputSchema } from './bootstrap.ts';
import { defineV2Command, defineV2Query } from './envelopes.ts';

const emptySchema = z.object({});
const anywhere = { shopScoped: false, permission: null } as const;
const command = { ...anywhere, idempotency: 'none', transactional: false } as const;

export const authSendSmsCodeContract = defineV2Command({
  name: 'auth.sendSmsCode',
  ...command,
  auth: 'public',
  rateLimit: 'sms',
  input: sendSmsCodeSchema,
  output: z.object({ sent: z.literal(true), message: z.string() }),
});

export const authLoginSmsContract = defineV2Command({
  name: 'auth.loginSms',
  ...command,
  auth: 'public',
  rateLimit: 'auth',
  input: smsLoginSchema,
  output: authLoginResponseDataSchema,
});

export const authRegisterSmsContract = defineV2Command({
  name: 'auth.registerSms',
  ...command,
  auth: 'public',
  rateLimit: 'auth',
  input: registerSchema,
  output: authRegisterResponseDataSchema,
});

export const authLoginPasswordContract = defineV2Command({
  name: 'auth.loginPassword',
  ...command,
  auth: 'public',
  rateLimit: 'auth',
  input: loginSchema,
  output: authLoginResponseDataSchema,
});

export const authSetPasswordContract = defineV2Command({
  name: 'auth.setPassword',
  ...command,
  auth: 'user',
  input: setInitialPasswordSchema,
  output: z.looseObject({ needsPasswordSetup: z.boolean().optional() }),
});

export const authGetProfileContract = defineV2Query({
  name: 'auth.getProfile',
  ...anywhere,
  auth: 'user',
  input: emptySchema,
  output: authProfileResponseDataSchema,
});

export const authCreateTenantContract = defineV2Command({
  name: 'auth.createTenant',
  ...command,
  auth: 'user',
  input: createTenantSchema,
  output: z.object({
    token: z.string().min(1),
    user: authUserDtoSchema,
    shop: z.object({ id: z.guid(), name: z.string().min(1) }),
  }),
});

export const authLogoutContract = defineV2Command({
  name: 'auth.logout',
  ...command,
  auth: 'session',
  input: emptySchema,
  output: z.object({ loggedOut: z.literal(true) }),
});

export const authDeleteAccountContract = defineV2Command({
  name: 'auth.deleteAccount',
  ...command,
  auth: 'session',
  input: emptySchema,
  output: z.object({ deleted: z.literal(true) }),
});

export const authListInvitationsContract = defineV2Query({
  name: 'auth.listInvitations',
  ...anywhere,
  auth: 'user',
  input: emptySchema,
  output: z.object({ invitations: z.array(z.unknown()) }),
});

export const authAcceptInvitationContract = defineV2Command({
  name: 'auth.acceptInvitation',
  ...command,
  auth: 'user',
  input: idParamSchema,
  output: z.object({ accepted: z.literal(true) }),
});

export const authDeclineInvitationContract = defineV2Command({
  name: 'auth.declineInvitation',
  ...command,
  auth: 'user',
  input: idParamSchema,
  output: z.object({ declined: z.literal(true) }),
});

/** Open to outdated clients: it tells them that they are. */
export const systemAppVersionPolicyContract = defineV2Query({
  name: 'system.appVersionPolicy',
  ...anywhere,
  auth: 'public',
  versionGateExempt: true,
  input: v2BootstrapInputSchema,
  output: appVersionPolicyDataSchema,
});
