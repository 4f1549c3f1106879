import { createLogger } from '../../diagnostics/index.ts';

/** The reasons to try the whole synchronisation again. */
export const SYNC_CONFLICT_RETRY_REASONS = [
  'autoResolved',
  'scopedCleanup',
  'deferredCleanup',
  'postPullIncomplete',
] as const;
export type SyncConflictRetryReason = (typeof SYNC_CONFLICT_RETRY_REASONS)[number];

export const RETRY_SYNC_AFTER_MERGE_CODE = 'RETRY_SYNC_AFTER_MERGE';
export const MAX_SYNC_RETRIES = 6;

const log = createLogger('SyncConflictRetry');

/** Not a failure: a conflict was settled, and the synchronisation has to be tried again. */
export class RetrySyncAfterMergeError extends Error {
  override readonly name = 'RetrySyncAfterMergeError';
  readonly code = RETRY_SYNC_AFTER_MERGE_CODE;
  readonly retryReason: SyncConflictRetryReason;

  constructor(
    options:
      | string
      | {
          readonly message?: string | undefined;
          readonly retryReason?: SyncConflictRetryReason | undefined;
        } = {},
  ) {
    const { message, retryReason } =
      typeof options === 'string' ? { message: options, retryReason: undefined } : options;
    super(message ?? 'Local merge conflicts resolved; retry full sync');
    this.retryReason = retryReason ?? 'autoResolved';
  }
}

export function createSyncConflictRetryError(
  retryReason: SyncConflictRetryReason,
  message?: string,
): RetrySyncAfterMergeError {
  return new RetrySyncAfterMergeError({ retryReason, message });
}

/** Goes by code and name, so that an error that has lost its class is recognised too. */
export function isRetrySyncAfterMergeError(error: unknown): boolean {
  const { code, name } = fieldsOf(error);
  return code === RETRY_SYNC_AFTER_MERGE_CODE || name === 'RetrySyncAfterMergeError';
}

export function getSyncConflictRetryReason(error: unknown): SyncConflictRetryReason {
  const { retryReason } = fieldsOf(error);
  return SYNC_CONFLICT_RETRY_REASONS.find((reason) => reason === retryReason) ?? 'autoResolved';
}

function fieldsOf(error: unknown): Readonly<Record<string, unknown>> {
  return typeof error === 'object' && error !== null ? (error as Readonly<Record<string, unknown>>) : {};
}

export class SyncRetryBudget {
  private attempts = 0;

  getAttempts(): number {
    return this.attempts;
  }

  recordFailureAndCanRetry(): boolean {
    this.attempts += 1;
    return this.attempts < MAX_SYNC_RETRIES;
  }
}

export interface SyncAttempts {
  readonly traceId: string;
  readonly runOnce: () => Promise<void>;
  /** After every attempt that failed, whatever the reason. */
  readonly onAfterFailedAttempt?: (() => Promise<void>) | undefined;
  /** Gives up the changes that couldn't be settled, before one last attempt. */
  readonly onRecoveryBudgetExhausted?: (() => Promise<void>) | undefined;
}

/** Tries again as long as an attempt asks for it and the budget lasts. Any other error ends it. */
export async function runSynchronizeWithConflictRetries(attempts: SyncAttempts): Promise<void> {
  const { traceId, onRecoveryBudgetExhausted } = attempts;
  const budget = new SyncRetryBudget();
  for (;;) {
    const failure = await attempt(attempts);
    if (!failure) return;
    const { error } = failure;
    if (!isRetrySyncAfterMergeError(error)) throw error;
    const retryReason = getSyncConflictRetryReason(error);
    if (budget.recordFailureAndCanRetry()) {
      const nextAttempt = budget.getAttempts() + 1;
      log.info(`[${traceId}] Retrying full synchronize() after conflict resolution`, {
        retryReason,
        nextAttempt,
        budget: MAX_SYNC_RETRIES,
      });
      continue;
    }
    log.warn(`[${traceId}] Sync retry budget exhausted`, {
      retryReason,
      attemptsUsed: budget.getAttempts(),
      budget: MAX_SYNC_RETRIES,
    });
    if (!onRecoveryBudgetExhausted) throw error;
    log.warn(`[${traceId}] Running session purge after sync retry budget exhaustion`);
    await onRecoveryBudgetExhausted().catch((error: unknown) =>
      log.warn(`[${traceId}] Session purge failed after retry budget exhaustion`, error),
    );
    const last = await attempt(attempts);
    if (last) throw last.error;
    return;
  }
}

async function attempt({
  runOnce,
  onAfterFailedAttempt,
}: SyncAttempts): Promise<{ readonly error: unknown } | undefined> {
  try {
    await runOnce();
    return undefined;
  } catch (error) {
    await onAfterFailedAttempt?.();
    return { error };
  }
}
