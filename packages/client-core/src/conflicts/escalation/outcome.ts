/*
 * Describes how the settling of one intent ended, and builds the two outcomes of a clean-up. The
 * options carry the archive reason and both possible statuses, so the same clean-up code serves
 * the fatal and the blocking kind. The outcome then tells ConflictResolutionState which conflicts
 * are done and which errors to keep.
 */
import type { PendingIntent } from '../intents/index.ts';

export type CleanupStatus =
  'none' | 'fatalCleanupApplied' | 'fatalCleanupFailed' | 'blockingCleanupApplied' | 'blockingCleanupFailed';

/** The result of settling one intent. */
export interface IntentOutcome {
  /**
   * The ladder picks intents by this value: cleanupFailed goes to its first pass and
   * retryableFailure to its second.
   */
  readonly status: 'handled' | 'retryableFailure' | 'cleanupApplied' | 'cleanupFailed';
  /** The keys of the settled conflicts; none after a failure. */
  readonly handledConflictKeys: readonly string[];
  readonly errors: readonly string[];
  /** The decisions and their results, for later investigations. */
  readonly audit: readonly Readonly<Record<string, unknown>>[];
  readonly resolutionPass?: 'intentCleanup';
  readonly cleanupStatus?: CleanupStatus;
}

/** How the local side of an intent is given up. */
export interface ScopedServerWinsOptions {
  /** A short reason for the archive. */
  readonly rollbackReason: string;
  readonly cleanupStatusApplied: CleanupStatus;
  readonly cleanupStatusFailed: CleanupStatus;
}

export const FATAL_SCOPED_SERVER_WINS: ScopedServerWinsOptions = {
  rollbackReason: 'fatal_conflict_cleanup',
  cleanupStatusApplied: 'fatalCleanupApplied',
  cleanupStatusFailed: 'fatalCleanupFailed',
};

/**
 * Differs from the fatal options in the reason and the statuses it reports; the steps of the
 * clean-up are the same.
 */
export const BLOCKING_SCOPED_SERVER_WINS: ScopedServerWinsOptions = {
  rollbackReason: 'blocking_conflict_cleanup',
  cleanupStatusApplied: 'blockingCleanupApplied',
  cleanupStatusFailed: 'blockingCleanupFailed',
};

/**
 * Marks all conflicts of the intent as handled, even if the clean-up found nothing left to do. In
 * the audit entry cleanupStatus is written last, so the given audit can't override it.
 */
export function cleanupAppliedOutcome(
  { aggregateKey, conflictKeys }: PendingIntent,
  { cleanupStatusApplied: cleanupStatus }: ScopedServerWinsOptions,
  audit: Readonly<Record<string, unknown>>,
): IntentOutcome {
  return {
    status: 'cleanupApplied',
    handledConflictKeys: conflictKeys,
    errors: [],
    audit: [{ aggregateKey, ...audit, cleanupStatus }],
    resolutionPass: 'intentCleanup',
    cleanupStatus,
  };
}

/**
 * Returns no handled keys, so the conflicts stay open for a later pass and, failing that, for the
 * caller.
 */
export function cleanupFailedOutcome(
  { aggregateKey }: PendingIntent,
  { cleanupStatusFailed: cleanupStatus }: ScopedServerWinsOptions,
  error: unknown,
): IntentOutcome {
  return {
    status: 'cleanupFailed',
    handledConflictKeys: [],
    errors: [messageOf(error)],
    audit: [{ aggregateKey, cleanupStatus }],
    resolutionPass: 'intentCleanup',
    cleanupStatus,
  };
}

export function messageOf(error: unknown): string {
  // Anything can be thrown in JavaScript, so a value that is no Error is turned into text.
  return error instanceof Error ? error.message : String(error);
}
