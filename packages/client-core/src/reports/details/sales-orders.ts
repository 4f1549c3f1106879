/*
 * Lists the sales orders of a scope with the cost and profit of each. The documents are checked
 * first, then the headers are read, and the costs are joined to them in memory by bill number.
 */
import type { Database } from '@marwinto/object-store';
import { safeSubtract } from '@marwinto/shared/money';
import { readBillCosts } from '../bill-costs.ts';
import { activeHeaderWhere, type DocumentScope, sumDocuments } from '../document-sums.ts';

export interface SalesOrderListItem {
  readonly id: string;
  readonly billNo: string;
  /** Epoch milliseconds. */
  readonly billDate: number;
  readonly customerType: 'member' | 'guest';
  readonly customerName: string;
  readonly salesAmount: number;
  readonly costAmount: number;
  readonly profit: number;
}

interface OrderRow extends Pick<SalesOrderListItem, 'id' | 'billNo' | 'billDate' | 'salesAmount'> {
  readonly customerId: string | null;
  readonly customerName: string | null;
}

/** The orders, the newest or the largest first. Fails if one doesn't add up. */
export function getOrderList(
  database: Database,
  scope: DocumentScope,
  sortBy: 'createdAt' | 'amount' = 'createdAt',
  limit = 0,
): SalesOrderListItem[] {
  // Called only for its check: the sums are dropped, but a mismatch throws before any order is
  // listed.
  sumDocuments(database, 'salesOrders', scope);
  const isActive = activeHeaderWhere(scope);
  // A limit of 0 or less lists all orders. The placeholder and its parameter depend on the same
  // test, so they must change together.
  const orders = database.storage.all<OrderRow>(
    `select h.id, h.bill_no as billNo, h.bill_date as billDate, h.customer_id as customerId,
      h.customer_name as customerName, h.final_amount as salesAmount
    from sales_orders h where ${isActive.sql}
    order by ${sortBy === 'amount' ? 'h.final_amount' : 'h.bill_date'} desc ${limit > 0 ? 'limit ?' : ''}`,
    [...isActive.params, ...(limit > 0 ? [limit] : [])],
  );
  const costs = readBillCosts(database, scope, 'sales_orders', 'sales_order_details');
  return orders.map(({ customerId, customerName, ...order }) => {
    // An order without an entry counts as costing 0, so its profit equals its sales amount.
    const costAmount = costs.get(order.billNo) ?? 0;
    return {
      ...order,
      customerType: customerId ? 'member' : 'guest',
      customerName: customerName || '散客',
      costAmount,
      profit: safeSubtract(order.salesAmount, costAmount),
    };
  });
}
