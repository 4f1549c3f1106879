/*
 * Merges rows that clash on a unique value and then, in the push phase, clears the pending changes
 * of those still marked as updated. Conflicts of other types are left out at the start. A merge
 * that falls short throws before the second step, so no local change is given up on a half-done
 * merge.
 */
import type { Database } from '@marwinto/object-store';
import type { UniqueConstraintMerge } from '@marwinto/shared/sync';
import { type ConflictPhase, emptyDbMutationPlan } from '../../sync/index.ts';
import { giveUpLocalWork } from '../give-up/index.ts';
import type { PendingIntent } from '../intents/index.ts';
import { handleMergeConflicts, keepKnownPartnersApart } from '../unique-merge/index.ts';
import { ActionFailure } from './handled.ts';

const TAKEN = '名称或号码已被其他记录使用，本次修改未上传';

export async function mergeLwwTwins(
  database: Database,
  { conflicts }: PendingIntent,
  phase: ConflictPhase,
): Promise<void> {
  const twins = conflicts.filter(
    (conflict): conflict is UniqueConstraintMerge => conflict.type === 'unique_constraint_merge',
  );
  const merges = await keepKnownPartnersApart(database, twins);
  const { merged, errors } = await handleMergeConflicts(database, merges);
  // The count is held against the list from keepKnownPartnersApart, not against twins. With two
  // entries, merged 2 passes and 1 throws; an empty list passes because 0 < 0 is false.
  if (errors.length > 0 || merged < merges.length) {
    const messages = errors.length > 0 ? errors : ['lww merge did not handle conflict'];
    throw new ActionFailure('lww_merge_failed', ...messages);
  }
  // After a pull the push follows, whose refusal brings the server's copy.
  if (phase === 'push') await settleSurvivingTwins(database, merges);
}

/** Gives up the changes of known rows that took another row's unique value: they would be refused again and again. */
async function settleSurvivingTwins(
  database: Database,
  merges: readonly UniqueConstraintMerge[],
): Promise<void> {
  await giveUpLocalWork(database, { reason: 'unique_value_taken', message: TAKEN }, () => {
    const twins = merges.flatMap(
      ({ table, localId }) => database.collectionNamed(table).findOptional(localId) ?? [],
    );
    // Rows that are gone were dropped by the flatMap, and rows in another status keep it.
    const pending = twins.filter(({ raw }) => raw._status === 'updated');
    return { ...emptyDbMutationPlan(), syncStatusRestores: pending.map((record) => ({ record })) };
  });
}
