import type { AnyRow, Database, Model } from '@marwinto/object-store';
import {
  applyDbMutationPlanWithConflictRecording,
  archiveRecordsBeforeDestructiveCleanup,
  collectArchiveRecordsFromMutationPlan,
  type DbMutationPlan,
  rollbackPlanHasWork,
  runSyncMutationWrite,
  writeWithSyncNotices,
} from '../../sync/index.ts';
import { noticesOfPlan } from './notices.ts';

export interface GivingUp {
  /** A short reason for the archive. */
  readonly reason: string;
  /** The server's message, for the user to read. */
  readonly message?: string | undefined;
}

/**
 * Applies a plan that gives up local work: the server keeps a copy first, and the user is told. The counter goes on
 * selling during the upload, so the plan is made anew before it is applied, and only rows that were kept are given up.
 */
export async function giveUpLocalWork(
  database: Database,
  { reason, message }: GivingUp,
  makePlan: () => DbMutationPlan,
): Promise<DbMutationPlan> {
  for (;;) {
    const records = collectArchiveRecordsFromMutationPlan(makePlan());
    const kept = new Map(records.map((record) => [record, record.raw]));
    const archive = await archiveRecordsBeforeDestructiveCleanup({ records, reason });
    const applied = await runSyncMutationWrite(database, () => {
      const plan = makePlan();
      if (!collectArchiveRecordsFromMutationPlan(plan).every((record) => isKept(record, kept))) return null;
      if (rollbackPlanHasWork(plan)) {
        writeWithSyncNotices(database, noticesOfPlan(plan, message, archive?.archiveId), () =>
          applyDbMutationPlanWithConflictRecording(database, plan),
        );
      }
      return plan;
    });
    if (applied) return applied;
  }
}

function isKept(record: Model, kept: ReadonlyMap<Model, Readonly<AnyRow>>): boolean {
  const row = kept.get(record);
  return row !== undefined && record.collection.sql.isSame(row, record.raw);
}
