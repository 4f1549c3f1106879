import type { CatalogScope, PendingRetailCheckout } from '@marwinto/shared/bridge';
import { buildReceiptBillNo } from '@marwinto/shared/documents';
import type {
  CashierScope,
  CommandAttemptAction,
  IsExternallyPending,
  OnlineTradeCommandClient,
} from '../trading/index.ts';

export type TradeScope = Pick<CatalogScope, 'tenantId' | 'shopId' | 'userId'>;

/** The commands whose attempts a trade settles, by the table of its document. */
const TABLE_TO_COMMAND_ACTION: Readonly<Record<string, CommandAttemptAction | undefined>> = {
  sales_orders: 'createSale',
  sales_exchanges: 'createSalesExchange',
  receipts: 'createReceipt',
};

export function commandActionOf(table: string | undefined): CommandAttemptAction | undefined {
  return table === undefined ? undefined : TABLE_TO_COMMAND_ACTION[table];
}

export function toCashierScope({ tenantId, shopId, userId }: TradeScope): CashierScope {
  return { tenantId, shopId, operatedBy: userId };
}

/** Tells whether the server may still carry out a trade for a bill or a request. Each answer is fresh. */
export function createIsRetailPendingForBill(
  onlineTrade: Pick<OnlineTradeCommandClient, 'listPending'>,
  scope: TradeScope,
): IsExternallyPending {
  return async (billNo, requestId) => {
    const pending = await onlineTrade.listPending(toCashierScope(scope));
    return pending.some((trade) => {
      if (requestId && trade.clientRequestId === requestId) return true;
      if (!billNo || !trade.billNo) return false;
      return trade.billNo === billNo || trade.billNo === buildReceiptBillNo(billNo);
    });
  };
}

export async function listPendingRetailCheckouts(
  onlineTrade: Pick<OnlineTradeCommandClient, 'listPending'>,
  scope: TradeScope,
): Promise<PendingRetailCheckout[]> {
  const pending = await onlineTrade.listPending(toCashierScope(scope));
  return pending.map((trade) => ({ ...referenceOf(trade), confirmed: trade.confirmed }));
}

/** Without the fields that say nothing. */
export function referenceOf({
  operationId,
  table,
  billNo,
  clientRequestId,
}: {
  readonly operationId: string;
  readonly table: string;
  readonly billNo?: string | undefined;
  readonly clientRequestId?: string | undefined;
}) {
  return { operationId, table, ...(billNo && { billNo }), ...(clientRequestId && { clientRequestId }) };
}
