/*
 * Decides whether it is time to ask for the version policy, fetches it and turns it into a verdict
 * on the installed version. The checker remembers one thing, the time of the last successful
 * check, and measures the interval from it. It does not apply the verdict: that is left to the
 * caller, who also has to say when a block is active.
 */
import {
  type AppUpdateVerdict,
  type AppVersionPolicy,
  decideAppUpdateVerdict,
} from '@marwinto/shared/server-api';
import { shouldCheckAppVersionPolicy } from './upgrade-state.ts';

/**
 * Six hours in milliseconds, 21,600,000.
 */
export const APP_VERSION_POLICY_CHECK_TTL_MS = 6 * 60 * 60 * 1000;

export interface AppVersionPolicyCheckerDeps {
  readonly getInstalledVersion: () => string;
  readonly getRuntimeEnvironment: () => string;
  readonly ttlMs?: number | undefined;
  readonly fetchPolicy: (signal?: AbortSignal) => Promise<AppVersionPolicy>;
}

export interface AppVersionPolicyCheckOptions {
  readonly now?: number;
  /**
   * Asks even if the last check is recent, but does not lift the limit to production.
   */
  readonly force?: boolean;
  /** The caller already blocks this version, and only a check can end that. */
  readonly forceActive?: boolean;
}

export interface AppVersionPolicyCheckResult {
  readonly verdict: AppUpdateVerdict;
  readonly policy: AppVersionPolicy;
}

export interface AppVersionPolicyChecker {
  readonly resolveVerdict: (
    policy: AppVersionPolicy,
    overrides?: { readonly installedVersion?: string },
  ) => AppUpdateVerdict;
  /** Null when the last check is recent enough. */
  readonly check: (
    signal?: AbortSignal,
    options?: AppVersionPolicyCheckOptions,
  ) => Promise<AppVersionPolicyCheckResult | null>;
  readonly reset: () => void;
}

/**
 * The interval counts as over at its exact end. After a check at 1,000 with six hours to wait,
 * 21,600,999 is too early by one millisecond and 21,601,000 is due. With an interval of 0 a check
 * is due whenever it is asked for.
 */
export function shouldRunAppVersionPolicyCheck(
  lastPolicyCheckAt: number | null,
  now: number,
  ttlMs: number,
): boolean {
  // A clock that was put back would otherwise suspend the checks until it catches up.
  return lastPolicyCheckAt === null || now < lastPolicyCheckAt || now - lastPolicyCheckAt >= ttlMs;
}

export function createAppVersionPolicyChecker({
  getInstalledVersion,
  getRuntimeEnvironment,
  ttlMs = APP_VERSION_POLICY_CHECK_TTL_MS,
  fetchPolicy,
}: AppVersionPolicyCheckerDeps): AppVersionPolicyChecker {
  let lastPolicyCheckAt: number | null = null;

  const resolveVerdict: AppVersionPolicyChecker['resolveVerdict'] = (
    policy,
    { installedVersion = getInstalledVersion() } = {},
  ) => decideAppUpdateVerdict({ installedVersion, policy });

  return {
    resolveVerdict,
    async check(signal, { now = Date.now(), force = false, forceActive = false } = {}) {
      // Outside production this is a real verdict of 'none' and not null, so a caller that applies
      // it ends the pending phase. The time of the last check stays as it was.
      if (!shouldCheckAppVersionPolicy(getRuntimeEnvironment())) return { verdict: 'none', policy: {} };
      const isDue = shouldRunAppVersionPolicyCheck(lastPolicyCheckAt, now, ttlMs);
      if (!isDue && !force && !forceActive) return null;
      const policy = await fetchPolicy(signal);
      // Set after the fetch has succeeded, so a failed check leaves the next one due at once. The
      // time is that of the call, not of the answer.
      lastPolicyCheckAt = now;
      return { verdict: resolveVerdict(policy), policy };
    },
    reset() {
      lastPolicyCheckAt = null;
    },
  };
}
