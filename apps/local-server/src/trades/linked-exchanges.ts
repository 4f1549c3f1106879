/*
 * Judges a stored exchange against the books and finds the exchanges that count against a sale.
 * The settlement is checked first; a linked exchange is then compared with the lines of its sale
 * and with the goods that all exchanges in force have taken back. The functions only read, so the
 * exchange to be judged must be stored beforehand if its own lines are to count.
 */
import { evaluateSalesExchangeSettlementInvariant } from '@marwinto/shared/checks';
import {
  type CancellableDocument,
  isDocumentTerminalCancelled,
  type SalesVoidConflictReason,
} from '@marwinto/shared/documents';
import type { SyncErrorCode } from '@marwinto/shared/errors';
import type { SyncRecord } from '@marwinto/shared/sync';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import {
  type ActiveReturnLine,
  evaluateLinkedSalesReturnInvariant,
  type OriginalSale,
  type OriginalSaleLine,
} from '@marwinto/shared/write-policy';
import type { Backend } from '../backend.ts';
import type { RowStore } from '../store/index.ts';

/**
 * A failure has a message for the user and a code for programs; the other details are there only
 * where the rule that failed supplies them.
 */
export type ExchangeVerdict =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly code: SyncErrorCode;
      readonly message: string;
      readonly field?: string | undefined;
      readonly reason?: SalesVoidConflictReason | undefined;
      readonly salesBillNo?: string | undefined;
    };

/** The exchanges in force against a sale, whichever of its versions they name. */
export function findLiveExchanges<Exchange extends CancellableDocument = SyncRecord & CancellableDocument>(
  rows: RowStore,
  tenantId: string,
  sale: { readonly billNo?: unknown },
): Exchange[] {
  // An exchange holds the id of one version of the sale. If the sale has versions v1 and v2, an
  // exchange that names v1 would be missed by a search for v2 alone, so each version is tried.
  return rows
    .select('sales_orders', tenantId, { bill_no: String(sale.billNo) })
    .flatMap(({ id }) =>
      rows.selectLive<Exchange>('sales_exchanges', tenantId, { original_order_id: String(id), is_latest: 1 }),
    )
    .filter((exchange) => !isDocumentTerminalCancelled(exchange));
}

/** Whether a stored exchange is settled as it must be and takes back only what was sold. */
export function evaluateExchange(
  { rows }: Pick<Backend, 'rows'>,
  tenantId: string,
  exchange: SyncRecord,
): ExchangeVerdict {
  const customer = rows.get('customers', tenantId, exchange.customerId);
  const settlement = evaluateSalesExchangeSettlementInvariant({
    netAmount: Number(exchange.netAmount),
    paidAmount: Number(exchange.paidAmount),
    isWalkInRetail: isDefaultCustomerByRecord(customer),
  });
  // An unlinked exchange has no sale to compare with, so the settlement decides alone. A failed
  // settlement also ends here.
  if (!settlement.ok || !exchange.originalOrderId) return settlement;

  // The named version may be outdated and serves only to find the bill number; the order and its
  // lines are then read in their latest version.
  const named = rows.get('sales_orders', tenantId, exchange.originalOrderId);
  const billNo = String(named?.billNo ?? '');
  const match = { bill_no: billNo, is_latest: 1 };
  const [originalOrder] = rows.selectLive<OriginalSale>('sales_orders', tenantId, match);
  const active = originalOrder ? findLiveExchanges(rows, tenantId, originalOrder) : [];
  // Returns are passed for all active exchanges together. With 3 sold and 2 taken back earlier,
  // another 2 is too many only when both exchanges are seen.
  const outcome = evaluateLinkedSalesReturnInvariant({
    exchange: {
      billNo: String(exchange.billNo),
      shopId: String(exchange.shopId),
      customerId: textOrNull(exchange.customerId),
    },
    originalOrder,
    originalDetails: rows.selectLive<OriginalSaleLine>('sales_order_details', tenantId, match),
    allActiveReturnDetails: active.flatMap((each) => readReturnLines(rows, tenantId, String(each.billNo))),
  });
  // The bill number of the sale is added so that the caller can name it; it stays undefined when
  // the named order wasn't found.
  return outcome.ok ? outcome : { ...outcome, salesBillNo: billNo || undefined };
}

function readReturnLines(rows: RowStore, tenantId: string, exchangeBillNo: string): ActiveReturnLine[] {
  const match = { bill_no: exchangeBillNo, is_latest: 1 };
  return rows.selectLive('sales_exchange_return_details', tenantId, match).map((line) => {
    // Looked up by id with no condition on the version, since a return may name an older version
    // of the sold line.
    const sold = line.originalDetailId
      ? rows.get('sales_order_details', tenantId, line.originalDetailId)
      : undefined;
    return {
      exchangeBillNo,
      originalDetailId: textOrNull(line.originalDetailId),
      originalDetailBillNo: textOrNull(sold?.billNo),
      skuBusinessId: String(line.skuBusinessId),
      quantity: Number(line.quantity),
    };
  });
}

function textOrNull(value: unknown): string | null {
  // Anything but a non-empty string becomes null, a number included, so the rules see one form of
  // "not given".
  return typeof value === 'string' && value !== '' ? value : null;
}
