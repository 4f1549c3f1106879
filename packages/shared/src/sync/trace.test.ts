/*
 * Takes sync metrics from creation through finalising to the alert check, on a frozen clock so
 * that durations and messages can be compared exactly.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { checkSyncAlerts, createSyncMetrics, finalizeSyncMetrics, generateSyncTraceId } from './trace.ts';

// Timers are global to the test run, so a fake clock left in place would reach the next test.
afterEach(() => vi.useRealTimers());

it('names every run anew', () => {
  const ids = Array.from({ length: 100 }, generateSyncTraceId);
  expect(new Set(ids).size).toBe(100);
  // The last group may be shorter than eight characters, because a random fraction can have fewer
  // base-36 digits.
  expect(ids.every((id) => /^sync-[0-9a-z]{8}-[0-9a-z]{1,8}$/.test(id))).toBe(true);
});

it('warns of failures, slowness, errors and conflicts beyond their limits', () => {
  vi.useFakeTimers({ now: 1_735_660_800_000 });
  const started = { ...createSyncMetrics('pull', 't1', 's1'), recordCount: 100 };
  const finish = (durationMs: number, result: Parameters<typeof finalizeSyncMetrics>[1]) => {
    vi.setSystemTime(started.startTime + durationMs);
    return finalizeSyncMetrics(started, result);
  };

  // Every limit is exclusive: 30,000 ms, 10 of 100 records and 10 conflicts raise nothing.
  const atTheLimits = finish(30_000, { success: true, errorCount: 10, conflictCount: 10 });
  expect(atTheLimits).toMatchObject({ durationMs: 30_000, recordCount: 100, shopId: 's1' });
  expect(checkSyncAlerts(atTheLimits)).toEqual([]);
  // The result's 0 replaces the 100 set at the start, and without records no error rate is worked
  // out.
  expect(checkSyncAlerts(finish(1, { success: true, recordCount: 0, errorCount: 9 }))).toEqual([]);

  const beyond = finish(45_000, { success: false, errorCount: 11, conflictCount: 12 });
  const { traceId } = started;
  expect(checkSyncAlerts(beyond).map(({ message }) => message)).toEqual([
    `Sync failed: ${traceId}`,
    `Sync slow (45000ms): ${traceId}`,
    `High error rate (11/100): ${traceId}`,
    `Many conflicts (12): ${traceId}`,
  ]);
  expect(checkSyncAlerts(beyond, [])).toEqual([]);
});
