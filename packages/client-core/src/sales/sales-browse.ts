import type { Database, RowOf } from '@marwinto/object-store';
import { MAY_NOT, matchesPermission } from '@marwinto/shared/access';
import type {
  CashierDaySummary,
  CatalogScope,
  SalesBrowseFilter,
  SalesBrowsePage,
  SalesBrowseRow,
} from '@marwinto/shared/bridge';
import { isValidBusinessCalendarDay, localDayRangeFromIso } from '@marwinto/shared/calendar';
import { getOrderUnpaid } from '@marwinto/shared/documents';
import { safeAdd } from '@marwinto/shared/money';
import { STORED_VALUE_METHOD } from '@marwinto/shared/retail';
import { PAYMENT_METHODS } from '@marwinto/shared/vocabulary';
import { type SalesOrder, ValidationError } from '../database/index.ts';
import {
  buildBaseOrderListQuery,
  buildDocumentListSourceSql,
  DOCUMENT_LIST_PAGE_SIZE,
  type DocumentListFilter,
  fetchDocumentListPage,
  isCancelledRow,
  loadDocumentSettlementFactsBatch,
  loadOrderDecoupledNetMap,
  type SettlementFactsWithUnpaid,
} from '../reads/index.ts';
import { type DrawerSum, sumDrawerMoney } from './drawer-money.ts';

/** The sales of some days, the newest first, with the cashier's own sums when she closes the day. */
export async function browseSales(
  database: Database,
  scope: CatalogScope,
  filter: SalesBrowseFilter,
): Promise<SalesBrowsePage> {
  const { tenantId, shopId, userId, permissions } = scope;
  if (!matchesPermission(permissions, 'sales.view')) throw new ValidationError(MAY_NOT.readSales);
  const { dayClose, offset } = filter;
  const seesAll = !dayClose && matchesPermission(permissions, 'sensitive.order.view_others');
  const query = buildBaseOrderListQuery('sales_orders', {
    ...dayRangeOf(filter),
    tenantId,
    shopId,
    permissions,
    searchQuery: dayClose ? '' : filter.customerName,
    partnerMasterEntity: 'customers',
    allowAsciiPinyin: true,
    detailTableName: 'sales_order_details',
    isLatestOnly: true,
    hideVoided: dayClose || filter.hideVoided,
    createdBy: seesAll ? undefined : userId,
  });
  if (!query) throw new ValidationError('销售查询参数无效');

  const page = await fetchDocumentListPage(database, query, { offset, limit: DOCUMENT_LIST_PAGE_SIZE });
  const orders = page.rows as readonly RowOf<SalesOrder>[];
  const facts = loadDocumentSettlementFactsBatch({
    database,
    table: 'sales_orders',
    tenantId,
    headers: orders,
  });
  return {
    ...(dayClose && { summary: cashierSummary(database, { ...query, keyword: undefined }, userId) }),
    hasMore: page.hasMore,
    nextOffset: page.nextOffset,
    rows: orders.map((order) => toBrowseRow(order, facts.get(order.bill_no))),
  };
}

function dayRangeOf({ day, endDay }: SalesBrowseFilter) {
  const lastDay = endDay?.trim() || day;
  if (!isValidBusinessCalendarDay(day) || !isValidBusinessCalendarDay(lastDay)) {
    throw new ValidationError('营业日期无效');
  }
  return localDayRangeFromIso(day, lastDay);
}

function toBrowseRow(order: RowOf<SalesOrder>, facts: SettlementFactsWithUnpaid | undefined): SalesBrowseRow {
  const {
    settled = 0,
    cashSettled = 0,
    balanceSettled = 0,
    unpaid = 0,
    linkedReturnCredit = 0,
  } = facts ?? {};
  const paymentMethod = order.payment_method;
  return {
    billNo: order.bill_no,
    billDate: order.bill_date,
    customer: order.customer_name ?? '',
    amount: order.final_amount,
    paid: paymentMethod === STORED_VALUE_METHOD ? balanceSettled : cashSettled,
    settled,
    cashSettled,
    balanceSettled,
    unpaid,
    returnCredit: linkedReturnCredit,
    ...(paymentMethod && { paymentMethod }),
    cancelled: isCancelledRow(order),
  };
}

/** The employee's sums of goods sold, money taken in and stock given out. `sales` selects her own sales. */
export function cashierSummary(
  database: Database,
  sales: DocumentListFilter,
  employee: string,
): CashierDaySummary {
  const ledger = { ...sales, latestOnly: false };
  const sold = buildDocumentListSourceSql(sales);
  const moved = buildDocumentListSourceSql({
    ...ledger,
    table: 'stock_movements',
    dateColumn: 'occurred_at',
    // Movements count when their sales do, and voided sales are left out already.
    excludeVoided: false,
    equals: [
      { column: 'operated_by', value: employee },
      { column: 'reference_type', value: 'sale' },
    ],
  });
  const billNos = `SELECT h.bill_no AS billNo ${sold.sql}`;
  // The movements are found by their sales' numbers, because no index leads to those of one day.
  const row = database.storage.first<SummaryRow>(
    `SELECT COUNT(*) AS count,
      ${sumOf('h.total_quantity', 4)} AS quantity,
      ${sumOf('h.final_amount', 2)} AS amount,
      ${sumOf('h.paid_amount', 2)} AS paid,
      (SELECT ${sumOf('h.quantity', 4)} ${moved.sql} AND h.reference_no IN (${billNos})) AS stock
    ${sold.sql}`,
    [...moved.params, ...sold.params, ...sold.params],
  );
  if (!row) throw new Error('A sum has no row');

  const linked = loadOrderDecoupledNetMap({
    database,
    tenantId: sales.tenantId,
    table: 'sales_orders',
    billNos: database.storage.all<{ billNo: string }>(billNos, sold.params).map(({ billNo }) => billNo),
  });
  const { paid, ...summary } = row;
  const received = sumDrawerMoney(database, sales, employee);
  return {
    ...summary,
    cash: received.find(isCash)?.amount ?? 0,
    otherMethods: received.filter((sum) => !isCash(sum)),
    unpaid: getOrderUnpaid({ finalAmount: row.amount, paidAmount: safeAdd(paid, ...linked.values()) }),
  };
}

type SummaryRow = Omit<CashierDaySummary, keyof MoneyByMethod | 'unpaid'> & { readonly paid: number };
type MoneyByMethod = Pick<CashierDaySummary, 'cash' | 'otherMethods'>;

function isCash({ paymentMethod }: DrawerSum): boolean {
  return paymentMethod === PAYMENT_METHODS.CASH;
}

function sumOf(column: string, decimals: number): string {
  return `ROUND(COALESCE(SUM(${column}), 0), ${decimals})`;
}
