/*
 * Builds the pages of manual receipts, manual payments and expenses. Each list checks the
 * permission, builds a query or leaves it undefined, and gives readDeskListPage a callback that
 * turns rows into items. The callback loads the state of the whole page at once, and for receipts
 * and payments the allocated orders too, then asks the returned functions row by row. For receipts
 * and payments, canVoid joins that state with the user's permission and the reference type.
 */
import type { Database, RowOf } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  AllocatedOrder,
  CatalogScope,
  DocumentListPage,
  ExpenseListItem,
  ListOptions,
  ManualPaymentListItem,
  ManualReceiptListItem,
} from '@marwinto/shared/bridge';
import {
  isDeterministicReverseBillNo,
  normalizePaymentSourceBillNo,
  normalizeReceiptSourceBillNo,
} from '@marwinto/shared/documents';
import { formatReceiptKindLabel, resolveReceiptWorkspaceCapability } from '@marwinto/shared/finance';
import type { SettlementDirection } from '@marwinto/shared/tables';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { canPerformSyncWrite } from '@marwinto/shared/write-policy';
import type { Expense, Payment, Receipt } from '../database/index.ts';
import {
  buildExpenseListQuery,
  buildPaymentListQuery,
  buildReceiptListQuery,
  type DocumentListQuery,
  loadSourceNetAllocations,
  type MoneyListOptions,
  projectCurrentBusinessRows,
  readDeskListPage,
  resolveAdminDayRange,
} from '../reads/index.ts';

const { MANUAL_RECEIPT, MANUAL_PAYMENT } = REFERENCE_TYPES;

/** The filters of the lists of receipts, payments and expenses. */
type ListedMoney = MoneyListOptions & Parameters<typeof buildExpenseListQuery>[1];
type MoneyRow = RowOf<Receipt> | RowOf<Payment> | RowOf<Expense>;

/**
 * The arguments that the three lists share, bundled for the helpers below.
 */
interface ListRequest {
  readonly database: Database;
  readonly scope: CatalogScope;
  readonly keyword: string;
  readonly options: ListOptions;
}

/** The receipts that somebody entered, the newest first. */
export async function listManualReceiptsPage(
  database: Database,
  scope: CatalogScope,
  keyword = '',
  options: ListOptions = {},
): Promise<DocumentListPage<ManualReceiptListItem>> {
  const { permissions } = scope;
  const request = { database, scope, keyword, options };
  // Without this capability no query is built, and readDeskListPage is called with undefined.
  const mayList = resolveReceiptWorkspaceCapability({ permissions }).canListManualReceipts;
  const query = mayList
    ? buildMoneyQuery(request, buildReceiptListQuery, {
        referenceType: MANUAL_RECEIPT,
        allowAsciiPinyin: true,
      })
    : undefined;
  return readDeskListPage(database, query, options, (receipts: readonly RowOf<Receipt>[]) => {
    // Called once for the page rather than per receipt, so the number of reads doesn't grow with
    // the rows.
    const stateOf = readStates(request, 'receipts', receipts);
    const allocationsOf = readAllocations(request, 'receipt', receipts, normalizeReceiptSourceBillNo);
    return receipts.map((receipt) => {
      const { receipt_kind: receiptKind, amount } = receipt;
      const state = stateOf(receipt);
      // The reference type is tested again because a search for an exact number also finds
      // receipts that weren't entered by hand.
      const mayVoid = receipt.reference_type === MANUAL_RECEIPT && mayVoidReceipt(permissions, receiptKind);
      // canVoid stands after the spread so that it narrows the shared value; placed before it, the
      // permission would be lost. An empty remark becomes null.
      return {
        ...state,
        customerId: receipt.customer_id,
        customerName: receipt.customer_name,
        receiptDate: receipt.receipt_date,
        receiptKind,
        receiptLabel: formatReceiptKindLabel(receiptKind, amount) ?? null,
        canVoid: state.canVoid && mayVoid,
        remark: receipt.remark || null,
        allocations: allocationsOf(receipt),
      };
    });
  });
}

/**
 * Asks whether the user could write the cancellation record for a receipt of this kind, since
 * voiding is judged as that write and not as a change of the receipt.
 */
function mayVoidReceipt(permissions: readonly string[], receiptKind: string | null): boolean {
  const record = { referenceType: REFERENCE_TYPES.MANUAL_RECEIPT_CANCELLATION, receiptKind };
  return canPerformSyncWrite(permissions, { table: 'receipts', record });
}

