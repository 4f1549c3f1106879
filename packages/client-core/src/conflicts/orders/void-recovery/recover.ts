/*
 * Turns refusals around the void of a sale into local rollbacks, and hands back the conflicts that
 * it doesn't know. Each conflict is first matched by table and reason to a planning function,
 * which is kept with its tenant and bill number. The recoveries then run one after another, and
 * each builds its plan from the rows as they are at that time. Refused exchanges go through the
 * give-up path, while voids and automatic reversals are removed in a write that also leaves a
 * notice. Every recovery that runs is recorded as a diagnostic, whether it succeeds or fails.
 */
import { type Database, eq, type Model } from '@marwinto/object-store';
import { isDocumentTerminalCancelled, SALES_VOID_CONFLICT_REASONS } from '@marwinto/shared/documents';
import { type RejectedMutation, readSyncRecordField, type SyncConflict } from '@marwinto/shared/sync';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { recordSessionDiagnostic } from '../../../diagnostics/index.ts';
import {
  findLatestSettledDocument,
  isSettledTable,
  loadExclusiveReceiptSourcesForSale,
  loadReceiptAllocationHistory,
} from '../../../reads/index.ts';
import {
  applyDbMutationPlanWithConflictRecording,
  type DbMutationPlan,
  emptyDbMutationPlan,
  mergeDbMutationPlans,
  noticeOfRow,
  runSyncMutationWrite,
  writeWithSyncNotices,
} from '../../../sync/index.ts';
import { giveUpLocalWork } from '../../give-up/index.ts';
import type { UnsyncedOrderAggregate } from '../aggregate/index.ts';
import { entityKeyValueOf, tenantIdOf } from '../cases/records.ts';
import { planOrderKeysServerWinsRollback } from '../rollback/index.ts';
import {
  collectUnsyncedOrderAggregate,
  fetchUnsyncedRecords,
  planDestroyCreatedCancelSideEffects,
} from '../side-effects/index.ts';
import { rejectedSalesCancelEventPlan } from './void-plan.ts';

/** A refusal that the void of a sale, or an exchange of its goods, has met. */
interface Recovery {
  readonly conflict: RejectedMutation;
  readonly tenantId: string;
  readonly billNo: string;
  /**
   * The function also serves as the kind of the recovery: it is compared by identity to tell
   * reversals from the rest.
   */
  readonly plan: (database: Database, recovery: Recovery) => DbMutationPlan;
}

const AUTO_REVERSAL_TABLES = ['receipts', 'partner_ar_flows'] as const;

const LINKED_EXCHANGE_CONFLICT_REASONS: ReadonlySet<unknown> = new Set([
  SALES_VOID_CONFLICT_REASONS.unusableSale,
  SALES_VOID_CONFLICT_REASONS.exchangeCustomerMismatch,
  SALES_VOID_CONFLICT_REASONS.exchangeReturnQtyExceeded,
  SALES_VOID_CONFLICT_REASONS.exchangeOriginalDetailInvalid,
]);

/** Takes back the voids and exchanges that the server can't accept. Answers the conflicts of other kinds. */
export async function recoverSalesReturnVoidConflicts(
  database: Database,
  conflicts: readonly SyncConflict[],
): Promise<SyncConflict[]> {
  const recoveries = conflicts.map(recoveryOf);
  // One conflict of any other kind makes this false, even one that has no recovery. A reversal
  // alone is recovered at once; a reversal together with a refused void waits, and only the void
  // is recovered.
  const isAboutReversals = recoveries.every((recovery) => recovery?.plan === planAutoReversal);
  for (const recovery of recoveries) {
    // A reversal may have been refused because of another refusal, so it waits for the next answer.
    if (recovery && (isAboutReversals || recovery.plan !== planAutoReversal))
      await recover(database, recovery);
  }
  // A reversal that waits has a recovery too, so it is left out of the answer like those that were
  // carried out.
  return conflicts.filter((_, index) => !recoveries[index]);
}

