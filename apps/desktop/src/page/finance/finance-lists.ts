import type {
  CatalogView,
  ExpenseListItem,
  ListPage,
  ManualPaymentListItem,
  ManualReceiptListItem,
} from '@marwinto/shared/bridge';

export type MoneyKind = 'receipt' | 'payment' | 'expense';
export type MoneyRow = ManualReceiptListItem | ManualPaymentListItem | ExpenseListItem;

/** Where the view holds the bills of each kind, and how their list goes on. */
const FIELDS = {
  receipt: { rows: 'financeReceipts', page: 'financeReceiptsPage' },
  payment: { rows: 'financePayments', page: 'financePaymentsPage' },
  expense: { rows: 'financeExpenses', page: 'financeExpensesPage' },
} as const;

export function rowsOf(view: CatalogView, kind: MoneyKind): readonly MoneyRow[] {
  return view[FIELDS[kind].rows] ?? [];
}

export function pageOf(view: CatalogView, kind: MoneyKind): ListPage | undefined {
  return view[FIELDS[kind].page];
}

/** The next page of one list after its rows so far; the other lists stay as they were. */
export function appendPage(kind: MoneyKind, view: CatalogView, answer: CatalogView): CatalogView {
  const { rows, page } = FIELDS[kind];
  const bills = new Map<string, MoneyRow>();
  for (const row of [...rowsOf(view, kind), ...rowsOf(answer, kind)]) {
    if (!bills.has(row.billNo)) bills.set(row.billNo, row);
  }
  const lists = Object.values(FIELDS).flatMap((fields) => [fields.rows, fields.page]);
  const kept = Object.fromEntries(lists.map((field) => [field, view[field]]));
  return { ...answer, ...kept, [rows]: [...bills.values()], [page]: answer[page] };
}
