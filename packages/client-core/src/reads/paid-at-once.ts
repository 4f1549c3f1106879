import type { Database, RowOf } from '@marwinto/object-store';
import { buildPaymentBillNo } from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import {
  type BillKey,
  fetchByTenantAndFieldChunks,
  listHistoryByBillNo,
  Payment,
  PurchaseOrder,
  SalesOrder,
} from '../database/index.ts';

/** The money that was paid together with a document. Money that came later has a receipt or payment of its own. */
export interface PaidAtOnce {
  readonly amount: number;
  readonly paymentMethod: string;
}

export function readPaidWithSale(
  database: Database,
  { tenant_id: tenantId, bill_no: billNo, payment_method: method }: RowOf<SalesOrder>,
): PaidAtOnce {
  return {
    amount: openingPaidOf(database, SalesOrder, { tenantId, billNo }),
    paymentMethod: method || DEFAULT_PAYMENT_METHOD,
  };
}

export function readPaidWithPurchase(database: Database, key: BillKey): PaidAtOnce {
  return {
    amount: openingPaidOf(database, PurchaseOrder, key),
    paymentMethod: loadPurchaseMethods(database, key.tenantId, [key.billNo])(key.billNo),
  };
}

/** The payment methods of purchases that were paid at once. The orders themselves don't record them. */
export function loadPurchaseMethods(
  database: Database,
  tenantId: string,
  billNos: readonly string[],
): (billNo: string) => string {
  const paymentNos = billNos.map((billNo) => buildPaymentBillNo(billNo));
  const payments = fetchByTenantAndFieldChunks(database, Payment, tenantId, 'bill_no', paymentNos);
  const methods = new Map(payments.map((payment) => [payment.bill_no, payment.payment_method]));
  return (billNo) => methods.get(buildPaymentBillNo(billNo)) || DEFAULT_PAYMENT_METHOD;
}

function openingPaidOf(
  database: Database,
  model: typeof SalesOrder | typeof PurchaseOrder,
  key: BillKey,
): number {
  const versions = listHistoryByBillNo<SalesOrder | PurchaseOrder>(database, model, key);
  const opening = versions.find((version) => version.event_type === 'created' && !version.is_deleted);
  return Math.max(0, opening?.paid_amount ?? 0);
}