function recoveryOf(conflict: SyncConflict): Recovery | undefined {
  if (conflict.type !== 'rejected_mutation') return undefined;
  const plan = planOf(conflict);
  const tenantId = tenantIdOf(conflict.localRecord);
  const billNo = entityKeyValueOf(conflict);
  // A reversal is looked up by record id and tenant, so it can do without a bill number. The other
  // plans collect their rows by bill number and need one.
  const isComplete = tenantId !== '' && (billNo !== '' || plan === planAutoReversal);
  return plan && isComplete ? { conflict, tenantId, billNo, plan } : undefined;
}

function planOf({ table, context }: RejectedMutation): Recovery['plan'] | undefined {
  const reason = context?.reason;
  if (table === 'sales_orders' && reason === SALES_VOID_CONFLICT_REASONS.activeExchange) {
    return planVoidRemoval;
  }
  if (table === 'sales_exchanges' && LINKED_EXCHANGE_CONFLICT_REASONS.has(reason)) return planExchangeRemoval;
  const isAutoReversal = AUTO_REVERSAL_TABLES.some((name) => name === table);
  return isAutoReversal && reason === SALES_VOID_CONFLICT_REASONS.invalidAutoReceipt
    ? planAutoReversal
    : undefined;
}

async function recover(database: Database, recovery: Recovery): Promise<void> {
  const { conflict, billNo } = recovery;
  const { table, recordId, context, message = '服务器未接受此操作，本机已撤回' } = conflict;
  const reason = context?.reason;
  // The plan isn't made here but when the callee asks for it, because an earlier recovery may have
  // removed some of the same rows.
  const makePlan = () => recovery.plan(database, recovery);
  try {
    // An exchange is lost as a whole, so the server keeps a copy of it.
    const removed =
      table === 'sales_exchanges'
        ? (await giveUpLocalWork(database, { reason: String(reason), message }, makePlan)).destroyRecords
            .length
        : await removeRefused(database, conflict, message, makePlan);
    recordSessionDiagnostic('sync.sales_void_conflict.recovered', {
      billNo: billNo || readSyncRecordField(context, 'salesBillNo'),
      sourceBillNo: context?.sourceBillNo,
      reason,
      recordId,
      removed,
    });
  } catch (error) {
    // The error is thrown on after it is recorded, so the recoveries that come later in the list
    // don't run.
    recordSessionDiagnostic('sync.sales_void_conflict.recovery_failed', { billNo, reason, recordId });
    throw error;
  }
}

/** Removes the refused rows, and returns how many there were. */
async function removeRefused(
  database: Database,
  { table, recordId }: RejectedMutation,
  message: string,
  makePlan: () => DbMutationPlan,
): Promise<number> {
  // Planning and applying share one write, so the plan is applied to the rows that it was made
  // from.
  return runSyncMutationWrite(database, () => {
    const plan = makePlan();
    // Nothing is found when the row is gone already, or when a reversal is kept as a manual one,
    // since that plan only updates fields. Then there is no notice and the count is 0.
    const refused = plan.destroyRecords.find(({ id }) => id === recordId);
    // A flow needs no notice of its own, because that of its receipt says the same.
    const notices = refused && table !== 'partner_ar_flows' ? [noticeOfRow(table, refused.raw, message)] : [];
    writeWithSyncNotices(database, notices, () => applyDbMutationPlanWithConflictRecording(database, plan));
    return plan.destroyRecords.length;
  });
}

/**
 * Takes back a reversal that the void of a sale wrote for a receipt of the sale, when the sale is in force again. When
 * the server only doesn't know what the receipt has paid, the reversal stays as one made by hand: the customer has his
 * money back.
 */
