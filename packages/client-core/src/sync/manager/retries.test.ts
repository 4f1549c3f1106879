import { describe, expect, it } from 'vitest';
import {
  createSyncConflictRetryError,
  getSyncConflictRetryReason,
  isRetrySyncAfterMergeError,
  MAX_SYNC_RETRIES,
  RetrySyncAfterMergeError,
  runSynchronizeWithConflictRetries,
} from './retries.ts';

const again = { code: 'RETRY_SYNC_AFTER_MERGE', retryReason: 'because' };

async function attemptsUntil(failures: readonly unknown[]) {
  const left = [...failures];
  let attempts = 0;
  let followed = 0;
  const outcome = await runSynchronizeWithConflictRetries({
    traceId: 'trace',
    runOnce: async () => {
      attempts++;
      if (left.length > 0) throw left.shift();
    },
    onAfterFailedAttempt: async () => {
      followed++;
    },
  }).catch((error: unknown) => error);
  return { attempts, followed, outcome };
}

describe('an attempt that settled a conflict', () => {
  it('is followed by others until one succeeds, but not for ever', async () => {
    const five = Array.from({ length: MAX_SYNC_RETRIES - 1 }, () => again);
    expect(await attemptsUntil(five)).toEqual({ attempts: 6, followed: 5, outcome: undefined });
    expect(await attemptsUntil([...five, again, again])).toEqual({
      attempts: 6,
      followed: 6,
      outcome: again,
    });
    const failure = new Error('offline');
    expect(await attemptsUntil([again, failure])).toEqual({ attempts: 2, followed: 2, outcome: failure });
  });

  it('is known even when its error has lost its type', () => {
    expect(
      [again, { name: 'RetrySyncAfterMergeError' }, null, new Error('x')].map(isRetrySyncAfterMergeError),
    ).toEqual([true, true, false, false]);
    expect(getSyncConflictRetryReason(again)).toBe('autoResolved');
    const error = createSyncConflictRetryError('scopedCleanup', 'why');
    expect(error).toBeInstanceOf(RetrySyncAfterMergeError);
    expect([error.message, getSyncConflictRetryReason(error)]).toEqual(['why', 'scopedCleanup']);
    expect(new RetrySyncAfterMergeError().message).toBe('Local merge conflicts resolved; retry full sync');
  });
});