/** The payments that somebody entered, the newest first. */
export async function listManualPaymentsPage(
  database: Database,
  scope: CatalogScope,
  keyword = '',
  options: ListOptions = {},
): Promise<DocumentListPage<ManualPaymentListItem>> {
  const request = { database, scope, keyword, options };
  // The create permission allows both listing and voiding. A user with only the view permission
  // sees the payments, but canVoid is false for him.
  const mayVoid = matchesPermission(scope.permissions, 'goods.purchase.create');
  const mayList = mayVoid || matchesPermission(scope.permissions, 'goods.purchase.view');
  const query = mayList
    ? buildMoneyQuery(request, buildPaymentListQuery, {
        referenceType: MANUAL_PAYMENT,
        allowAsciiPinyin: true,
      })
    : undefined;
  return readDeskListPage(database, query, options, (payments: readonly RowOf<Payment>[]) => {
    const stateOf = readStates(request, 'payments', payments);
    const allocationsOf = readAllocations(request, 'payment', payments, normalizePaymentSourceBillNo);
    return payments.map((payment) => {
      const state = stateOf(payment);
      // A payment without a supplier id gets an empty string, while an empty remark becomes null.
      return {
        ...state,
        supplierId: payment.supplier_id ?? '',
        supplierName: payment.supplier_name,
        paymentDate: payment.payment_date,
        canVoid: state.canVoid && mayVoid && payment.reference_type === MANUAL_PAYMENT,
        remark: payment.remark || null,
        allocations: allocationsOf(payment),
      };
    });
  });
}

export async function listExpensesPage(
  database: Database,
  scope: CatalogScope,
  keyword = '',
  options: ListOptions = {},
): Promise<DocumentListPage<ExpenseListItem>> {
  const request = { database, scope, keyword, options };
  const mayList = matchesPermission(scope.permissions, 'sales.expense');
  // Expenses are limited by no reference type.
  const query = mayList ? buildMoneyQuery(request, buildExpenseListQuery, { includePayee: true }) : undefined;
  return readDeskListPage(database, query, options, (expenses: readonly RowOf<Expense>[]) => {
    const stateOf = readStates(request, 'expenses', expenses);
    return expenses.map((expense) => ({
      ...stateOf(expense),
      expenseType: expense.expense_type,
      expenseDate: expense.expense_date,
      payee: expense.payee || null,
      description: expense.description || null,
    }));
  });
}

/** A search for an exact number drops the list's own filters, so that reversals and money of documents are found too. */
function buildMoneyQuery(
  { scope: { tenantId, shopId, permissions }, keyword, options }: ListRequest,
  build: (tenantId: string, options: ListedMoney) => DocumentListQuery | undefined,
  listed: ListedMoney,
): DocumentListQuery | undefined {
  const { startDay, endDay, hideVoided } = options;
  // These limits apply to both kinds of search, so even an exact number is found only within the
  // given days and shop.
  const common = { ...resolveAdminDayRange(startDay, endDay), shopId, permissions, hideVoided };
  // A number made up of spaces trims to nothing and leads to the ordinary list.
  const value = options.exactBillNo?.trim();
  if (!value) {
    // The bound is exclusive, so the ordinary list leaves out amounts of 0 and below.
    return build(tenantId, { ...common, ...listed, searchQuery: keyword, minAmountExclusive: 0 });
  }
  // The keyword, the reference type and the lower bound are left out here. The number is added to
  // the equality conditions that build already set, which stay in force, and an undefined query is
  // passed on.
  const query = build(tenantId, common);
  return query && { ...query, equals: [...query.equals, { column: 'bill_no', value }] };
}

/** The fields that the three lists have in common. */
function readStates(
  { database, scope }: ListRequest,
  table: string,
  rows: readonly MoneyRow[],
): (row: MoneyRow) => Pick<ExpenseListItem, MoneyState> {
  // A row counts when it is still among the current business rows. Collecting the ids in a set
  // makes the test per row cheap.
  const effective = projectCurrentBusinessRows<MoneyRow>(database, scope.tenantId, table, rows);
  const effectiveIds = new Set(effective.map(({ id }) => id));
  // Meant for rows of the same page: any other row would be missing from the set and appear not to
  // count.
  return (row) => {
    // A voided original doesn't count, so it is cancelled and can't be voided again. Its reversal
    // doesn't count either, but its number keeps cancelled false, and canVoid is false for it too.
    const counts = effectiveIds.has(row.id);
    // A row that counts but isn't synced yet can't be voided.
    const synced = row._status === 'synced';
    return {
      billNo: row.bill_no,
      amount: row.amount,
      paymentMethod: row.payment_method,
      // A reversal doesn't count either, but it isn't cancelled itself.
      cancelled: !counts && !isDeterministicReverseBillNo(row.bill_no),
      synced,
      canVoid: synced && counts,
    };
  };
}

/**
 * Names the fields that readStates fills, so that its result fits into the items of all three
 * lists.
 */
type MoneyState = 'billNo' | 'amount' | 'paymentMethod' | 'cancelled' | 'synced' | 'canVoid';

function readAllocations(
  { database, scope: { tenantId } }: ListRequest,
  direction: SettlementDirection,
  rows: readonly MoneyRow[],
  sourceOf: (billNo: string) => string,
): (row: MoneyRow) => readonly AllocatedOrder[] {
  // Allocations are looked up by source number, not by the bill number of the row. The same
  // sourceOf has to serve the loading and the lookup below, or the keys wouldn't match.
  const sourceBillNos = rows.map((row) => sourceOf(row.bill_no));
  const allocations = loadSourceNetAllocations({ database, tenantId, direction, sourceBillNos });
  return (row) => {
    // A row without allocations gets an empty list, which is how money that no document took
    // appears.
    const links = allocations.get(sourceOf(row.bill_no))?.links ?? [];
    return links.map(({ orderBillNo, amount }) => ({ orderBillNo, amount }));
  };
}
