import type { Database, Model } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { createLogger } from '../../diagnostics/index.ts';
import { type ConflictPhase, runSyncMutationRun } from '../../sync/index.ts';
import { executeIntentAction } from '../actions/index.ts';
import {
  ConflictResolutionState,
  type IntentOutcome,
  runConflictEscalationLadder,
  serverMessageOf,
} from '../escalation/index.ts';
import { buildPendingIntents, type PendingIntent } from '../intents/index.ts';
import {
  type ConflictNextStep,
  failedPurgeAudit,
  fetchRowLevelPurgeRecords,
  type PurgeAudit,
  resolveConflictPurgeScope,
  runScopedPurgeConvergence,
  scopedCleanupNextStep,
} from '../purge/index.ts';

export interface ResolveSyncConflictsResult {
  readonly resolved: number;
  readonly failed: number;
  /** Empty when every conflict was settled in the end. */
  readonly errors: readonly string[];
  readonly handledConflictKeys: readonly string[];
  readonly remainingConflicts: readonly SyncConflict[];
  readonly nextStep: ConflictNextStep;
  readonly outcomes: readonly IntentOutcome[];
  readonly dataLoss: {
    readonly intentCleanupCount: number;
    /** The result of the last resort, if it came to that. */
    readonly globalPurge?: PurgeAudit;
  };
}

const PURGE_REASON = 'escalation_exhausted';

const log = createLogger('ResolveSyncConflicts');

/**
 * Settles conflicts: each by the action that was decided for it, then by giving up the local side of what failed, and in
 * the end by purging what is left.
 */
export function resolveSyncConflicts(
  database: Database,
  conflicts: readonly SyncConflict[],
  phase: ConflictPhase,
): Promise<ResolveSyncConflictsResult> {
  return runSyncMutationRun(database, async () => {
    const state = new ConflictResolutionState();
    const intents = buildIntentsSafely(database, conflicts);
    for (const intent of intents ?? []) {
      state.recordIntentOutcome(intent, await executeIntentAction(database, intent, phase));
    }
    if (state.remainingConflicts(conflicts).length === 0) {
      const nextStep: ConflictNextStep =
        phase === 'pull' ? { kind: 'done' } : { kind: 'retryFullSync', reason: 'autoResolved' };
      return buildResolveResult(conflicts, state, nextStep);
    }
    const remaining = intents
      ? await runConflictEscalationLadder(database, intents, conflicts, state)
      : conflicts;
    if (remaining.length === 0) return buildResolveResult(conflicts, state, scopedCleanupNextStep(phase));
    const { nextStep, globalPurge } = await purge(database, intents, remaining, phase);
    return buildResolveResult(conflicts, state, nextStep, globalPurge);
  });
}

/** Undefined when the conflicts can't be grouped into intents. */
function buildIntentsSafely(
  database: Database,
  conflicts: readonly SyncConflict[],
): readonly PendingIntent[] | undefined {
  try {
    return buildPendingIntents(database, conflicts);
  } catch (error) {
    const conflictCount = conflicts.length;
    log.warn('[CONFLICT] Intent build failed; falling back to row-level purge scope', {
      error,
      conflictCount,
    });
    return undefined;
  }
}

async function purge(
  database: Database,
  intents: readonly PendingIntent[] | undefined,
  remaining: readonly SyncConflict[],
  phase: ConflictPhase,
): ReturnType<typeof runScopedPurgeConvergence> {
  let records: readonly Model[];
  try {
    records = resolvePurgeRecords(database, intents, remaining);
  } catch (error) {
    log.warn('[CONFLICT] Row-level purge scope also failed; aborting scoped purge', { error });
    return { nextStep: scopedCleanupNextStep(phase), globalPurge: failedPurgeAudit(PURGE_REASON, error) };
  }
  const message = serverMessageOf(remaining);
  return runScopedPurgeConvergence(database, {
    reason: PURGE_REASON,
    phase,
    records,
    conflicts: remaining,
    message,
  });
}

function resolvePurgeRecords(
  database: Database,
  intents: readonly PendingIntent[] | undefined,
  remaining: readonly SyncConflict[],
): readonly Model[] {
  if (!intents) return fetchRowLevelPurgeRecords(database, remaining);
  try {
    return resolveConflictPurgeScope(database, intents, remaining);
  } catch (error) {
    const conflictCount = remaining.length;
    log.warn('[CONFLICT] Purge scope resolution failed; falling back to row-level purge', {
      error,
      conflictCount,
    });
    return fetchRowLevelPurgeRecords(database, remaining);
  }
}

function buildResolveResult(
  conflicts: readonly SyncConflict[],
  state: ConflictResolutionState,
  nextStep: ConflictNextStep,
  globalPurge?: PurgeAudit,
): ResolveSyncConflictsResult {
  const { outcomes, handledConflictKeys, passErrors } = state;
  const remainingConflicts = state.remainingConflicts(conflicts);
  // Errors on the way no longer matter once all conflicts are settled.
  const errors = remainingConflicts.length > 0 ? passErrors : [];
  return {
    resolved: conflicts.length - remainingConflicts.length,
    failed: errors.length,
    errors,
    handledConflictKeys: [...handledConflictKeys],
    remainingConflicts,
    nextStep,
    outcomes,
    dataLoss: {
      intentCleanupCount: outcomes.filter(({ status }) => status === 'cleanupApplied').length,
      ...(globalPurge && { globalPurge }),
    },
  };
}
