/*
 * Describes the first answer a signed-in client gets: its session, user, tenant, shops,
 * permissions, settings and version policy in one object. The schemas of other modules are put
 * together here and handed to the bootstrap contract. Tenant, current shop and settings may be
 * null but must be present, so a client can tell "none" from an incomplete answer.
 */
import { z } from 'zod';
import { authShopDtoSchema, authUserDtoSchema } from './accounts.ts';
import { APP_PLATFORMS, appVersionPolicyDataSchema } from './app-version.ts';
import { defineV2Bootstrap } from './envelopes.ts';
import { tenantFeatureFlagsSchema } from './feature-flags.ts';
import { allTenantSettingsDtoSchema } from './settings-sections.ts';

export const v2AppPlatformSchema = z.enum(APP_PLATFORMS);
/**
 * The platform may be left out, but an unknown one is refused, whereas `parseAppPlatform` would
 * turn it into undefined.
 */
export const v2BootstrapInputSchema = z.object({ platform: v2AppPlatformSchema.optional() });

/** Whether the server can serve a WeChat official account. */
export const v2WechatMpCapabilitySchema = z.object({
  available: z.boolean(),
  reason: z.enum(['not_configured', 'db_not_ready']).optional(),
});

/** All that a signed-in client needs to know about itself. */
export const v2BootstrapDataSchema = z.object({
  session: z.object({
    state: z.literal('active'),
    userLastModified: z.string().optional(),
    permissionsRevision: z.string(),
    pendingInvitationsCount: z.int().min(0),
    tenantFeatureFlags: tenantFeatureFlagsSchema.optional(),
  }),
  user: authUserDtoSchema.omit({ tenantId: true, shopId: true, shops: true }),
  tenant: z.object({ id: z.guid(), name: z.string().min(1) }).nullable(),
  shops: z.array(authShopDtoSchema),
  currentShop: authShopDtoSchema.nullable(),
  permissions: z.array(z.string()),
  settings: allTenantSettingsDtoSchema.nullable(),
  capabilities: z.object({ wechatMp: v2WechatMpCapabilitySchema }),
  appVersionPolicy: appVersionPolicyDataSchema,
});
export type V2BootstrapData = z.infer<typeof v2BootstrapDataSchema>;

/**
 * Method, path and session requirement come from `defineV2Bootstrap`; the rate limit stays at its
 * default.
 */
export const bootstrapContract = defineV2Bootstrap({
  input: v2BootstrapInputSchema,
  output: v2BootstrapDataSchema,
});
