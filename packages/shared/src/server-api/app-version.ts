/*
 * Decides whether an installed app may go on, should be updated or is shut out. Version texts are
 * read into three numbers, compared, and turned into a verdict against a policy. That policy is
 * picked from the configuration for one platform, and the gate joins all these steps. Unreadable
 * texts come back as undefined rather than as an error, and each caller decides what that means.
 * The schemas at the top and the parsers at the end carry the policy between server and client.
 */
import { z } from 'zod';
import { createApiSuccessSchema, createDataParser } from '../fields/fields.ts';

export const APP_VERSION_POLICY_API_PATH = '/system/app-version-policy';

/**
 * These names are also prefixes of the keys in `AppVersionConfig`, so a new platform needs its
 * `MinVersion` field there. Their order decides whose minimum is found first.
 */
export const APP_PLATFORMS = ['android', 'ios', 'windows', 'macos'] as const;
export type AppPlatform = (typeof APP_PLATFORMS)[number];

/**
 * "force" blocks the client; "suggest" and "none" let it through.
 */
export type AppUpdateVerdict = 'force' | 'suggest' | 'none';
export type AppVersionParts = readonly [major: number, minor: number, patch: number];

/**
 * Checks the text without changing it: " 01.2 " passes and keeps its blanks and its zero.
 */
export const marketingVersionStringSchema = z
  .string()
  .refine((text) => normalizeAppVersion(text) !== undefined, 'Invalid marketing version');

/**
 * The versions are plain strings here, not checked for their form, so the comparisons have to cope
 * with unreadable ones.
 */
export const appVersionPolicyDataSchema = z.object({
  minVersion: z.string().optional(),
  recommendedVersion: z.string().optional(),
  message: z.string().optional(),
  suggestedMessage: z.string().optional(),
});
export type AppVersionPolicy = z.infer<typeof appVersionPolicyDataSchema>;

export const appVersionPolicyResponseSchema = createApiSuccessSchema(appVersionPolicyDataSchema);

/**
 * Android and iOS share `recommendedVersion`, while Windows and macOS each have a field of their
 * own.
 */
export interface AppVersionConfig {
  readonly androidMinVersion?: string | undefined;
  readonly iosMinVersion?: string | undefined;
  readonly windowsMinVersion?: string | undefined;
  readonly macosMinVersion?: string | undefined;
  readonly recommendedVersion?: string | undefined;
  readonly windowsRecommendedVersion?: string | undefined;
  readonly macosRecommendedVersion?: string | undefined;
  readonly forceUpdateMessage?: string | undefined;
  readonly suggestedUpdateMessage?: string | undefined;
}

export interface VersionGateResult {
  readonly blocked: boolean;
  readonly verdict: AppUpdateVerdict;
  /**
   * Set when the client is blocked; a mere suggestion comes without it.
   */
  readonly policy?: AppVersionPolicy;
}

/**
 * Matches exactly, so "Windows" gives undefined, just like a value that isn't text.
 */
export function parseAppPlatform(value: unknown): AppPlatform | undefined {
  return APP_PLATFORMS.find((platform) => platform === value);
}

export function normalizeAppVersion(text: string): AppVersionParts | undefined {
  const version = /^(\d+)(?:\.(\d+))?(?:\.(\d+))?$/.exec(text.trim());
  if (!version) return undefined;
  // Groups that didn't match are undefined, so the defaults step in: "1.2" becomes [1, 2, 0].
  const [, major, minor = 0, patch = 0] = version;
  return [Number(major), Number(minor), Number(patch)];
}

/**
 * Returns undefined when either side can't be read. Callers must not take that for 0, which means
 * equal.
 */
export function compareAppVersions(current: string, target: string): -1 | 0 | 1 | undefined {
  const [left, right] = [normalizeAppVersion(current), normalizeAppVersion(target)];
  if (!left || !right) return undefined;
  // A later part counts only when the earlier ones are equal. For 1.10 against 1.9 the first
  // difference is 0 and the second is 1, so the result is 1.
  const difference = left[0] - right[0] || left[1] - right[1] || left[2] - right[2];
  if (difference === 0) return 0;
  return difference > 0 ? 1 : -1;
}

