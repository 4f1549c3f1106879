import {
  isCancellationReferenceType,
  normalizeFinanceCancellationSource,
} from '../../documents/cancellation.ts';
import { safeAdd, safeSubtract } from '../../money/amount.ts';
import { STORED_VALUE_METHOD, STORED_VALUE_TOP_UP } from '../../retail/settlement.ts';
import { formatPaymentMethodLabel } from '../../vocabulary/labels.ts';

/** A row of money, or the sum of several that differ in nothing but their amount. */
export interface FinancePaymentRow {
  readonly amount: number;
  readonly paymentMethod?: string | null | undefined;
  readonly referenceType?: string | null | undefined;
}

export interface FinanceReceiptRow extends FinancePaymentRow {
  readonly receiptKind?: string | null | undefined;
}

export interface FinanceRows {
  readonly receipts: readonly FinanceReceiptRow[];
  readonly payments: readonly FinancePaymentRow[];
  readonly expenses: readonly { readonly amount: number }[];
}

export interface FinanceSourceAmount {
  readonly source: string;
  readonly sourceName: string;
  readonly amount: number;
}

export interface FinanceMethodAmount {
  readonly method: string;
  readonly methodName: string;
  readonly amount: number;
}

export interface FinanceOverview {
  readonly totalIncome: number;
  readonly totalExpense: number;
  readonly incomeBySource: readonly FinanceSourceAmount[];
  readonly expenseBySource: readonly FinanceSourceAmount[];
  readonly incomeByPaymentMethod: readonly FinanceMethodAmount[];
}

/** Sums by key, in the order in which the keys came up. */
class Sums {
  private readonly sums = new Map<string, number>();

  add(key: string, amount: number): void {
    this.sums.set(key, safeAdd(this.sums.get(key) ?? 0, amount));
  }

  total(): number {
    return safeAdd(...this.sums.values());
  }

  list<Row>(toRow: (key: string, amount: number) => Row): Row[] {
    return Array.from(this.sums)
      .filter(([, amount]) => amount !== 0)
      .map(([key, amount]) => toRow(key, amount));
  }
}

/** Money that came in and went out. What was paid from stored value came in when that was topped up. */
export function summarizeFinanceOverviewRows(
  { receipts, payments, expenses }: FinanceRows,
  getSourceName: (source: string) => string,
): FinanceOverview {
  const income = new Sums();
  const incomeByMethod = new Sums();
  const spent = new Sums();

  for (const receipt of receipts.filter(isExternal)) {
    const { amount, receiptKind, referenceType, paymentMethod } = receipt;
    const source =
      receiptKind === STORED_VALUE_TOP_UP
        ? STORED_VALUE_TOP_UP
        : normalizeFinanceCancellationSource(referenceType, 'other');
    // A cancellation takes back on the side on which the cancelled row was counted.
    const isIncome = isCancellationReferenceType(referenceType) ? amount <= 0 : amount >= 0;
    if (isIncome) {
      income.add(source, amount);
      incomeByMethod.add(paymentMethod || 'other', amount);
    } else {
      spent.add(source, -amount);
    }
  }
  for (const { amount, referenceType } of payments.filter(isExternal)) {
    spent.add(normalizeFinanceCancellationSource(referenceType, 'purchase'), amount);
  }
  for (const { amount } of expenses) spent.add('expense', amount);

  const toSource = (source: string, amount: number) => ({
    source,
    sourceName: getSourceName(source),
    amount,
  });
  return {
    totalIncome: income.total(),
    totalExpense: spent.total(),
    incomeBySource: income.list(toSource),
    expenseBySource: spent.list(toSource),
    incomeByPaymentMethod: incomeByMethod.list((method, amount) => ({
      method,
      methodName: formatPaymentMethodLabel(method),
      amount,
    })),
  };
}

/** Positive: more came in than went out. */
export function computeFinanceNetInflow(money: {
  readonly receipts: number;
  readonly payments: number;
  readonly expenses: number;
}): number {
  return safeSubtract(money.receipts, safeAdd(money.payments, money.expenses));
}

function isExternal({ paymentMethod }: FinancePaymentRow): boolean {
  return paymentMethod !== STORED_VALUE_METHOD;
}
