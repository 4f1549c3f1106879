import { SalesOrder, SalesOrderDetail } from '@marwinto/client-core/database';
import type { OrderPaymentStatus } from '@marwinto/shared/documents';
import type { compileSaleLedger } from '@marwinto/shared/ledger';
import { type Bill, type Customer, costedColumns, type RowWriter, row } from './rows.ts';

/** The rows that a compiled sale stores. */
export function saleRows(
  write: RowWriter,
  bill: Bill,
  sale: {
    readonly customer: Customer;
    readonly ledger: ReturnType<typeof compileSaleLedger>;
    readonly paymentMethod: string;
    readonly remark: string | undefined;
  },
) {
  const { customer, ledger } = sale;
  const { totals } = ledger;
  const header = {
    ...write.header(bill),
    bill_date: bill.billDate.getTime(),
    status: ledger.status satisfies OrderPaymentStatus,
    customer_id: customer.id,
    customer_name: customer.name,
    total_quantity: totals.totalQuantity,
    total_amount: totals.totalAmount,
    discount_amount: totals.discountAmount,
    points_discount_amount: totals.pointsDiscountAmount,
    final_amount: totals.finalAmount,
    paid_amount: totals.paidAmount,
    payment_method: sale.paymentMethod,
    remark: sale.remark ?? null,
  };
  const lines = ledger.details.map((detail) => ({
    detail,
    columns: {
      ...write.line(bill, detail),
      ...costedColumns(detail),
      order_id: header.id,
      final_amount: detail.finalAmount,
    },
  }));
  const rows = [
    row(SalesOrder, header),
    ...write.ledger(bill, ledger),
    ...lines.map(({ columns }) => row(SalesOrderDetail, columns)),
  ];
  return { header, lines, rows };
}
