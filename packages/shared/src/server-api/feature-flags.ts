import { z } from 'zod';

export const TENANT_FEATURE_FLAG_DEFAULTS = {
  aiAssistantEnabled: false,
  voiceInputEnabled: true,
  newArrivalsHomeEnabled: false,
  voiceCloudAsrEnabled: false,
} as const;

export type TenantFeatureFlags = Readonly<Record<keyof typeof TENANT_FEATURE_FLAG_DEFAULTS, boolean>>;

/** All flags: a default stands in for each that is missing or no boolean. */
export function mergeTenantFeatureFlags(
  partial?: { readonly [Flag in keyof TenantFeatureFlags]?: unknown } | null,
): TenantFeatureFlags {
  const read = (flag: keyof TenantFeatureFlags) => {
    const value = partial?.[flag];
    return typeof value === 'boolean' ? value : TENANT_FEATURE_FLAG_DEFAULTS[flag];
  };
  return {
    aiAssistantEnabled: read('aiAssistantEnabled'),
    voiceInputEnabled: read('voiceInputEnabled'),
    newArrivalsHomeEnabled: read('newArrivalsHomeEnabled'),
    voiceCloudAsrEnabled: read('voiceCloudAsrEnabled'),
  };
}

const flagSchema = z.boolean().optional();

export const tenantFeatureFlagsSchema = z
  .object({
    aiAssistantEnabled: flagSchema,
    voiceInputEnabled: flagSchema,
    newArrivalsHomeEnabled: flagSchema,
    voiceCloudAsrEnabled: flagSchema,
  })
  .transform(mergeTenantFeatureFlags);
