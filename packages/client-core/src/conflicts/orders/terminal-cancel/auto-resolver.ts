/*
 * Settles the conflicts in which both sides cancelled a document. Candidates are taken one after
 * another, each in its own write, so a failure is recorded and the rest still get their turn.
 * Other conflicts are passed over and count neither as resolved nor as failed.
 */
import type { Database } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { createLogger } from '../../../diagnostics/index.ts';
import { runSyncMutationWrite } from '../../../sync/index.ts';
import { handledIdsOf } from '../cases/records.ts';
import type { AutoResolverResult } from '../cases/resolver-result.ts';
import { applyOrderAggregatePlan } from '../side-effects/index.ts';
import {
  isDocumentTerminalCancelCandidate,
  normalizeDocumentTerminalCancelConflict,
  planTerminalCancelAcceptRollback,
} from './accept.ts';

const log = createLogger('DocumentTerminalCancel');

/** Takes the server's cancellations in place of those that were written here. Each is stored by itself. */
export async function resolveDocumentTerminalCancelConflicts(
  database: Database,
  conflicts: readonly SyncConflict[],
): Promise<AutoResolverResult> {
  const errors: string[] = [];
  const resolved: SyncConflict[] = [];
  for (const conflict of conflicts.filter(isDocumentTerminalCancelCandidate)) {
    try {
      await acceptDocumentTerminalCancelConflict(database, conflict);
      // Reached once the write has finished, so a conflict whose write throws isn't reported as
      // handled. Of three candidates with one failure, two are resolved and one failed.
      resolved.push(conflict);
    } catch (error) {
      errors.push(error instanceof Error ? error.message : String(error));
      log.error('[AUTO-RESOLVE] Document terminal cancel auto-resolve failed', error);
    }
  }
  return {
    resolved: resolved.length,
    failed: errors.length,
    errors,
    handledConflictIds: resolved.flatMap(handledIdsOf),
  };
}

function acceptDocumentTerminalCancelConflict(database: Database, conflict: SyncConflict): Promise<void> {
  // The rows are read, planned and changed within one write, so the plan rests on the state that
  // it is applied to.
  return runSyncMutationWrite(database, () => {
    const found = normalizeDocumentTerminalCancelConflict(database, conflict);
    // Throwing before the plan is applied makes the conflict count as failed, with its rows
    // unchanged.
    if (!found) throw new Error('terminal cancel conflict could not be normalized');
    applyOrderAggregatePlan(database, planTerminalCancelAcceptRollback(database, found));
  });
}
