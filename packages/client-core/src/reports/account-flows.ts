import type { AnyRow, Database, RowOf } from '@marwinto/object-store';
import { MAY_NOT, matchesPermission } from '@marwinto/shared/access';
import type {
  AccountFlow,
  AccountFlowCursor,
  AccountFlowPage,
  CatalogScope,
  ReportRange,
} from '@marwinto/shared/bridge';
import { topUpReceiptLabel } from '@marwinto/shared/retail';
import { formatPaymentMethodLabel, formatReferenceTypeLabel } from '@marwinto/shared/vocabulary';
import type { Expense, Payment, Receipt } from '../database/index.ts';
import { readDocumentListPage } from '../reads/index.ts';
import { sumAccountFlows } from './finance-overview.ts';
import { type ReportScope, resolveReportScope } from './range.ts';

type Kind = AccountFlow['documentKind'];
type Described = Pick<AccountFlow, 'flowDate' | 'type' | 'typeName' | 'amount' | 'remark' | 'referenceNo'>;

interface MoneyList {
  readonly table: string;
  readonly dateColumn: string;
  readonly describe: (row: Readonly<AnyRow>) => Described;
}

const PAGE_SIZE = 50;
const START: AccountFlowCursor = { receipt: 0, payment: 0, expense: 0 };

const LISTS: Readonly<Record<Kind, MoneyList>> = {
  receipt: { table: 'receipts', dateColumn: 'receipt_date', describe: describeReceipt },
  payment: { table: 'payments', dateColumn: 'payment_date', describe: describePayment },
  expense: { table: 'expenses', dateColumn: 'expense_date', describe: describeExpense },
};

/** All money of the period, the newest first, without reversed rows. */
export async function readReportAccountFlows(
  database: Database,
  scope: CatalogScope,
  range: ReportRange,
  cursor: AccountFlowCursor = START,
): Promise<AccountFlowPage> {
  if (!matchesPermission(scope.permissions, 'reports.account.view')) throw new Error(MAY_NOT.readMoneyReport);
  const period = resolveReportScope(scope, range);
  const isValid = Object.values(cursor).every((offset) => Number.isSafeInteger(offset) && offset >= 0);
  if (!isValid) throw new Error('资金明细页码无效');

  // Each kind could fill the page and the one row that tells whether another follows.
  const flows = await database.read(() =>
    (Object.keys(LISTS) as Kind[]).flatMap((kind) => readFlows(database, period, kind, cursor[kind])),
  );
  const newest = flows.sort((left, right) => right.flowDate - left.flowDate);
  const items = newest.slice(0, PAGE_SIZE);
  const after = (kind: Kind) => cursor[kind] + items.filter((item) => item.documentKind === kind).length;
  return {
    items,
    total: sumAccountFlows(database, period),
    nextCursor:
      newest.length > PAGE_SIZE
        ? { receipt: after('receipt'), payment: after('payment'), expense: after('expense') }
        : null,
  };
}

function readFlows(
  database: Database,
  { tenantId, shopId, startMs, endMs }: ReportScope,
  kind: Kind,
  offset: number,
): AccountFlow[] {
  const { table, dateColumn, describe } = LISTS[kind];
  const { rows } = readDocumentListPage(database, {
    table,
    tenantId,
    shopId,
    dateColumn,
    offset,
    latestOnly: false,
    equals: [],
    orEquals: [],
    comparisons: [],
    dateRange: { startMs, endMs },
    excludeVoided: true,
    limit: PAGE_SIZE + 1,
  });
  return rows.map((row) => {
    const paymentMethod = String(row.payment_method);
    const paymentMethodName = formatPaymentMethodLabel(paymentMethod);
    return { id: row.id, documentKind: kind, ...describe(row), paymentMethod, paymentMethodName };
  });
}

function describeReceipt(row: Readonly<AnyRow>): Described {
  const { receipt_date: flowDate, receipt_kind: kind, reference_type, ...receipt } = row as RowOf<Receipt>;
  return {
    flowDate,
    type: reference_type || 'income',
    typeName: topUpReceiptLabel(kind, receipt.amount) ?? formatReferenceTypeLabel(reference_type || 'sales'),
    amount: receipt.amount,
    remark: receipt.remark || null,
    referenceNo: receipt.reference_no || null,
  };
}

function describePayment(row: Readonly<AnyRow>): Described {
  const { payment_date: flowDate, reference_type, ...payment } = row as RowOf<Payment>;
  return {
    flowDate,
    type: reference_type || 'expense',
    typeName: formatReferenceTypeLabel(reference_type || 'purchase'),
    amount: -payment.amount,
    remark: payment.remark || null,
    referenceNo: payment.reference_no || null,
  };
}

function describeExpense(row: Readonly<AnyRow>): Described {
  const { expense_date: flowDate, amount, description } = row as RowOf<Expense>;
  return {
    flowDate,
    type: 'expense',
    typeName: '日常支出',
    amount: -amount,
    remark: description || null,
    referenceNo: null,
  };
}
