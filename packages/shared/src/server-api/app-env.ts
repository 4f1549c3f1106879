/**
 * Reduces a raw setting to two environments; anything but exactly "production" is development.
 */
export const APP_ENVS = ['development', 'production'] as const;
export type AppEnv = (typeof APP_ENVS)[number];

export function normalizeAppEnv(raw: unknown): AppEnv {
  return raw === 'production' ? 'production' : 'development';
}