export function isAppVersionAtLeast(current: string, minimum?: string): boolean {
  // Comes before the version is read, so that without a minimum even an unreadable version passes.
  if (!minimum) return true;
  if (!normalizeAppVersion(current)) return false;
  // Only a proven "older" fails. An unreadable minimum compares as undefined and lets the client
  // through, so a typing error in the configuration doesn't lock everyone out.
  return compareAppVersions(current, minimum) !== -1;
}

export function decideAppUpdateVerdict({
  installedVersion,
  policy,
}: {
  readonly installedVersion: string;
  readonly policy: AppVersionPolicy;
}): AppUpdateVerdict {
  // The minimum goes first: a version below both limits is forced, not merely advised.
  if (!isAppVersionAtLeast(installedVersion, policy.minVersion)) return 'force';
  const { recommendedVersion } = policy;
  return recommendedVersion && compareAppVersions(installedVersion, recommendedVersion) === -1
    ? 'suggest'
    : 'none';
}

/**
 * Without a platform the policy has no minimum, and it takes the general recommendation. Windows
 * and macOS don't fall back to that one when theirs is missing.
 */
export function buildAppVersionPolicy(config: AppVersionConfig, platform?: AppPlatform): AppVersionPolicy {
  const policy = {
    minVersion: platform && config[`${platform}MinVersion`],
    recommendedVersion:
      platform === 'windows' || platform === 'macos'
        ? config[`${platform}RecommendedVersion`]
        : config.recommendedVersion,
    message: config.forceUpdateMessage,
    suggestedMessage: config.suggestedUpdateMessage,
  };
  // Leaves out unset and empty entries, so an empty setting counts as none.
  return Object.fromEntries(Object.entries(policy).filter(([, value]) => value));
}

/**
 * Asks about minimums alone; a recommendation doesn't switch the gate on.
 */
export function isVersionGateConfigured(config: AppVersionConfig, platform?: AppPlatform): boolean {
  return platform
    ? Boolean(config[`${platform}MinVersion`])
    : resolveVersionGatePolicyPlatform(config) !== undefined;
}

export function resolveVersionGatePolicyPlatform(config: AppVersionConfig): AppPlatform | undefined {
  // Follows the order of `APP_PLATFORMS`: with minimums for both Android and macOS, Android is
  // returned.
  return APP_PLATFORMS.find((platform) => config[`${platform}MinVersion`]);
}

/** A client that doesn't name its platform is walled off as soon as any platform has a minimum. */
export function evaluateVersionGate({
  config,
  clientPlatform,
  installedVersion,
}: {
  readonly config: AppVersionConfig;
  readonly clientPlatform?: AppPlatform | undefined;
  readonly installedVersion: string;
}): VersionGateResult {
  // Without a minimum the answer is "none", even when the configuration recommends a newer
  // version.
  if (!isVersionGateConfigured(config, clientPlatform)) return { blocked: false, verdict: 'none' };
  // A client without a platform borrows the policy of the first platform that has a minimum. The
  // check above guarantees that there is one.
  const policy = buildAppVersionPolicy(config, clientPlatform ?? resolveVersionGatePolicyPlatform(config));
  // The installed version isn't looked at when the platform is unknown.
  const verdict = clientPlatform ? decideAppUpdateVerdict({ installedVersion, policy }) : 'force';
  return verdict === 'force' ? { blocked: true, verdict, policy } : { blocked: false, verdict };
}

export const parseAppVersionPolicyResponse = createDataParser(appVersionPolicyResponseSchema);

/**
 * Takes the policy out of its envelope and reports a bad answer as a failed result instead of
 * throwing.
 */
export function safeParseAppVersionPolicyResponse(data: unknown) {
  return appVersionPolicyResponseSchema.transform(({ data: policy }) => policy).safeParse(data);
}

/**
 * For a policy that comes without the envelope.
 */
export function safeParseAppVersionPolicyData(data: unknown) {
  return appVersionPolicyDataSchema.safeParse(data);
}
