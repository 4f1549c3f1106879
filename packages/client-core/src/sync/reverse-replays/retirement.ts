import type { Database, Model } from '@marwinto/object-store';
import { planAppendOnlyOrphanConvergence } from '../event-chains/index.ts';
import {
  applyDbMutationPlanWithConflictRecording,
  type DbMutationPlan,
  mergeDbMutationPlans,
  rollbackPlanHasWork,
  runSyncMutationWrite,
} from '../mutation-plan/index.ts';

/** Leaves one row of each reversal. Rows that the server has are hidden here and stay there. */
export async function retireDuplicates(database: Database, rows: readonly Model[]): Promise<number> {
  const duplicates = [...new Set(rows)];
  const plan = mergeDbMutationPlans(...duplicates.map(planRetirement));
  if (!rollbackPlanHasWork(plan)) return 0;
  await runSyncMutationWrite(database, () => applyDbMutationPlanWithConflictRecording(database, plan));
  return duplicates.length;
}

function planRetirement(row: Model): DbMutationPlan {
  const { name } = row.collection.table;
  return planAppendOnlyOrphanConvergence(
    [row],
    `${name}:financial-reverse-orphan`,
    '[FinancialReverseDedup]',
  );
}
