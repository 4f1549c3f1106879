/*
 * Spreads the credit from a return over the customer's open bills, and reads back what a document
 * has paid. For the first, open sales and exchanges of the same shop are gathered as candidates,
 * and the shared planner divides the credit among them. For the second, the stored allocations are
 * summed by bill, which is what a cancellation needs to undo them.
 */
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { planReturnCreditAllocation, type SettlementCandidate } from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import type { SyncRecord } from '@marwinto/shared/sync';
import type { Counter } from './counter.ts';
import { openAmountOf } from './settlement.ts';

interface Allocation {
  readonly orderTable: string;
  readonly orderBillNo: string;
  readonly allocatedAmount: number;
}

/**
 * An exchange can leave an amount to pay just as a sale can, so both tables supply candidates.
 */
const ORDER_TABLES = ['sales_orders', 'sales_exchanges'] as const;

/** The amounts that a document's money or credit pays at present, by bill. */
export function readAllocations({ backend, tenantId }: Counter, sourceBillNo: string): Allocation[] {
  const rows = backend.rows.selectLive('settlement_allocations', tenantId, { source_bill_no: sourceBillNo });
  // The key has the table as well as the number, so equal numbers in two tables stay apart.
  const bills = Map.groupBy(rows, ({ orderTable, orderBillNo }) => `${orderTable} ${orderBillNo}`);
  return [...bills.values()].flatMap(([first, ...others]) => {
    // A group has at least one row; the check is there for the type of `first`.
    if (!first) return [];
    const amounts = [first, ...others].map(({ amount }) => Number(amount));
    const orderTable = String(first.orderTable);
    // Rows for the same bill are summed, so 50 and -20 give 30. A bill whose rows cancel out stays
    // in the list with 0.
    return [{ orderTable, orderBillNo: String(first.orderBillNo), allocatedAmount: safeAdd(...amounts) }];
  });
}

/** Pays the customer's open bills with the credit that isn't refunded: the returned sale first, then the oldest. */
export function allocateReturnCredit(
  counter: Counter,
  credit: {
    readonly amount: number;
    readonly customerId: string;
    readonly preferredBillNo: string | undefined;
  },
): Allocation[] {
  // Without credit there is nothing to plan, and the open bills aren't read.
  if (credit.amount <= 0) return [];
  const plan = planReturnCreditAllocation({
    creditAmount: credit.amount,
    preferredOrderBillNo: credit.preferredBillNo,
    candidates: ORDER_TABLES.flatMap((table) => readOpenDocuments(counter, table, credit.customerId)),
  });
  return plan.allocations.map(({ orderTable, billNo, allocatedAmount }) => ({
    orderTable,
    orderBillNo: billNo,
    allocatedAmount,
  }));
}

function readOpenDocuments(
  { backend, tenantId, shopId }: Counter,
  orderTable: (typeof ORDER_TABLES)[number],
  customerId: string,
): SettlementCandidate[] {
  // The latest version only, or a changed bill would be offered more than once.
  const match = { customer_id: customerId, shop_id: shopId, is_latest: 1 };
  return backend.rows
    .selectLive(orderTable, tenantId, match)
    .filter((document) => !isDocumentTerminalCancelled(document))
    .map((document: SyncRecord) => ({
      id: String(document.id),
      billNo: String(document.billNo),
      orderTable,
      billDate: Number(document.billDate),
      createdAt: Number(document.createdAt),
      unpaidAmount: openAmountOf(backend.rows, tenantId, orderTable, document),
    }))
    .filter(({ unpaidAmount }) => unpaidAmount > 0);
}
