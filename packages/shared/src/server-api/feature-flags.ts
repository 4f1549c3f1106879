import { z } from 'zod';

/** Always gives all flags: a default stands in for each that is missing. */
export const tenantFeatureFlagsSchema = z.object({
  aiAssistantEnabled: z.boolean().default(false),
  voiceInputEnabled: z.boolean().default(true),
  newArrivalsHomeEnabled: z.boolean().default(false),
  voiceCloudAsrEnabled: z.boolean().default(false),
});
export type TenantFeatureFlags = Readonly<z.infer<typeof tenantFeatureFlagsSchema>>;

export const TENANT_FEATURE_FLAG_DEFAULTS: TenantFeatureFlags = tenantFeatureFlagsSchema.parse({});

/** Refuses nothing: a flag that is no boolean counts as missing. */
export function mergeTenantFeatureFlags(
  partial?: { readonly [Flag in keyof TenantFeatureFlags]?: unknown } | null,
): TenantFeatureFlags {
  const flags = Object.entries(partial ?? {}).filter(([, value]) => typeof value === 'boolean');
  return tenantFeatureFlagsSchema.parse(Object.fromEntries(flags));
}
