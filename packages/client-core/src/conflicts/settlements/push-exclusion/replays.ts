/*
 * Turns the server's answers about allocations that it skipped in a push into lists of rejected
 * ids. Duplicates are also removed from the local store, while rows without an anchor are only
 * logged and stay pending. Both paths pick their replays by reason and table through the same
 * helper.
 */
import type { Database } from '@marwinto/object-store';
import type { IdempotentReplay } from '@marwinto/shared/sync';
import { createLogger } from '../../../diagnostics/index.ts';
import {
  applyDbMutationPlanWithConflictRecording,
  planAppendOnlyOrphanConvergence,
  type RejectedIds,
  rollbackPlanHasWork,
  runSyncMutationWrite,
} from '../../../sync/index.ts';

const TABLE = 'settlement_allocations';

const dedupLog = createLogger('SettlementAllocationDedup');
const anchorLog = createLogger('SettlementAllocationAnchor');

/** The server had the allocations already, from another device: its rows stay, and those of this device go. */
export async function convergeDuplicateSettlementAllocationReplays(
  database: Database,
  replays: readonly IdempotentReplay[],
): Promise<RejectedIds> {
  // Where both ids are equal, the server's row is this very row, so it must not be removed as a
  // duplicate.
  const skippedIds = skippedIdsOf(
    replays.filter(({ canonicalRecordId, skippedRecordId }) => canonicalRecordId !== skippedRecordId),
    'duplicate_settlement_allocation',
  );
  const removed = await runSyncMutationWrite(database, () => {
    // An id without a local row is passed over, so a repeated answer does no harm.
    const rows = skippedIds.flatMap((id) => database.collectionNamed(TABLE).findOptional(id) ?? []);
    const plan = planAppendOnlyOrphanConvergence(rows, `${TABLE}:duplicate`, '[SettlementAllocationDedup]');
    if (rollbackPlanHasWork(plan)) applyDbMutationPlanWithConflictRecording(database, plan);
    return plan.destroyRecords.length;
  });
  if (removed > 0) {
    dedupLog.info('[DEDUP] Removed duplicate settlement allocation rows after push replay', { removed });
  }
  // All skipped ids are reported, including those for which no row was found to remove.
  return toRejectedIds(skippedIds);
}

/** The server doesn't have the documents yet: the allocations wait for the next synchronisation. */
export function convergeUnanchoredSettlementAllocationReplays(
  _database: Database,
  replays: readonly IdempotentReplay[],
): RejectedIds {
  const keptIds = skippedIdsOf(replays, 'missing_settlement_anchor');
  if (keptIds.length > 0) {
    anchorLog.warn('Ledger rows skipped by server anchor check; kept unsynced for next rebase', {
      kept: keptIds.length,
    });
  }
  return toRejectedIds(keptIds);
}

function skippedIdsOf(replays: readonly IdempotentReplay[], wanted: IdempotentReplay['reason']): string[] {
  const ids = replays
    .filter(({ reason, table }) => reason === wanted && table === TABLE)
    .map(({ skippedRecordId }) => skippedRecordId?.trim() ?? '');
  // Blank ids go and repeated ones count once: a missing id and two answers for r1 give just r1.
  return [...new Set(ids)].filter(Boolean);
}

function toRejectedIds(ids: readonly string[]): RejectedIds {
  return ids.length > 0 ? { [TABLE]: ids } : {};
}
