/*
 * Holds the upgrade state of the running client and tells its listeners when an event has been
 * handled. The methods that report something turn it into an event, the reducer computes the next
 * state from it, and publish stores that state and passes it on. Reads come straight from the
 * stored state, while the pending flag also depends on the environment. A refusal by the server
 * may first fetch a policy to show, and it raises the block whether or not that succeeds.
 */
import type { AppUpdateVerdict, AppVersionPolicy } from '@marwinto/shared/server-api';
import {
  type AppVersionUpgradeEvent,
  type AppVersionUpgradeState,
  type ForceUpgradeStatus,
  hasPolicyContent,
  initialUpgradeState,
  reduceAppVersionUpgradeState,
  resolveVersionGateFlags,
  shouldCheckAppVersionPolicy,
  type VersionGateFlags,
} from './upgrade-state.ts';

type MaybePolicy = AppVersionPolicy | null | undefined;
type StateListener = (state: AppVersionUpgradeState) => void;

export interface AppVersionGateOptions {
  /**
   * Asked again whenever the flags are resolved, a refusal is handled or the gate is reset, so the
   * answer is not fixed at creation.
   */
  readonly getRuntimeEnvironment: () => string;
  readonly fetchAppVersionPolicy?: (signal?: AbortSignal) => Promise<AppVersionPolicy>;
  /**
   * Told when the policy for a refusal cannot be fetched. The block is raised all the same, so
   * this is for logging.
   */
  readonly onWarn?: (message: string, details: { readonly message: string }) => void;
}

export interface ObservableUpgradeState {
  /** Tells the state at once, and each new one after that. Returns the function that ends the subscription. */
  readonly subscribe: (listener: StateListener) => () => void;
}

export interface AppVersionGateController {
  readonly getSnapshot: () => AppVersionUpgradeState;
  readonly observe: () => ObservableUpgradeState;
  readonly resolveGateFlags: (state?: AppVersionUpgradeState) => VersionGateFlags;
  readonly isForceUpgradeActive: () => boolean;
  readonly getForceUpgradeStatusSnapshot: () => ForceUpgradeStatus;
  readonly getVersionGateBootstrapPhase: () => AppVersionUpgradeState['bootstrapPhase'];
  readonly isVersionGatePending: () => boolean;
  readonly isVersionGateBlocking: () => boolean;
  readonly reportForceUpgradeRequired: (policy?: MaybePolicy) => void;
  readonly dismissSuggestedUpgrade: () => void;
  readonly applyVerdict: (verdict: AppUpdateVerdict, policy: AppVersionPolicy) => void;
  readonly handleBootstrapPolicyCheckFailure: () => void;
  /** Blocks this version after the server has refused it, with the best policy to be had. Never fails. */
  readonly handleApiGateForceUpgrade: (signal?: AbortSignal, prefetchedPolicy?: MaybePolicy) => Promise<void>;
  readonly reset: () => void;
}

export function createAppVersionGateController({
  getRuntimeEnvironment,
  fetchAppVersionPolicy,
  onWarn,
}: AppVersionGateOptions): AppVersionGateController {
  const listeners = new Set<StateListener>();
  let state = initialUpgradeState(getRuntimeEnvironment());

  // The state is stored before the listeners run, so a listener that calls getSnapshot sees the
  // new one. The loop goes over a copy, so subscribing or unsubscribing from within a listener
  // does not change who is called in this round. Listeners are also called when the reducer
  // returned the same object.
  function publish(next: AppVersionUpgradeState): void {
    state = next;
    for (const listener of [...listeners]) listener(next);
  }

  const raise = (event: AppVersionUpgradeEvent) => publish(reduceAppVersionUpgradeState(state, event));
  const isEnforced = () => shouldCheckAppVersionPolicy(getRuntimeEnvironment());
  // The default is read at the time of the call, so without an argument the flags belong to the
  // current state and not to the first one.
  const resolveGateFlags = (of = state) => resolveVersionGateFlags(of, isEnforced());

  // A failed fetch becomes a warning and undefined, the same result as having no fetch function.
  // The caller can therefore go on to raise the block in both cases.
  async function findPolicy(signal?: AbortSignal): Promise<MaybePolicy> {
    try {
      return await fetchAppVersionPolicy?.(signal);
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      onWarn?.('Force upgrade policy fetch failed; keeping wall with existing policy', { message });
      return undefined;
    }
  }

  return {
    getSnapshot: () => state,
    observe: () => ({
      subscribe(listener) {
        // Listeners are kept in a set, so a function that subscribes twice is called once for each
        // new state, and one unsubscribe removes it.
        listeners.add(listener);
        listener(state);
        return () => listeners.delete(listener);
      },
    }),
    resolveGateFlags,
    isForceUpgradeActive: () => state.force.needsForceUpgrade,
    getForceUpgradeStatusSnapshot: () => state.force,
    getVersionGateBootstrapPhase: () => state.bootstrapPhase,
    isVersionGatePending: () => resolveGateFlags().isVersionGatePending,
    isVersionGateBlocking: () => resolveGateFlags().isVersionGateBlocking,
    reportForceUpgradeRequired: (policy) => raise({ type: 'force_required', policy }),
    dismissSuggestedUpgrade: () => raise({ type: 'suggest_dismissed' }),
    applyVerdict: (verdict, policy) => raise({ type: 'verdict', verdict, policy }),
    handleBootstrapPolicyCheckFailure: () => raise({ type: 'bootstrap_failed' }),

    async handleApiGateForceUpgrade(signal, prefetchedPolicy) {
      // Outside production nothing is fetched, and a policy with content saves the request. In
      // production, {} or undefined leads to a fetch, while { minVersion: '2.0' } is used as it
      // is.
      const isKnown = !isEnforced() || hasPolicyContent(prefetchedPolicy);
      const policy = isKnown ? prefetchedPolicy : await findPolicy(signal);
      // Raised after the wait, so it applies to the state as it is by then. If no policy was
      // found, the reducer keeps the one already shown.
      raise({ type: 'force_required', policy });
    },

    // Goes back to the starting state but keeps the subscriptions, so listeners are told about the
    // reset as well.
    reset: () => publish(initialUpgradeState(getRuntimeEnvironment())),
  };
}
