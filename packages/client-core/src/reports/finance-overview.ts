import type { Database } from '@marwinto/object-store';
import { buildEffectiveBusinessSql } from '@marwinto/shared/documents';
import { centsToUnit, safeAdd, sqlRoundHalfUpCents } from '@marwinto/shared/money';
import {
  computeFinanceNetInflow,
  type FinanceOverview,
  type FinanceReceiptRow,
  summarizeFinanceOverviewRows,
} from '@marwinto/shared/reports';
import { topUpReceiptLabel } from '@marwinto/shared/retail';
import { formatReferenceTypeLabel } from '@marwinto/shared/vocabulary';
import type { ReportScope } from './range.ts';

interface MoneyTable {
  readonly table: string;
  readonly dateColumn: string;
  /** The columns that decide how a row counts, beside the sign of its amount. */
  readonly kinds: Readonly<Record<string, string>>;
}

const RECEIPTS: MoneyTable = {
  table: 'receipts',
  dateColumn: 'receipt_date',
  kinds: { receiptKind: 'receipt_kind', referenceType: 'reference_type', paymentMethod: 'payment_method' },
};
const PAYMENTS: MoneyTable = {
  table: 'payments',
  dateColumn: 'payment_date',
  kinds: { referenceType: 'reference_type', paymentMethod: 'payment_method' },
};
const EXPENSES: MoneyTable = { table: 'expenses', dateColumn: 'expense_date', kinds: {} };

/** The money of the period by where it came from and where it went. Reversed money doesn't count. */
export function getFinanceOverview(database: Database, scope: ReportScope): FinanceOverview {
  return summarizeFinanceOverviewRows(
    {
      receipts: sumAlike(database, scope, RECEIPTS),
      payments: sumAlike(database, scope, PAYMENTS),
      expenses: sumAlike(database, scope, EXPENSES),
    },
    sourceNameOf,
  );
}

/** All money that came in less all that went out, stored value too. */
export function sumAccountFlows(database: Database, scope: ReportScope): number {
  const sumOf = (money: MoneyTable): number =>
    safeAdd(...sumAlike(database, scope, money).map(({ amount }) => amount));
  return computeFinanceNetInflow({
    receipts: sumOf(RECEIPTS),
    payments: sumOf(PAYMENTS),
    expenses: sumOf(EXPENSES),
  });
}

function sourceNameOf(source: string): string {
  return topUpReceiptLabel(source) ?? formatReferenceTypeLabel(source);
}

/** Sums the rows that count alike, so that a year's money is never loaded row by row. */
function sumAlike(
  { storage }: Database,
  { tenantId, shopId, startMs, endMs }: ReportScope,
  { table, dateColumn, kinds }: MoneyTable,
): FinanceReceiptRow[] {
  const columns = Object.entries(kinds).map(([name, column]) => `h.${column} as ${name}, `);
  const groups = [...Object.values(kinds).map((column) => `h.${column}`), 'h.amount < 0'];
  const isEffective = buildEffectiveBusinessSql({ table, alias: 'h', dialect: 'sqlite', tenantId });
  const rows = storage.all<{ cents: number } & Omit<FinanceReceiptRow, 'amount'>>(
    `select ${columns.join('')}sum(${sqlRoundHalfUpCents('h.amount')}) as cents
    from ${table} h where h.tenant_id = ? and h.is_deleted = 0 and h.${dateColumn} between ? and ?
      ${shopId ? 'and +h.shop_id = ?' : ''} and ${isEffective}
    group by ${groups.join(', ')} order by min(h.${dateColumn})`,
    [tenantId, startMs, endMs, ...(shopId ? [shopId] : [])],
  );
  return rows.map(({ cents, ...kind }) => ({ ...kind, amount: centsToUnit(cents) }));
}
