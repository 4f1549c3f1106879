/*
 * Undoes local changes that the server has refused: creates, deletes and updates, with a rollback
 * of its own for products. Each path picks the rejections it can deal with, restores or discards
 * the local rows, and then leaves notices for the user or hands over to a routine that gives up
 * local work. Paths that restore rows check the result before they tell the user, except for order
 * intents, where the clean-up's outcome is returned. An undefined result means that the whole
 * intent is settled.
 */
import type { Database } from '@marwinto/object-store';
import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import { OPENING_BALANCE_ADJUSTMENT, OPENING_BALANCE_RESOURCE } from '@marwinto/shared/finance';
import type { RejectedMutation } from '@marwinto/shared/sync';
import { PartnerArFlow } from '../../database/index.ts';
import {
  addSyncNotices,
  buildConflictKey,
  type NewSyncNotice,
  noticeOfAdjustment,
  type RestoreResult,
  resolveRejectedOpeningBalanceAdjustment,
  restoreRejectedDeletes,
  restoreRejectedUpdatesFromServer,
  type ServerSnapshot,
} from '../../sync/index.ts';
import {
  applyScopedServerWins,
  FATAL_SCOPED_SERVER_WINS,
  type IntentOutcome,
  serverMessageOf,
} from '../escalation/index.ts';
import { giveUpLocalWork, noticeOfRecord } from '../give-up/index.ts';
import { isOrderIntentKind, type PendingIntent } from '../intents/index.ts';
import { planRefusedProductRollback } from '../products/identity-merge/index.ts';
import { ActionFailure } from './handled.ts';

const REFUSED = '服务器未接受此次修改，已恢复为服务器上的内容';

function rejectionsOf(
  { conflicts }: PendingIntent,
  operation?: RejectedMutation['operation'],
): RejectedMutation[] {
  return conflicts.filter(
    (conflict): conflict is RejectedMutation =>
      conflict.type === 'rejected_mutation' && (!operation || conflict.operation === operation),
  );
}

export async function discardRejectedCreate(
  database: Database,
  intent: PendingIntent,
): Promise<IntentOutcome | undefined> {
  const adjustments = rejectionsOf(intent).filter(isOpeningBalanceAdjustment);
  // Without an opening balance adjustment there is nothing to treat with care, so the general
  // clean-up takes the intent and its outcome goes back to the caller.
  if (adjustments.length === 0) return applyScopedServerWins(database, intent, FATAL_SCOPED_SERVER_WINS);
  for (const conflict of adjustments) {
    // Built before the next call because the notice is made from the local flow row as it stands
    // now. It is stored after that call, so a throw leaves no notice behind.
    const notices = noticesOfAdjustment(database, conflict);
    await resolveRejectedOpeningBalanceAdjustment(database, conflict);
    addSyncNotices(database, notices);
  }
  return undefined;
}

/**
 * One sign is enough. The two codes are recognised even when the rejection carries no local
 * record, and the record's own fields are recognised under any other code.
 */
function isOpeningBalanceAdjustment({ code, localRecord }: RejectedMutation): boolean {
  return (
    code === SYNC_ERROR_CODES.OPENING_BALANCE_STALE ||
    code === SYNC_ERROR_CODES.OPENING_BALANCE_INVALID ||
    localRecord?.referenceType === OPENING_BALANCE_ADJUSTMENT ||
    localRecord?.resourceType === OPENING_BALANCE_RESOURCE
  );
}

/** The notices of adjustments that are lost. None is lost when the server has it in another form. */
function noticesOfAdjustment(
  database: Database,
  { table, recordId, localRecord, serverRecord, message }: RejectedMutation,
): NewSyncNotice[] {
  // The log that gives the reason of an adjustment takes it along when it is refused.
  const flowId = table === 'operation_logs' ? String(localRecord?.resourceId) : recordId;
  const flow = database.collection(PartnerArFlow).findRow(flowId);
  return flow && !serverRecord ? [noticeOfAdjustment(database, flow, message)] : [];
}

