/** The tenant's settings as the server keeps them: one entry a feature, each read by that feature's own rule. */
export type TenantSettings = Readonly<Record<string, unknown>>;

/** A record as it is; whatever else is stored, or nothing, as an empty one. */
export function toSettingsRecord(value: unknown): TenantSettings {
  return isRecord(value) ? value : {};
}

function isRecord(value: unknown): value is TenantSettings {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
