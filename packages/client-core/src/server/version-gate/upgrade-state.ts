/*
 * Describes the upgrade state and computes the next one from an event, without side effects. The
 * state has three parts: whether the first check is still awaited, whether this version is
 * blocked, and whether an upgrade is suggested. Verdicts replace the block and the suggestion
 * together, a refusal by the server sets the block alone, and a failed first check never lifts
 * one. The flags for the outside are derived from the state and are not stored in it.
 */
import { type AppUpdateVerdict, type AppVersionPolicy, normalizeAppEnv } from '@marwinto/shared/server-api';

type MaybePolicy = AppVersionPolicy | null | undefined;

export interface ForceUpgradeStatus {
  /** This version is blocked and must not be used any more. */
  readonly needsForceUpgrade: boolean;
  /**
   * Null when the block came without a policy that says anything. The block itself does not depend
   * on it.
   */
  readonly policy: AppVersionPolicy | null;
}

export interface SuggestedUpgradeStatus {
  readonly needsSuggestedUpgrade: boolean;
  readonly policy: AppVersionPolicy | null;
}

export interface AppVersionUpgradeState {
  /** Pending until the first check of the policy has ended, however it ended. */
  readonly bootstrapPhase: 'pending' | 'ready';
  readonly force: ForceUpgradeStatus;
  readonly suggested: SuggestedUpgradeStatus;
}

export type AppVersionUpgradeEvent =
  | { readonly type: 'verdict'; readonly verdict: AppUpdateVerdict; readonly policy: AppVersionPolicy }
  | { readonly type: 'force_required'; readonly policy?: MaybePolicy }
  | { readonly type: 'suggest_dismissed' }
  | { readonly type: 'bootstrap_failed' };

export interface VersionGateFlags {
  readonly isVersionGatePending: boolean;
  readonly isVersionGateBlocking: boolean;
}

/**
 * One frozen object stands for 'not blocked' wherever the block is cleared. The builder can be
 * called above its definition because function declarations are hoisted.
 */
export const CLEARED_FORCE: ForceUpgradeStatus = Object.freeze(
  buildForceStatus({ policyActive: false, apiGateLatched: false, policy: null }),
);
export const CLEARED_SUGGESTED: SuggestedUpgradeStatus = Object.freeze({
  needsSuggestedUpgrade: false,
  policy: null,
});

/** Versions are enforced in production only. */
export function shouldCheckAppVersionPolicy(environment: string): boolean {
  return normalizeAppEnv(environment) === 'production';
}

/**
 * In production the gate starts pending, so the client can wait for the first check. Elsewhere
 * there is nothing to wait for and it starts ready.
 */
export function initialUpgradeState(environment: string): AppVersionUpgradeState {
  return {
    bootstrapPhase: shouldCheckAppVersionPolicy(environment) ? 'pending' : 'ready',
    force: CLEARED_FORCE,
    suggested: CLEARED_SUGGESTED,
  };
}

/**
 * True if at least one field is filled. Null, undefined, {} and { minVersion: '' } all count as
 * empty, while { message: '请升级' } has content.
 */
export function hasPolicyContent(policy: MaybePolicy): policy is AppVersionPolicy {
  return Object.values(policy ?? {}).some(Boolean);
}

/** A version is blocked by a check of the policy, or by a request that the server refused. */
export function buildForceStatus({
  policyActive,
  apiGateLatched,
  policy,
}: {
  readonly policyActive: boolean;
  readonly apiGateLatched: boolean;
  readonly policy: AppVersionPolicy | null;
}): ForceUpgradeStatus {
  // The two causes are joined into one flag and not kept apart, so the state does not tell later
  // which of them raised the block.
  return { needsForceUpgrade: policyActive || apiGateLatched, policy };
}

export function reduceAppVersionUpgradeState(
  state: AppVersionUpgradeState,
  event: AppVersionUpgradeEvent,
): AppVersionUpgradeState {
  switch (event.type) {
    case 'verdict':
      return applyVerdict(state, event.verdict, event.policy);
    case 'force_required':
      return applyForceRequired(state, event.policy);
    case 'suggest_dismissed':
      return { ...state, suggested: CLEARED_SUGGESTED };
    case 'bootstrap_failed':
      // While a version is blocked the very same state object comes back, so the failure changes
      // nothing. Otherwise the pending phase ends without a verdict and the client is let through.
      return unlessForceActive(state, withBootstrapReady(state));
  }
}

/** Only a check that reached the server can end the block of a version; it can also begin one. */
export function applyVerdict(
  state: AppVersionUpgradeState,
  verdict: AppUpdateVerdict,
  policy: AppVersionPolicy,
): AppVersionUpgradeState {
  // An empty policy is shown as null and does not fall back to the earlier one, unlike in
  // applyForceRequired: this policy comes from the check itself and replaces what was known.
  const shown = hasPolicyContent(policy) ? { ...policy } : null;
  // Block and suggestion are both set from the verdict: 'force' blocks and drops the suggestion,
  // 'suggest' does the reverse, and 'none' clears both.
  return {
    ...withBootstrapReady(state),
    force:
      verdict === 'force'
        ? buildForceStatus({ policyActive: true, apiGateLatched: false, policy: shown })
        : CLEARED_FORCE,
    suggested: verdict === 'suggest' ? { needsSuggestedUpgrade: true, policy } : CLEARED_SUGGESTED,
  };
}

export function applyForceRequired(
  state: AppVersionUpgradeState,
  policy: MaybePolicy,
): AppVersionUpgradeState {
  // A refusal may come without a policy. With { minVersion: '2.0' } already shown and {} arriving,
  // the shown one stays, so the user does not lose the message.
  const shown = hasPolicyContent(policy) ? policy : state.force.policy;
  const force = buildForceStatus({ policyActive: false, apiGateLatched: true, policy: shown });
  // The suggestion is carried over unchanged, so it can stand beside the block. Code that displays
  // both has to let the block win.
  return { ...withBootstrapReady(state), force };
}

export function withBootstrapReady(state: AppVersionUpgradeState): AppVersionUpgradeState {
  return { ...state, bootstrapPhase: 'ready' };
}

export function unlessForceActive(
  state: AppVersionUpgradeState,
  next: AppVersionUpgradeState,
): AppVersionUpgradeState {
  return state.force.needsForceUpgrade ? state : next;
}

export function resolveVersionGateFlags(
  { bootstrapPhase, force }: AppVersionUpgradeState,
  productionGateEnabled: boolean,
): VersionGateFlags {
  // Only the pending flag depends on the environment. A block that was raised counts outside
  // production too.
  return {
    isVersionGatePending: productionGateEnabled && bootstrapPhase === 'pending',
    isVersionGateBlocking: force.needsForceUpgrade,
  };
}
