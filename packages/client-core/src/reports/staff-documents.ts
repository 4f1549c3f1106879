/*
 * Lists the sales orders and exchanges of one user with the amount and profit of each. The
 * permission is checked before anything is read, the scope is narrowed to the user, and the
 * documents are verified before the two lists are built. Amounts come from the headers and costs
 * from a map by bill number, and both kinds of bill meet in `describe`. Profit is computed in any
 * case and blanked at the end for sessions that may not see it.
 */
import type { Database } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import type { CatalogScope, ReportRange, StaffDocument } from '@marwinto/shared/bridge';
import { safeSubtract } from '@marwinto/shared/money';
import { exchangeOutNetAmount } from '@marwinto/shared/reports';
import { readBillCosts } from './bill-costs.ts';
import { activeHeaderWhere, type DocumentScope, sumDocuments } from './document-sums.ts';
import { resolveReportScope } from './range.ts';
import { UNKNOWN_STAFF } from './staff-sales.ts';

interface HeaderRow {
  readonly billNo: string;
  readonly billDate: number;
  readonly customerName: string | null;
}

/** The sales of one user, the newest first. Goods that came back lower neither his sales nor his profit. */
export function readStaffDocuments(
  database: Database,
  scope: CatalogScope,
  range: ReportRange,
  staffId: string,
): StaffDocument[] {
  const may = (permission: string) => matchesPermission(scope.permissions, permission);
  if (!may('reports.sales.view')) throw new Error('无权查看店员单据');
  // The ranking made this id up for bills without an author, so it is translated before it becomes
  // part of the filter.
  const createdByStaffId = staffId === UNKNOWN_STAFF ? '' : staffId;
  const period = { ...resolveReportScope(scope, range), createdByStaffId };
  // Fails if a document doesn't add up.
  sumDocuments(database, 'sales', period);
  const showsProfit = may('sensitive.price.profit');
  // Orders and exchanges are read separately, so they have to be sorted together here.
  return [...readOrders(database, period), ...readExchanges(database, period)]
    .map((document) => (showsProfit ? document : { ...document, profit: null }))
    .sort((left, right) => right.billDate - left.billDate);
}

function readOrders(database: Database, scope: DocumentScope): StaffDocument[] {
  const isActive = activeHeaderWhere(scope);
  const orders = database.storage.all<HeaderRow & { finalAmount: number }>(
    `select h.bill_no as billNo, h.bill_date as billDate, h.customer_name as customerName,
      h.final_amount as finalAmount from sales_orders h where ${isActive.sql}`,
    isActive.params,
  );
  const costs = readBillCosts(database, scope, 'sales_orders', 'sales_order_details');
  return orders.map(({ finalAmount, ...order }) => describe('sales_order', order, finalAmount, costs));
}

function readExchanges(database: Database, scope: DocumentScope): StaffDocument[] {
  const isActive = activeHeaderWhere(scope);
  const exchanges = database.storage.all<HeaderRow & { outTotalAmount: number; discountAmount: number }>(
    `select h.bill_no as billNo, h.bill_date as billDate, h.customer_name as customerName,
      h.out_total_amount as outTotalAmount, h.discount_amount as discountAmount
    from sales_exchanges h where ${isActive.sql}`,
    isActive.params,
  );
  const outCosts = readBillCosts(database, scope, 'sales_exchanges', 'sales_exchange_out_details');
  // Used just to tell whether the exchange has returned lines; these costs never enter the profit.
  const returnCosts = readBillCosts(database, scope, 'sales_exchanges', 'sales_exchange_return_details');
  // Keeps an exchange that appears in either map, so one that merely took goods back is still
  // listed, with a cost of 0.
  return exchanges
    .filter(({ billNo }) => outCosts.has(billNo) || returnCosts.has(billNo))
    .map((exchange) => describe('sales_exchange', exchange, exchangeOutNetAmount(exchange), outCosts));
}

function describe(
  documentType: StaffDocument['documentType'],
  { billNo, billDate, customerName }: HeaderRow,
  salesAmount: number,
  costs: ReadonlyMap<string, number>,
): StaffDocument {
  // A bill missing from the map counts as costing nothing, so its profit equals its sales amount;
  // 100 sold at a cost of 60 leaves 40.
  const profit = safeSubtract(salesAmount, costs.get(billNo) ?? 0);
  return { billNo, documentType, customerName: customerName || '散客', billDate, salesAmount, profit };
}
