import type { Database } from '@marwinto/object-store';
import type { IdempotentReplay, SyncChangeSet } from '@marwinto/shared/sync';
import { mergeRejectedIds, type RejectedIds } from '../helpers/index.ts';
import type { ConflictResolver, ReplayConverger } from '../manager/conflict-resolver.ts';
import { runSyncMutationRun } from '../mutation-plan/index.ts';
import { convergeDuplicateFinancialReverseReplays } from '../reverse-replays/index.ts';

/** The functions that make the local rows agree with those that the server had already, by the server's reason. */
function convergersOf(
  resolver: ConflictResolver | undefined,
): readonly (readonly [reason: string, converge: ReplayConverger | undefined])[] {
  return [
    ['duplicate_terminal_cancel', resolver?.convergeDuplicateTerminalCancelReplays],
    ['duplicate_financial_reverse', convergeDuplicateFinancialReverseReplays],
    ['duplicate_settlement_allocation', resolver?.convergeDuplicateSettlementAllocationReplays],
    ['missing_settlement_anchor', resolver?.convergeUnanchoredSettlementAllocationReplays],
  ];
}

/** Answers the rows that must not count as synchronised. Replays of unknown reasons are ignored. */
export async function convergeIdempotentReplays(
  database: Database,
  replays: readonly IdempotentReplay[],
  requestChanges: SyncChangeSet,
  resolver?: ConflictResolver,
): Promise<RejectedIds> {
  const byReason = Map.groupBy(replays.filter(needsConvergence), ({ reason }) => reason);
  if (byReason.size === 0) return {};
  return runSyncMutationRun(database, async () => {
    const rejected = await Promise.all(
      convergersOf(resolver).map(([reason, converge]) => {
        const ofReason = byReason.get(reason);
        if (!ofReason) return undefined;
        if (!converge) throw new Error(`Nobody is there to settle rows skipped for ${reason}`);
        return converge(database, ofReason, requestChanges);
      }),
    );
    return mergeRejectedIds(...rejected);
  });
}

/** A void that the server has from an earlier attempt of the same push needs no convergence. */
function needsConvergence({ reason, canonicalRecordId, skippedRecordId }: IdempotentReplay): boolean {
  const kept = canonicalRecordId?.trim();
  return reason !== 'duplicate_terminal_cancel' || !kept || kept !== skippedRecordId?.trim();
}
