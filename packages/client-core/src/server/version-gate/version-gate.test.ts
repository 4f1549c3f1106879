/*
 * Tests the policy checker and the gate controller apart from each other, with stubbed fetches and
 * environments. The checker tests pass the time in as now, so the six hours are simulated without
 * fake timers. The gate tests drive the controller through its public methods and read the
 * snapshot, the flags or the states told to a listener.
 */
import type { AppVersionPolicy } from '@marwinto/shared/server-api';
import { describe, expect, it, vi } from 'vitest';
import { createAppVersionGateController } from './gate-controller.ts';
import { APP_VERSION_POLICY_CHECK_TTL_MS, createAppVersionPolicyChecker } from './policy-checker.ts';

const policy = { minVersion: '2.0', message: '请升级' };

/**
 * The installed version is 1.5.0 throughout. An undefined ttlMs is passed on as such and makes the
 * checker use its default of six hours.
 */
function checker(
  answer: AppVersionPolicy,
  { environment = 'production', ttlMs = undefined as number | undefined } = {},
) {
  const fetchPolicy = vi.fn(async () => answer);
  const deps = { getInstalledVersion: () => '1.5.0', getRuntimeEnvironment: () => environment };
  return { fetchPolicy, ...createAppVersionPolicyChecker({ ...deps, fetchPolicy, ttlMs }) };
}

describe('the check of the version policy', () => {
  // The second and third rows also show that 1.5.0 counts as equal to 1.5: it is neither below the
  // minimum nor below the recommendation.
  it.each([
    [{ minVersion: '2.0' }, 'force'],
    [{ minVersion: '1.5', recommendedVersion: '1.6' }, 'suggest'],
    [{ recommendedVersion: '1.5' }, 'none'],
  ])('%j: %s', async (answer, verdict) => {
    expect(await checker(answer).check()).toEqual({ verdict, policy: answer });
  });

  it('asks again after six hours, or when it must know', async () => {
    const { check, fetchPolicy } = checker({});
    await check(undefined, { now: 1_000 });
    // The last check was at 1,000, so this is 21,599,999 milliseconds later, one short of the
    // interval.
    expect(await check(undefined, { now: 999 + APP_VERSION_POLICY_CHECK_TTL_MS })).toBeNull();
    await check(undefined, { now: 2_000, force: true });
    await check(undefined, { now: 3_000, forceActive: true });
    // Measured from 3,000, since forced checks also move the start of the interval. The full six
    // hours have passed, so this one is due.
    await check(undefined, { now: 3_000 + APP_VERSION_POLICY_CHECK_TTL_MS });
    // The clock was put back.
    await check(undefined, { now: 4_000 });
    // The calls at 1,000, 2,000, 3,000, six hours later and 4,000 fetch; the one that gave null
    // does not.
    expect(fetchPolicy).toHaveBeenCalledTimes(5);
    const eager = checker({}, { ttlMs: 0 });
    await eager.check(undefined, { now: 1 });
    // The same time again gives a difference of 0, which meets an interval of 0.
    await eager.check(undefined, { now: 1 });
    expect(eager.fetchPolicy).toHaveBeenCalledTimes(2);
  });

  it('asks again after a failure', async () => {
    const { check, fetchPolicy } = checker({});
    // Only the first fetch fails. The second check follows at once and must still fetch, because a
    // failure does not count as a check.
    fetchPolicy.mockRejectedValueOnce(new Error('offline'));
    await expect(check()).rejects.toThrow('offline');
    expect(await check()).toEqual({ verdict: 'none', policy: {} });
  });

  it('asks nobody outside production', async () => {
    const { check, fetchPolicy } = checker(policy, { environment: 'development' });
    // Even a forced check stays silent here, because the environment is tested before the interval
    // and the force option.
    expect(await check(undefined, { force: true })).toEqual({ verdict: 'none', policy: {} });
    expect(fetchPolicy).not.toHaveBeenCalled();
  });
});

describe('the version gate', () => {
  // Spreading the controller works because its methods use closed-over variables and not this. The
  // warning stub is returned with them, so a test can see what was reported.
  const gate = (environment = 'production', fetchAppVersionPolicy?: () => Promise<AppVersionPolicy>) => {
    const onWarn = vi.fn();
    const getRuntimeEnvironment = () => environment;
    return {
      onWarn,
      ...createAppVersionGateController({ getRuntimeEnvironment, fetchAppVersionPolicy, onWarn }),
    };
  };

  it('waits for the first check, which may fail', () => {
    const controller = gate();
    expect(controller.resolveGateFlags()).toEqual({
      isVersionGatePending: true,
      isVersionGateBlocking: false,
    });
    // A failed first check lets the client through: the waiting ends and no block is raised.
    controller.handleBootstrapPolicyCheckFailure();
    expect(controller.isVersionGatePending()).toBe(false);
    expect(gate('development').getVersionGateBootstrapPhase()).toBe('ready');
  });

  it('keeps the wall up until a check takes it down', () => {
    const controller = gate();
    controller.applyVerdict('force', policy);
    const wall = controller.getSnapshot();
    controller.handleBootstrapPolicyCheckFailure();
    // Compared by identity: the failure must hand back the same state object and not an equal
    // copy.
    expect(controller.getSnapshot()).toBe(wall);
    // No policy is given, so the one from the verdict has to survive.
    controller.reportForceUpgradeRequired();
    expect(controller.getForceUpgradeStatusSnapshot()).toEqual({ needsForceUpgrade: true, policy });
    controller.applyVerdict('none', {});
    expect(controller.isForceUpgradeActive()).toBe(false);
    // A verdict of 'force' with an empty policy blocks all the same. The policy is null and not an
    // older one, since the verdict before it cleared the state.
    controller.applyVerdict('force', {});
    expect(controller.getForceUpgradeStatusSnapshot()).toEqual({ needsForceUpgrade: true, policy: null });
  });

  it('suggests again what was dismissed', () => {
    const controller = gate();
    const suggestions: boolean[] = [];
    const stop = controller
      .observe()
      .subscribe(({ suggested }) => suggestions.push(suggested.needsSuggestedUpgrade));
    controller.applyVerdict('suggest', { recommendedVersion: '2.0' });
    controller.dismissSuggestedUpgrade();
    controller.applyVerdict('suggest', { recommendedVersion: '2.0' });
    // Stopped before the reset, which would otherwise add a fifth entry.
    stop();
    controller.reset();
    // The first false is the state told on subscribing. The others follow the suggestion, its
    // dismissal and its return.
    expect(suggestions).toEqual([false, true, false, true]);
  });

  it('looks for the policy of a refusal that brought none', async () => {
    const controller = gate('production', async () => policy);
    // The refusal brought {}, which has no content, so the policy must come from the fetch.
    await controller.handleApiGateForceUpgrade(undefined, {});
    expect(controller.getForceUpgradeStatusSnapshot()).toEqual({ needsForceUpgrade: true, policy });

    const offline = gate('production', () => Promise.reject(new Error('offline')));
    // The call resolves although the fetch is rejected. The version is blocked without a policy,
    // and the failure shows up as one warning.
    await offline.handleApiGateForceUpgrade();
    expect(offline.getForceUpgradeStatusSnapshot()).toEqual({ needsForceUpgrade: true, policy: null });
    expect(offline.onWarn.mock.calls).toEqual([
      ['Force upgrade policy fetch failed; keeping wall with existing policy', { message: 'offline' }],
    ]);
  });
});
