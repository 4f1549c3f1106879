/*
 * Joins a policy checker, which asks the server which app versions it accepts, to a controller
 * that holds the resulting state of the gate. Both fetch the policy through the same query. The
 * gate changes in two ways: by the verdict of a check, or directly when the server refuses a
 * request because of the version.
 */
import {
  type AppVersionGateController,
  type AppVersionPolicyCheckOptions,
  type AppVersionPolicyCheckResult,
  createAppVersionGateController,
  createAppVersionPolicyChecker,
  type V2Client,
} from '@marwinto/client-core/server';
import { type AppPlatform, safeParseAppVersionPolicyData } from '@marwinto/shared/server-api';

export interface VersionGateOptions {
  readonly platform: AppPlatform;
  readonly appVersion?: string | undefined;
  readonly appEnv?: string | undefined;
  /** The time between two checks of the version policy. */
  readonly ttlMs?: number | undefined;
}

export interface VersionGate {
  readonly controller: AppVersionGateController;
  readonly check: (
    signal?: AbortSignal,
    options?: AppVersionPolicyCheckOptions,
  ) => Promise<AppVersionPolicyCheckResult | null>;
  /** Called when the server has refused this version, with its message for the user. */
  readonly requireUpgrade: (policy: object | null) => void;
}

export function createVersionGate(
  client: V2Client,
  { platform, appVersion = '0.0.0', appEnv = 'development', ttlMs }: VersionGateOptions,
): VersionGate {
  const fetchPolicy = (signal?: AbortSignal) =>
    client.query('system.appVersionPolicy', { platform }, { signal });
  const getRuntimeEnvironment = () => appEnv;
  const getInstalledVersion = () => appVersion;
  const checker = createAppVersionPolicyChecker({
    getInstalledVersion,
    getRuntimeEnvironment,
    ttlMs,
    fetchPolicy,
  });
  const controller = createAppVersionGateController({
    getRuntimeEnvironment,
    fetchAppVersionPolicy: fetchPolicy,
  });
  return {
    controller,
    async check(signal, options) {
      try {
        const result = await checker.check(signal, options);
        // Without a result there is no verdict to apply, and the gate stays as it was.
        if (result) controller.applyVerdict(result.verdict, result.policy);
        return result;
      } catch (error) {
        // The controller hears of the failure first, then the caller gets the same error.
        controller.handleBootstrapPolicyCheckFailure();
        throw error;
      }
    },
    // The parse result isn't tested, so the upgrade is reported even when the server sent no
    // policy and `policy` is null.
    requireUpgrade: (policy) =>
      controller.reportForceUpgradeRequired(safeParseAppVersionPolicyData(policy).data),
  };
}
