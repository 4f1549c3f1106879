/*
 * Retires a list of reversal rows with one merged mutation plan. Each row gets a plan of its own,
 * the plans are merged, and the result is applied inside one sync write together with the notices
 * for the user. The notices are built from the rows before the plan is applied, so they show the
 * state in which the rows were found.
 */
import type { Database, Model } from '@marwinto/object-store';
import { FINANCIAL_REVERSE_HEADER_TABLES, VOIDED_TWICE } from '@marwinto/shared/documents';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { planAppendOnlyOrphanConvergence } from '../event-chains/index.ts';
import {
  applyDbMutationPlanWithConflictRecording,
  type DbMutationPlan,
  mergeDbMutationPlans,
  rollbackPlanHasWork,
  runSyncMutationWrite,
} from '../mutation-plan/index.ts';
import { type NewSyncNotice, noticeOfRow, writeWithSyncNotices } from '../notices/index.ts';
import { reversedNumbersOf } from './duplicates.ts';

const MANUAL_VOIDS: ReadonlySet<string> = new Set([
  REFERENCE_TYPES.MANUAL_RECEIPT_CANCELLATION,
  REFERENCE_TYPES.MANUAL_PAYMENT_CANCELLATION,
]);

/** Removes duplicate reversals. Those that the server has are only hidden on this device. */
export async function retireDuplicates(database: Database, rows: readonly Model[]): Promise<number> {
  // The set compares objects and not ids. It drops a row that the caller lists twice, and its size
  // is the number returned.
  const duplicates = [...new Set(rows)];
  const plan = mergeDbMutationPlans(...duplicates.map(planRetirement));
  // Without work nothing is written, no notice appears and the count is 0, even when rows were
  // given.
  if (!rollbackPlanHasWork(plan)) return 0;
  const notices = duplicates.filter(isOwnVoid).map(noticeOfVoid);
  await runSyncMutationWrite(database, () =>
    writeWithSyncNotices(database, notices, () => applyDbMutationPlanWithConflictRecording(database, plan)),
  );
  return duplicates.length;
}

/** Whether the user of this till has voided the document: he may have paid its money back to the customer already. */
function isOwnVoid({ collection, raw }: Model): boolean {
  const { name: table } = collection.table;
  // Expenses need no look at `reference_type`; other tables count only with one of the manual
  // types.
  const isByUser = table === 'expenses' || MANUAL_VOIDS.has(String(raw.reference_type));
  return FINANCIAL_REVERSE_HEADER_TABLES.has(table) && isByUser && raw._status === 'created';
}

function noticeOfVoid({ collection, raw }: Model): NewSyncNotice {
  const { name: table } = collection.table;
  // The notice shows the number of the reversed document instead of that of the reversal, or null
  // when no alias remains.
  const billNo = reversedNumbersOf(table, String(raw.bill_no)).at(-1) ?? null;
  return noticeOfRow(table, { ...raw, bill_no: billNo }, VOIDED_TWICE);
}

function planRetirement(row: Model): DbMutationPlan {
  const { name } = row.collection.table;
  return planAppendOnlyOrphanConvergence(
    [row],
    `${name}:financial-reverse-orphan`,
    '[FinancialReverseDedup]',
  );
}
