import type { Database } from '@marwinto/object-store';
import type {
  CatalogScope,
  PendingRetailCheckout,
  RefusedRetailCheckout,
  RetailRecovery,
  SettledRetailCheckout,
} from '@marwinto/shared/bridge';
import { createLogger } from '../diagnostics/index.ts';
import { showConfirmedSale } from '../sales/index.ts';
import {
  type FailedTrade,
  type IsExternallyPending,
  markCommandAttemptCommittedByBillNo,
  type OnlineTradeCommandClient,
  type RecoveredTrade,
  reconcileRejectedCommandAttemptByBillNo,
} from '../trading/index.ts';
import {
  commandActionOf,
  listPendingRetailCheckouts,
  referenceOf,
  toCashierScope,
} from './pending-trades.ts';

export interface RetailPendingRecovery {
  readonly pendingList: readonly PendingRetailCheckout[];
  readonly recoveredRetail: RetailRecovery;
}

export interface RecoverRetailPendingOptions {
  /** Fetches the documents that the server has made. */
  readonly syncAfterRecover?: (() => Promise<unknown>) | undefined;
}

const log = createLogger('RetailRecovery');

/** Learns the outcome of the cashier's open trades from the server, and notes it in the attempts of their forms. */
export async function recoverRetailPendingWithAttempts(
  database: Database,
  onlineTrade: Pick<OnlineTradeCommandClient, 'recoverAll' | 'listPending'>,
  scope: CatalogScope,
  isExternallyPending: IsExternallyPending,
  { syncAfterRecover }: RecoverRetailPendingOptions = {},
): Promise<RetailPendingRecovery> {
  const report = await onlineTrade.recoverAll(toCashierScope(scope));
  const pendingList = onePerOperation(await listPendingRetailCheckouts(database, onlineTrade, scope));
  const trades = onePerOperation(report.confirmed);
  if (trades.length > 0) await syncAfterRecover?.();

  const confirmed: SettledRetailCheckout[] = [];
  for (const trade of trades) {
    const requestId = await settleConfirmed(database, scope, trade);
    const known = { ...trade, clientRequestId: trade.clientRequestId ?? requestId };
    confirmed.push(referenceOf(database, scope, known));
  }
  const rejected = onePerOperation(report.rejected);
  for (const trade of rejected) await settleRejected(database, scope, trade, isExternallyPending);
  const needsReview = onePerOperation(report.needsReview);
  const toRefused = (trade: FailedTrade): RefusedRetailCheckout => ({
    ...referenceOf(database, scope, trade),
    message: trade.message,
  });
  return {
    pendingList: pendingList.map((trade) => ({ ...trade, confirmed: false })),
    recoveredRetail: {
      confirmed,
      rejected: rejected.map(toRefused),
      ...(needsReview.length > 0 && { needsReview: needsReview.map(toRefused) }),
    },
  };
}

function onePerOperation<Trade extends { readonly operationId: string }>(trades: readonly Trade[]): Trade[] {
  return [...new Map(trades.map((trade) => [trade.operationId, trade])).values()];
}

/** Notes a confirmed trade in its attempt, and answers the request that it came from, if the attempt is known. */
async function settleConfirmed(
  database: Database,
  scope: CatalogScope,
  { table, billNo, clientRequestId }: RecoveredTrade,
): Promise<string | undefined> {
  if (!billNo) return undefined;
  try {
    const action = commandActionOf(table);
    const attempt = await markCommandAttemptCommittedByBillNo(database, scope, billNo, {
      clientRequestId,
      action,
    });
    // The void of a sale carries no request, and isn't shown at the counter.
    if (attempt?.action === 'createSale' && clientRequestId) {
      showConfirmedSale(database, scope, clientRequestId);
    }
    return requestIdFor(table, attempt);
  } catch (error) {
    // The trade is booked. When its form is sent again, it finds the document itself.
    log.warn('A confirmed trade could not be noted', { billNo, error });
    return undefined;
  }
}

/** An exchange can carry the number of a bill that another command has made. */
export function requestIdFor(
  table: string | undefined,
  attempt: { readonly requestId: string; readonly action: string } | undefined,
): string | undefined {
  if (table === 'sales_exchanges' && attempt?.action !== 'createSalesExchange') return undefined;
  return attempt?.requestId;
}

async function settleRejected(
  database: Database,
  scope: CatalogScope,
  { table, billNo = '', clientRequestId }: FailedTrade,
  isExternallyPending: IsExternallyPending,
): Promise<void> {
  if (!billNo && !clientRequestId) return;
  try {
    const reference = { clientRequestId, action: commandActionOf(table) };
    await reconcileRejectedCommandAttemptByBillNo(database, scope, billNo, isExternallyPending, reference);
  } catch (error) {
    // An attempt that couldn't be removed is checked again when its form is sent.
    log.warn('A refused trade could not be forgotten', { billNo, error });
  }
}
