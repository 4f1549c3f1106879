/*
 * Turns the open trades that the trade client lists for a cashier into two answers: whether a
 * given bill or request is still open, and a list of trades with a description of each. Both ask
 * the client again on every call and keep nothing in between. The description is also used for
 * trades that recovery has settled, so it accepts trades with many fields missing. It reads the
 * database only to name the customer of a trade without a bill number.
 */
import type { Database } from '@marwinto/object-store';
import type { CatalogScope, PendingRetailCheckout, SettledRetailCheckout } from '@marwinto/shared/bridge';
import { buildReceiptBillNo } from '@marwinto/shared/documents';
import { readReopenedBillNo } from '@marwinto/shared/finance';
import { yuanText } from '@marwinto/shared/money';
import { isRecord } from '@marwinto/shared/text';
import { findPartner } from '../reads/index.ts';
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

/**
 * Any other table gives undefined, and the attempt is then looked up without naming an action.
 */
export function commandActionOf(table: string | undefined): CommandAttemptAction | undefined {
  return table === undefined ? undefined : TABLE_TO_COMMAND_ACTION[table];
}

/**
 * The user of the catalog scope becomes the operator, under the field name that the trade client
 * expects.
 */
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
      // The request decides first, so a trade that has no bill number yet can still be found.
      if (requestId && trade.clientRequestId === requestId) return true;
      // Without this check, an empty number passed in could match a trade by accident, for example
      // one whose number is empty too.
      if (!billNo || !trade.billNo) return false;
      // A receipt has a number derived from its bill: asking for RC-1 also finds the trade
      // RCT-RC-1.
      return trade.billNo === billNo || trade.billNo === buildReceiptBillNo(billNo);
    });
  };
}

export async function listPendingRetailCheckouts(
  database: Database,
  onlineTrade: Pick<OnlineTradeCommandClient, 'listPending'>,
  scope: TradeScope,
): Promise<PendingRetailCheckout[]> {
  const pending = await onlineTrade.listPending(toCashierScope(scope));
  return pending.map((trade) => ({ ...referenceOf(database, scope, trade), confirmed: trade.confirmed }));
}

/**
 * The fields that open, confirmed and refused trades have in common, as far as a description needs
 * them.
 */
interface Trade {
  readonly operationId: string;
  readonly table: string;
  readonly billNo?: string | undefined;
  readonly clientRequestId?: string | undefined;
  readonly input?: unknown;
  readonly commandName?: string;
}

/** Describes a trade without empty fields. */
export function referenceOf(database: Database, scope: TradeScope, trade: Trade): SettledRetailCheckout {
  const { operationId, table, billNo, clientRequestId, commandName, input } = trade;
  // The number of the replaced bill is read from the remark. A missing remark counts as empty
  // text, and an input that isn't a record adds no field.
  const replacesBillNo = isRecord(input) && readReopenedBillNo(String(input.remark ?? ''));
  const subject = billNo ? '' : describeSubject(database, scope, trade);
  return {
    operationId,
    table,
    ...(billNo && { billNo }),
    ...(clientRequestId && { clientRequestId }),
    ...(subject && { subject }),
    ...(commandName?.startsWith('retail.cancel') && { isVoid: true }),
    ...(replacesBillNo && { replacesBillNo }),
  };
}

/** Names the customer and the money: until the server has booked a trade, nothing else tells it from another. */
function describeSubject(database: Database, { tenantId }: TradeScope, { input }: Trade): string {
  if (!isRecord(input)) return '';
  // The paid amount stands in only when the amount is undefined; an amount of null gives no sum.
  const { customerId, paidAmount, amount = paidAmount } = input;
  const customer =
    typeof customerId === 'string'
      ? findPartner(database, { tenantId, partnerType: 'customer', partnerId: customerId })
      : null;
  // The check is on the type, so an amount of 0 is formatted too.
  const sum = typeof amount === 'number' && yuanText(amount);
  // Leaves out what is missing: both parts give "张三 ¥10.00", one part stands without a space, and
  // none gives an empty text.
  return [customer?.name, sum].filter(Boolean).join(' ');
}
