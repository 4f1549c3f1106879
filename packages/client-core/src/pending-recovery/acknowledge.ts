import type { Database } from '@marwinto/object-store';
import type { CatalogScope, SettledRetailCheckout } from '@marwinto/shared/bridge';
import { markCommandAttemptCommittedByBillNo, type OnlineTradeCommandClient } from '../trading/index.ts';
import { commandActionOf, toCashierScope } from './pending-trades.ts';
import { requestIdFor } from './recover.ts';

/** A trade with a known outcome. One that succeeded is no longer stored, so only its operation may be known. */
export type AcknowledgedRetail = Partial<SettledRetailCheckout> & Pick<SettledRetailCheckout, 'operationId'>;

/** Undefined while the outcome of the trade is open. */
export async function acknowledgeRetailPendingWithAttempt(
  database: Database,
  onlineTrade: Pick<OnlineTradeCommandClient, 'acknowledge'>,
  scope: CatalogScope,
  operationId: string,
): Promise<AcknowledgedRetail | undefined> {
  const trade = await onlineTrade.acknowledge(toCashierScope(scope), operationId);
  if (!trade.acknowledged) return undefined;
  const { table, clientRequestId } = trade;
  const attempt =
    trade.billNo || clientRequestId
      ? await markCommandAttemptCommittedByBillNo(database, scope, trade.billNo ?? '', {
          clientRequestId,
          action: commandActionOf(table),
        })
      : undefined;
  const billNo = attempt?.billNo ?? trade.billNo;
  const requestId = clientRequestId ?? requestIdFor(table, attempt);
  return {
    operationId,
    ...(table && { table }),
    ...(billNo && { billNo }),
    ...(requestId && { clientRequestId: requestId }),
  };
}
