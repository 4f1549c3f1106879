/*
 * Drives the scheduler with runs that the test ends by hand, and the login gate with plain calls.
 * The scheduler starts a run only after a `setImmediate`, so the tests wait one turn before they
 * count runs. The gate works synchronously and needs no waiting.
 */
import { setImmediate } from 'node:timers/promises';
import { describe, expect, it, vi } from 'vitest';
import { createPostLoginSyncGate } from './post-login-gate.ts';
import { createCoalescingSyncScheduler } from './scheduler.ts';

describe('the sync scheduler', () => {
  function schedulerWith({ canRun = (): boolean => true } = {}) {
    // Holds the ends of each run in order of start: `ends[0]` settles the first, `ends[1]` the
    // second.
    const ends: { resolve: () => void; reject: (reason: Error) => void }[] = [];
    const runSync = vi.fn(() => new Promise<void>((resolve, reject) => ends.push({ resolve, reject })));
    return { ends, runSync, ...createCoalescingSyncScheduler({ canRun, runSync }) };
  }

  it('makes one run of all requests of a step, and one more of those during a run', async () => {
    const { schedule, drain, hasPendingRerun, isInFlight, runSync, ends } = schedulerWith();
    schedule();
    schedule();
    // Queued after the scheduler's own `setImmediate`, so the run has begun when this returns.
    await setImmediate();
    expect([runSync.mock.calls.length, hasPendingRerun()]).toEqual([1, false]);
    for (let request = 0; request < 5; request++) schedule();
    expect(hasPendingRerun()).toBe(true);
    // A failed run must still be followed by the one that the five requests asked for.
    ends[0]?.reject(new Error('offline'));
    await vi.waitFor(() => expect(runSync).toHaveBeenCalledTimes(2));
    ends[1]?.resolve();
    await drain();
    expect([runSync.mock.calls.length, isInFlight(), hasPendingRerun()]).toEqual([2, false, false]);
  });

  it('loses no request that comes just as a run ends', async () => {
    let runs = 0;
    const scheduler = createCoalescingSyncScheduler({
      canRun: () => true,
      runSync: async () => {
        runs += 1;
        // Schedules once after each of the next steps, so that one of them is the last of the run.
        const steps = runs;
        // Runs 1 to 8 each ask for one more and the ninth asks for none, so a single lost request
        // would leave the count below 9.
        if (runs > 8) return;
        void (async () => {
          for (let step = 0; step < steps; step++) await undefined;
          scheduler.schedule();
        })();
      },
    });
    scheduler.schedule();
    await vi.waitFor(() => expect(runs).toBe(9));
  });

  it('forgets what is asked while nothing may run', async () => {
    let allowed = false;
    const { schedule, isInFlight, runSync, ends } = schedulerWith({ canRun: () => allowed });
    schedule();
    // Permission comes after the request but before the next turn. The request was dropped at
    // once, so nothing starts.
    allowed = true;
    await setImmediate();
    expect([isInFlight(), runSync.mock.calls.length]).toEqual([false, 0]);
    schedule();
    await setImmediate();
    // Asks for another run during the first. As permission is gone when that one ends, the request
    // is dropped and the scheduler comes to rest.
    schedule();
    allowed = false;
    ends[0]?.resolve();
    await vi.waitFor(() => expect(isInFlight()).toBe(false));
    expect(runSync).toHaveBeenCalledOnce();
  });
});

describe('the gate after a login', () => {
  it('lets nobody write who began before it was marked', () => {
    const onChange = vi.fn();
    const gate = createPostLoginSyncGate(onChange);
    const listener = vi.fn();
    const stop = gate.subscribe(listener);
    gate.markPending();
    gate.markPending();
    // Each mark raises the generation, also when the gate is pending already. Generation 2 is the
    // current one but has to wait until the gate is cleared.
    expect([gate.generation(), gate.canWrite(2)]).toEqual([2, false]);
    gate.clearPending();
    expect([gate.canWrite(1), gate.canWrite(2)]).toEqual([false, true]);
    // `onChange` hears only real changes, so the second mark is absent here, whereas the listener
    // below is called for both marks and the clearing.
    expect(onChange.mock.calls).toEqual([[true], [false]]);
    expect(listener).toHaveBeenCalledTimes(3);
    stop();
    gate.markPending();
    expect(listener).toHaveBeenCalledTimes(3);
  });

  it.each([
    [{ hasEverSynced: false, runtimeStatus: 'idle' }, true],
    [{ hasEverSynced: true, runtimeStatus: 'running' }, true],
    [{ hasEverSynced: true, runtimeStatus: 'idle', queuedRequestCount: 1 }, true],
    [{ hasEverSynced: true, runtimeStatus: 'idle' }, false],
  ])('%j: still pending: %s', (progress, pending) => {
    // Release needs all three: an earlier synchronisation, an idle runtime and no queued request.
    // A missing count passes as none.
    const gate = createPostLoginSyncGate();
    gate.markPending();
    gate.releaseIfIdle(progress);
    expect(gate.isPending()).toBe(pending);
  });
});
