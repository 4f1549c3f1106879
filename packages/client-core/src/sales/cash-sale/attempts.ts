/*
 * Follows a counter sale after its form was sent: what the screen shows of it, how the cashier
 * leaves it, and what an answer of the server does to it. The records live in `SaleAttemptStore`,
 * where a separate pointer names the active one. The functions here set `completed` only after
 * they have found the sales order in the database. An attempt that is still open may be forgotten
 * through `cleanupSaleAttemptIfUncommitted`; a completed one keeps its record.
 */
import type { Database } from '@marwinto/object-store';
import type { CatalogScope } from '@marwinto/shared/bridge';
import { findLatestHeaderByBillNo, SalesOrder } from '../../database/index.ts';
import type { IsExternallyPending } from '../../trading/index.ts';
import { type SaleAttemptRecord, SaleAttemptStore } from './attempt-store.ts';
import {
  bringProjectionsUpToDate,
  cleanupSaleAttemptIfUncommitted,
  findOwnSale,
  type SaleProjections,
} from './commit.ts';

export interface SaleAttemptStatus {
  /**
   * Missing when no attempt is active; both flags are false then.
   */
  readonly attempt?: SaleAttemptRecord;
  /** The server has the sale. */
  readonly attemptSynced: boolean;
  readonly attemptCancelled: boolean;
}

/** The sale that the cashier's screen still shows, and what became of it. */
export async function readSaleAttemptStatus(
  database: Database,
  scope: CatalogScope,
  runtime: SaleProjections,
): Promise<SaleAttemptStatus> {
  const store = new SaleAttemptStore(database, scope);
  const active = store.readActive();
  if (!active) return { attemptSynced: false, attemptCancelled: false };

  let { attempt } = active;
  // An interruption between booking and updating the record leaves `completed` false, so the
  // stored order decides. The projections come first: if they fail, the record stays open and the
  // next read tries again.
  if (!attempt.completed && findOwnSale(database, scope, attempt.billNo)) {
    await bringProjectionsUpToDate(runtime, scope.tenantId);
    attempt = { ...attempt, completed: true };
    store.save(active.key, attempt);
  }
  const { tenantId, shopId, userId } = scope;
  const order = attempt.completed
    ? findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo: attempt.billNo })
    : null;
  // Without an order this is false. Being synced is reported only for an order of this shop and
  // user; being cancelled does not depend on that.
  const isOwn = order?.shop_id === shopId && order.created_by === userId;
  return {
    attempt,
    attemptSynced: isOwn && order._status === 'synced',
    attemptCancelled: order?.event_type === 'cancelled',
  };
}

/** Lets the cashier go on to the next customer. A sale that was cut off and never booked is forgotten. */
export async function finishAttempt(
  database: Database,
  scope: CatalogScope,
  requestId: string,
  isExternallyPending?: IsExternallyPending,
): Promise<void> {
  const store = new SaleAttemptStore(database, scope);
  const active = store.readActive();
  // Also throws when no attempt is active, so leaving the same sale twice fails the second time.
  if (active?.attempt.input.requestId !== requestId) throw new Error('请先确认当前单据成交结果');
  const { key, attempt } = active;
  if (attempt.completed) {
    // Only the pointer goes. The record stays under its request key, where the same form can still
    // be matched to it.
    store.deactivate();
    return;
  }
  const { billNo } = attempt;
  const isBooked = findOwnSale(database, scope, billNo) !== null;
  // Saved before the pointer is removed. If the program stops in between, the next call finds a
  // completed attempt and has only to deactivate it.
  if (isBooked) store.save(key, { ...attempt, completed: true });
  // Comes before the cleanup, so the screen is free even if the cleanup fails or keeps the record.
  store.deactivate();
  if (!isBooked) {
    await cleanupSaleAttemptIfUncommitted(database, scope, key, billNo, isExternallyPending, requestId);
  }
}

/** Forgets a sale that the server has refused. Answers whether it did. */
export async function reconcileRejectedSaleAttemptByBillNo(
  database: Database,
  scope: CatalogScope,
  billNo: string,
  isExternallyPending?: IsExternallyPending,
  clientRequestId?: string,
): Promise<boolean> {
  const found = new SaleAttemptStore(database, scope).findForServerAnswer(billNo, clientRequestId);
  if (!found || found.attempt.completed) return false;
  const { key, attempt } = found;
  // Uses the number and request id of the record, because an attempt found by its request may
  // carry another number than the server named.
  return cleanupSaleAttemptIfUncommitted(
    database,
    scope,
    key,
    attempt.billNo,
    isExternallyPending,
    attempt.input.requestId,
  );
}

/** Notes that the server has booked a sale, once it is here. */
export async function markSaleAttemptCommittedByBillNo(
  database: Database,
  scope: CatalogScope,
  billNo: string,
  clientRequestId?: string,
): Promise<SaleAttemptRecord | undefined> {
  const store = new SaleAttemptStore(database, scope);
  const found = store.findForServerAnswer(billNo, clientRequestId);
  const { tenantId } = scope;
  // Until the order is stored here under the server's number, nothing is changed and the caller
  // gets undefined.
  if (!found || !findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo })) return undefined;
  const { key, attempt } = found;
  // Already noted under this number: returning here also keeps a sale that the cashier has left
  // from becoming active again.
  if (attempt.completed && attempt.billNo === billNo) return attempt;

  const completed = { ...attempt, billNo, completed: true };
  // The cashier may have gone on to another customer.
  store.save(key, completed, { isActive: !store.activeKey() });
  return completed;
}

/** Follows a sale that got another number. */
export function renumberSaleAttempt(
  database: Database,
  scope: Pick<CatalogScope, 'tenantId' | 'shopId'>,
  oldBillNo: string,
  newBillNo: string,
): void {
  // The bill index key has no user in it, and `renumber` takes the record's key from that index,
  // so the user given here ends up in no key.
  new SaleAttemptStore(database, { ...scope, userId: '' }).renumber(oldBillNo, newBillNo);
}