function planAutoReversal(
  database: Database,
  { conflict: { table, recordId, context }, tenantId }: Recovery,
): DbMutationPlan {
  // A row that is synced, or is no automatic reversal any more, is filtered out. Both branches
  // below then give a plan that changes nothing.
  const rows = database
    .collectionNamed(table)
    .query(eq('id', recordId), eq('tenant_id', tenantId))
    .models()
    .filter(isPendingAutoReversal);
  const sources = rows.map(({ raw }) => String(raw.reference_no));
  // A sale named by the server is enough to drop the reversal. Otherwise the local allocation
  // history of the receipts has to show a bill that is still in force.
  if (context?.salesBillNo || hasPaidBillInForce(database, tenantId, sources)) {
    return { ...emptyDbMutationPlan(), destroyRecords: rows };
  }
  // With this type the row no longer passes isPendingAutoReversal, so a later removal of the void
  // leaves it alone.
  const assignments = { referenceType: REFERENCE_TYPES.MANUAL_RECEIPT_CANCELLATION };
  return { ...emptyDbMutationPlan(), fieldUpdates: rows.map((record) => ({ record, assignments })) };
}

function hasPaidBillInForce(database: Database, tenantId: string, sources: readonly string[]): boolean {
  // One bill in force is enough. If a receipt has paid two bills and one of them is cancelled, the
  // answer is still true. A bill that isn't found here counts as not in force.
  return loadReceiptAllocationHistory(database, tenantId, sources).some(
    ({ order_table: table, order_bill_no: billNo }) => {
      const bill = isSettledTable(table) && findLatestSettledDocument(database, table, { tenantId, billNo });
      return bill && !isDocumentTerminalCancelled(bill);
    },
  );
}

/**
 * Only rows that were created here and never synced match. Reversals that the server already has
 * are never destroyed by these plans.
 */
function isPendingAutoReversal({ raw }: Model): boolean {
  return raw.reference_type === REFERENCE_TYPES.AUTO_RECEIPT_CANCELLATION && raw._status === 'created';
}

function planExchangeRemoval(
  database: Database,
  { conflict: { recordId }, billNo, tenantId }: Recovery,
): DbMutationPlan {
  const aggregate = collectUnsyncedOrderAggregate(database, billNo, 'sales_exchanges', tenantId);
  // An empty plan lets the recovery finish with 0 rows removed, where a second refusal of the same
  // exchange would otherwise fail.
  if (!isPending(aggregate, recordId)) return emptyDbMutationPlan();
  return planOrderKeysServerWinsRollback(database, [{ orderTable: 'sales_exchanges', billNo, tenantId }]);
}

function planVoidRemoval(
  database: Database,
  { conflict: { recordId }, billNo, tenantId }: Recovery,
): DbMutationPlan {
  const aggregate = collectUnsyncedOrderAggregate(database, billNo, 'sales_orders', tenantId);
  if (!isPending(aggregate, recordId)) return emptyDbMutationPlan();
  const ofVoid = rejectedSalesCancelEventPlan(aggregate, recordId);
  // The header is known to be pending at this point, so null can only mean that its event is no
  // cancellation. Throwing inside the write keeps the reversals and side effects from being
  // removed without their void.
  if (!ofVoid) throw new Error('被拒销售作废缺少本地作废事件');
  // The reversals name the receipt that they reverse in reference_no. Each source is looked up in
  // both tables, so two sources take four lookups, and rows made by hand are filtered out.
  const reversals = loadExclusiveReceiptSourcesForSale(database, tenantId, billNo).flatMap((source) =>
    AUTO_REVERSAL_TABLES.flatMap((table) =>
      fetchUnsyncedRecords(database, table, 'reference_no', source, tenantId).filter(isPendingAutoReversal),
    ),
  );
  // The void, its side effects and its reversals go in one plan, so that no reversal stays behind
  // for a sale that is in force again.
  return mergeDbMutationPlans(
    ofVoid,
    planDestroyCreatedCancelSideEffects(database, {
      orderTable: 'sales_orders',
      tenantId,
      billNo,
      errorPrefix: '[SalesVoidRecovery]',
    }),
    { ...emptyDbMutationPlan(), destroyRecords: reversals },
  );
}

/** The row may be gone already, together with another one that was refused. */
function isPending({ headerRecords }: UnsyncedOrderAggregate, recordId: string): boolean {
  return headerRecords.some(({ id }) => id === recordId);
}
