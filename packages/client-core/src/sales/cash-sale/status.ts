import type { Database } from '@marwinto/object-store';
import type { CatalogScope, SaleAttempt } from '@marwinto/shared/bridge';
import { findLatestHeaderByBillNo, SalesOrder } from '../../database/index.ts';
import { bringProjectionsUpToDate, type TradeProjections } from '../../projections/index.ts';
import {
  type IsExternallyPending,
  markCommandAttemptCommittedByBillNo,
  reconcileRejectedCommandAttemptByBillNo,
} from '../../trading/index.ts';
import { type Cashier, hideSale, readShownSale, showSale } from './shown-sale.ts';

export interface SaleAttemptStatus {
  readonly attempt?: SaleAttempt;
  /** The server has the sale. */
  readonly attemptSynced: boolean;
  readonly attemptCancelled: boolean;
}

const referenceTo = (clientRequestId: string) => ({ clientRequestId, action: 'createSale' }) as const;

/** The sale that the cashier's screen still shows, with its outcome. */
export async function readSaleAttemptStatus(
  database: Database,
  scope: CatalogScope,
  projections: TradeProjections,
): Promise<SaleAttemptStatus> {
  let attempt = readShownSale(database, scope);
  if (!attempt) return { attemptSynced: false, attemptCancelled: false };

  const { billNo, input } = attempt;
  if (!attempt.completed) {
    const reference = referenceTo(input.requestId);
    const completed = Boolean(await markCommandAttemptCommittedByBillNo(database, scope, billNo, reference));
    if (completed) await bringProjectionsUpToDate(projections, scope.tenantId);
    attempt = { ...attempt, completed };
  }
  const { tenantId, shopId, userId } = scope;
  const order = attempt.completed
    ? findLatestHeaderByBillNo(database, SalesOrder, { tenantId, billNo })
    : null;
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
  const attempt = readShownSale(database, scope);
  if (attempt?.input.requestId !== requestId) throw new Error('请先确认当前单据成交结果');
  const { billNo } = attempt;
  const reference = referenceTo(requestId);
  const booked = await markCommandAttemptCommittedByBillNo(database, scope, billNo, reference);
  hideSale(database, scope);
  if (!booked) {
    await reconcileRejectedCommandAttemptByBillNo(database, scope, billNo, isExternallyPending, reference);
  }
}

/** Shows a sale that the server has confirmed, unless the cashier has gone on to another customer. */
export function showConfirmedSale(database: Database, cashier: Cashier, requestId: string): void {
  if (!readShownSale(database, cashier)) showSale(database, cashier, requestId);
}
