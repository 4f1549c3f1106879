/*
 * Runs three clean-up passes over the intents once the actions have had their turn: first those
 * whose clean-up failed, then those with a retryable failure, then whatever still has an unhandled
 * conflict. Each pass feeds its outcomes into the shared state, and the conflicts left over are
 * read from there.
 */
import type { Database } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import type { PendingIntent } from '../intents/index.ts';
import {
  BLOCKING_SCOPED_SERVER_WINS,
  FATAL_SCOPED_SERVER_WINS,
  type IntentOutcome,
  type ScopedServerWinsOptions,
} from './outcome.ts';
import { applyScopedServerWinsForIntents } from './scoped-server-wins.ts';
import type { ConflictResolutionState } from './state.ts';

interface CleanupPass {
  readonly takes: (intent: PendingIntent, state: ConflictResolutionState) => boolean;
  readonly options: ScopedServerWinsOptions;
}

/**
 * The order matters: a failed clean-up handles no keys, so isUnhandled picks up intents that
 * failed in the first two passes and tries them once more. hadOutcome is called while the module
 * loads, which works because function declarations are hoisted.
 */
const PASSES: readonly CleanupPass[] = [
  { takes: hadOutcome('cleanupFailed'), options: FATAL_SCOPED_SERVER_WINS },
  { takes: hadOutcome('retryableFailure'), options: BLOCKING_SCOPED_SERVER_WINS },
  { takes: isUnhandled, options: FATAL_SCOPED_SERVER_WINS },
];

/** Gives up the local side of what the actions could not settle, by aggregates. Returns the conflicts that remain. */
export async function runConflictEscalationLadder(
  database: Database,
  intents: readonly PendingIntent[],
  conflicts: readonly SyncConflict[],
  state: ConflictResolutionState,
): Promise<readonly SyncConflict[]> {
  for (const { takes, options } of PASSES) {
    const failed = intents.filter((intent) => takes(intent, state));
    state.recordTargetedFallback(await applyScopedServerWinsForIntents(database, failed, options));
  }
  return state.remainingConflicts(conflicts);
}

function hadOutcome(status: IntentOutcome['status']): CleanupPass['takes'] {
  return ({ aggregateKey }, { outcomesByAggregateKey }) =>
    outcomesByAggregateKey.get(aggregateKey)?.status === status;
}

function isUnhandled(
  { conflictKeys }: PendingIntent,
  { handledConflictKeys }: ConflictResolutionState,
): boolean {
  // An intent without conflict keys gives false here, so the last pass leaves it out.
  return conflictKeys.some((key) => !handledConflictKeys.has(key));
}
