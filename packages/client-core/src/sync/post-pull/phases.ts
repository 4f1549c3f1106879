import type { Database } from '@marwinto/object-store';
import { createLogger } from '../../diagnostics/index.ts';
import type { ConflictResolver } from '../manager/conflict-resolver.ts';
import type { DidPullContext } from '../manager/engine.ts';
import { FinancialReverseDedup } from '../reverse-replays/index.ts';
import { drainLegacyConflictDrafts } from './drafts.ts';
import { discardPendingInventoryChecksWithSnapshotDrift } from './inventory-checks.ts';

export interface PostPullPhaseContext {
  readonly pullResult: DidPullContext;
  readonly conflictResolver?: ConflictResolver | undefined;
}

type FailurePolicy = 'block_push' | 'continue';

export interface PostPullPhase {
  readonly id: string;
  readonly onFailure: FailurePolicy;
  readonly run: (database: Database, context: PostPullPhaseContext) => unknown;
}

export interface PostPullPhaseResult {
  readonly id: string;
  readonly ok: boolean;
  readonly onFailure: FailurePolicy;
  readonly error?: string;
}

const log = createLogger('PostPullConvergence');

/** The repairs of what pulled rows have made wrong here, in the order in which they run before a push. */
export const POST_PULL_PHASES: readonly PostPullPhase[] = [
  {
    id: 'settlement_ledger_rebase',
    onFailure: 'block_push',
    run: (database, { conflictResolver }) => conflictResolver?.rebaseOrphanSettlementLedgerRows(database),
  },
  { id: 'legacy_draft_drain', onFailure: 'continue', run: drainLegacyConflictDrafts },
  {
    id: 'inventory_check_snapshot_drift_discard',
    onFailure: 'block_push',
    run: discardPendingInventoryChecksWithSnapshotDrift,
  },
  {
    id: 'financial_dedup',
    onFailure: 'block_push',
    run: (database, { pullResult }) => FinancialReverseDedup.reconcileFromPull(database, pullResult),
  },
  {
    id: 'stocked_products',
    onFailure: 'continue',
    run: (database, { pullResult, conflictResolver }) =>
      conflictResolver?.followPulledStock(database, pullResult.changes),
  },
];

/** Runs all phases, even after a failed one. */
export async function runPostPullPhases(
  database: Database,
  context: PostPullPhaseContext,
  phases: readonly PostPullPhase[] = POST_PULL_PHASES,
): Promise<{ readonly phases: readonly PostPullPhaseResult[] }> {
  const results: PostPullPhaseResult[] = [];
  for (const { id, onFailure, run } of phases) {
    try {
      await run(database, context);
      results.push({ id, ok: true, onFailure });
    } catch (failure) {
      const error = failure instanceof Error ? failure.message : String(failure);
      log.error(`[PULL] Post-pull phase ${id} failed`, { onFailure, message: error });
      results.push({ id, ok: false, onFailure, error });
    }
  }
  return { phases: results };
}

/** The failure that keeps this device from pushing, if there is one. */
export function findBlockingPostPullFailure({
  phases,
}: {
  readonly phases: readonly PostPullPhaseResult[];
}): PostPullPhaseResult | undefined {
  return phases.find(({ ok, onFailure }) => !ok && onFailure === 'block_push');
}
