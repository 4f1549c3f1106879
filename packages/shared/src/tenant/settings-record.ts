import { isRecord } from '../text/values.ts';

/** The tenant's settings as the server keeps them: one entry a feature, each read by that feature's own rule. */
export type TenantSettings = Readonly<Record<string, unknown>>;

/** A record as it is; whatever else is stored, or nothing, as an empty one. */
export function toSettingsRecord(value: unknown): TenantSettings {
  return isRecord(value) ? value : {};
}
