import {
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
} from '@marwinto/client-core/database';
import type { compileExchangeLedger } from '@marwinto/shared/ledger';
import { type Bill, type Customer, costedColumns, type RowWriter, row } from './rows.ts';

/** The rows that a compiled exchange stores. */
export function exchangeRows(
  write: RowWriter,
  bill: Bill,
  exchange: {
    readonly customer: Customer;
    readonly ledger: ReturnType<typeof compileExchangeLedger>;
    readonly originalOrderId: string | null;
    readonly remark?: string | undefined;
  },
) {
  const { customer, ledger } = exchange;
  const { totals } = ledger;
  const header = {
    ...write.header(bill),
    bill_date: bill.billDate.getTime(),
    status: 'confirmed',
    customer_id: customer.id,
    customer_name: customer.name,
    return_total_amount: totals.totalReturnAmount,
    out_total_amount: totals.totalOutAmount,
    discount_amount: totals.discountAmount,
    net_amount: totals.netAmount,
    paid_amount: totals.paidAmount,
    total_quantity: totals.totalQuantity,
    payment_method: ledger.paymentMethod,
    original_order_id: exchange.originalOrderId,
    remark: exchange.remark ?? null,
  };
  const rows = [
    row(SalesExchange, header),
    ...ledger.returnDetails.map((detail) =>
      row(SalesExchangeReturnDetail, {
        ...write.line(bill, detail),
        ...costedColumns(detail),
        exchange_id: header.id,
        original_detail_id: detail.originalDetailId ?? null,
        reason: detail.reason ?? null,
      }),
    ),
    ...ledger.outDetails.map((detail) =>
      row(SalesExchangeOutDetail, {
        ...write.line(bill, detail),
        ...costedColumns(detail),
        exchange_id: header.id,
      }),
    ),
    ...write.ledger(bill, ledger),
  ];
  return { header, rows };
}
