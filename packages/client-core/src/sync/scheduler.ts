import { setImmediate } from 'node:timers/promises';

export interface SyncSchedulerOptions {
  /** Asked before each run. A request that comes while it says no is dropped. */
  readonly canRun: () => boolean;
  /** May fail: the next request tries again. */
  readonly runSync: () => Promise<unknown>;
}

export interface SyncScheduler {
  readonly schedule: () => void;
  /** Settles when nothing runs any more. */
  readonly drain: () => Promise<void>;
  readonly isInFlight: () => boolean;
  readonly hasPendingRerun: () => boolean;
}

/** Runs one synchronisation at a time. All requests that come during a run make one more. */
export function createCoalescingSyncScheduler({ canRun, runSync }: SyncSchedulerOptions): SyncScheduler {
  let activeRun: Promise<void> | undefined;
  let pendingRerun = false;

  async function runUntilQuiet(): Promise<void> {
    // Further requests of the same step belong to the first run.
    await setImmediate();
    try {
      while (canRun()) {
        pendingRerun = false;
        await runSync().catch(() => undefined);
        if (!pendingRerun) return;
      }
    } finally {
      // Cleared right after the last look at `pendingRerun`, so that a later request starts a run of its own.
      pendingRerun = false;
      activeRun = undefined;
    }
  }

  return {
    schedule() {
      if (!canRun()) return;
      if (activeRun) pendingRerun = true;
      else activeRun = runUntilQuiet();
    },
    async drain() {
      while (activeRun) await activeRun;
    },
    isInFlight: () => activeRun !== undefined,
    hasPendingRerun: () => pendingRerun,
  };
}

export { createCoalescingSyncScheduler as createRemoteSyncScheduler };