export async function restoreRejectedDeleteMutation(
  database: Database,
  intent: PendingIntent,
): Promise<void> {
  const rejections = rejectionsOf(intent, 'delete');
  if (rejections.length === 0) {
    throw new ActionFailure(
      'rejected_delete_restore_failed',
      'rejected delete intent did not include delete mutations',
    );
  }
  // Only the server's copy still has the name or number that a deletion has cleared.
  const { copied = [], bare = [] } = Object.groupBy(rejections, ({ serverRecord }) =>
    serverRecord ? 'copied' : 'bare',
  );
  // The restore call wants ids by table: rows a and b of table t with row c of table u become { t:
  // [a, b], u: [c] }.
  const byTable = Map.groupBy(bare, ({ table }) => table);
  const ids = Object.fromEntries(
    Array.from(byTable, ([table, ofTable]) => [table, ofTable.map(({ recordId }) => recordId)]),
  );
  // Both calls run, one after the other, before either result is checked. A failure reported for
  // the bare rows thus does not keep the copied ones from being restored.
  const results = [
    await restoreRejectedDeletes(database, ids),
    await restoreRejectedUpdatesFromServer(database, copied.map(snapshotOf)),
  ];
  for (const result of results) {
    assertRestored(result, 'rejected_delete_restore_failed', 'failed to restore rejected delete(s)');
  }
  tellOfRestoredRows(database, rejections);
}

export async function restoreRejectedUpdateMutation(
  database: Database,
  intent: PendingIntent,
): Promise<IntentOutcome | undefined> {
  const rejections = rejectionsOf(intent, 'update');
  if (isOrderIntentKind(intent.kind)) {
    // Later versions of the document are given up with the refused one, and a void with all that it had moved.
    const outcome = await applyScopedServerWins(database, intent, FATAL_SCOPED_SERVER_WINS);
    // Runs after the clean-up, so the server's rows are written last. The outcome returned is
    // still that of the clean-up.
    await restoreRejectedUpdatesFromServer(database, rejections.map(snapshotOf));
    return outcome;
  }
  const missing = rejections.filter(({ serverRecord }) => !serverRecord);
  // An empty list fails too. It would otherwise restore nothing and be reported as handled, for
  // instance when decideRejectedMutation found no operation and chose this action by default.
  if (rejections.length === 0 || missing.length > 0) {
    const keys = missing.map(buildConflictKey).join(', ');
    throw new ActionFailure(
      'rejected_update_requires_server_snapshot',
      `rejected update missing server snapshot: ${keys}`,
    );
  }
  const result = await restoreRejectedUpdatesFromServer(database, rejections.map(snapshotOf));
  assertRestored(result, 'rejected_update_restore_failed', 'failed to restore rejected update(s)');
  tellOfRestoredRows(database, rejections);
  return undefined;
}

function snapshotOf({ table, recordId, serverRecord }: RejectedMutation): ServerSnapshot {
  return { tableName: table, id: recordId, serverRecord };
}

/**
 * Names each failed row as table/id, so the message shows which ones remain.
 */
function assertRestored({ failures }: RestoreResult, reason: string, message: string): void {
  if (failures.length === 0) return;
  const rows = failures.map(({ tableName, id }) => `${tableName}/${id}`);
  throw new ActionFailure(reason, `${message}: ${rows.join(', ')}`);
}

function tellOfRestoredRows(database: Database, rejections: readonly RejectedMutation[]): void {
  // The default steps in for a rejection without a message. A row that cannot be found afterwards
  // gets no notice.
  const notices = rejections.flatMap(({ table, recordId, message = REFUSED }) => {
    const record = database.collectionNamed(table).findOptional(recordId);
    return record ? [noticeOfRecord(record, message)] : [];
  });
  addSyncNotices(database, notices);
}

/** Gives up all that was done to the product, and takes the prices and names that the server has. */
export async function rollbackRejectedProductUpdateMutation(
  database: Database,
  { dirtyScope, conflicts }: PendingIntent,
): Promise<void> {
  const reason = 'rejected_product_rollback_failed';
  // Also narrows the type: the business id is read from the product form of the scope.
  if (dirtyScope.kind !== 'product') {
    throw new ActionFailure(reason, 'product rejected update intent missing product dirty scope');
  }
  // An id of blanks trims to an empty string and is refused here, before it can be used to select
  // rows for the rollback.
  const businessId = dirtyScope.localBusinessId.trim();
  if (!businessId) throw new ActionFailure(reason, 'product rejected update intent missing business id');
  const cause = {
    reason: 'rejected_product_update_rollback',
    message: serverMessageOf(conflicts) ?? REFUSED,
  };
  const { tenantId } = dirtyScope;
  // The plan is passed as a function, so it is worked out when giveUpLocalWork calls it and not
  // beforehand.
  await giveUpLocalWork(database, cause, () =>
    planRefusedProductRollback(database, { businessId, tenantId }, conflicts),
  );
}
