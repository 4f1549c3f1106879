/*
 * Collects the outcomes, handled conflict keys and errors of one resolution. Actions and later
 * clean-ups both add to these, but an action's outcome is also kept by aggregate, where the ladder
 * looks it up.
 */
import type { SyncConflict } from '@marwinto/shared/sync';
import { buildConflictKey } from '../../sync/index.ts';
import type { PendingIntent } from '../intents/index.ts';
import type { IntentOutcome } from './outcome.ts';

/** The progress of one resolution. Conflicts that are handled stay so. */
export class ConflictResolutionState {
  readonly outcomes: IntentOutcome[] = [];
  readonly handledConflictKeys = new Set<string>();
  readonly passErrors: string[] = [];
  /** The outcomes of the actions alone: a clean-up afterwards doesn't change them. */
  readonly outcomesByAggregateKey = new Map<string, IntentOutcome>();

  recordIntentOutcome({ aggregateKey }: PendingIntent, outcome: IntentOutcome): void {
    // A second outcome for the same aggregate replaces the first here, while the list of outcomes
    // keeps both.
    this.outcomesByAggregateKey.set(aggregateKey, outcome);
    this.absorbOutcome(outcome);
  }

  recordTargetedFallback(outcomes: readonly IntentOutcome[]): void {
    for (const outcome of outcomes) this.absorbOutcome(outcome);
  }

  remainingConflicts(conflicts: readonly SyncConflict[]): SyncConflict[] {
    // Compares by key, not by object, so a copy of a handled conflict is dropped too.
    return conflicts.filter((conflict) => !this.handledConflictKeys.has(buildConflictKey(conflict)));
  }

  private absorbOutcome(outcome: IntentOutcome): void {
    this.outcomes.push(outcome);
    for (const key of outcome.handledConflictKeys) this.handledConflictKeys.add(key);
    // Errors stay even if a later pass settles the same intent.
    this.passErrors.push(...outcome.errors);
  }
}
