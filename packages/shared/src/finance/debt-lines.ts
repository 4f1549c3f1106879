/*
 * Chooses the labels and amounts for the debt lines of sale and exchange tickets and for the
 * balances of a customer statement. Both ticket functions share one cumulative line, and payment
 * with stored value changes the wording as well as the amount shown.
 */
import { retailSettlementAmounts } from '../retail/settlement.ts';
import { usesStoredValue } from './settlement-presentation.ts';
import {
  type DebtPrintOptions,
  resolveSignedArDebtPrint,
  SIGNED_AR_BALANCE_LABELS,
} from './signed-balance.ts';

export interface SalesOrderDebtPrint {
  readonly paidLabel: string;
  readonly paidAmount: number;
  readonly totalLabel: string;
  readonly totalAmount: number;
}

export interface SalesExchangeDebtPrint {
  readonly showCurrentBalance: boolean;
  readonly totalLabel: string;
  readonly totalAmount: number;
}

interface DebtDocument extends DebtPrintOptions {
  readonly paymentMethod?: string | null | undefined;
  readonly totalDebt: number;
}

export function describeSalesOrderDebtSnapshotPrint(
  sale: DebtDocument & { readonly total: number; readonly paidAmount: number },
): SalesOrderDebtPrint {
  const { total, paidAmount, paymentMethod } = sale;
  const isStoredValue = usesStoredValue(paymentMethod);
  // Stored value prints the full paid amount; other methods print only the external part that the
  // settlement rules give.
  return {
    paidLabel: isStoredValue ? '本次储值支付:' : '本次付款:',
    paidAmount: isStoredValue
      ? paidAmount
      : retailSettlementAmounts(total, paidAmount, paymentMethod).externalAmount,
    ...cumulativeLine(sale),
  };
}

export function describeSalesExchangeDebtSnapshotPrint(
  exchange: DebtDocument & { readonly currentBalance: number },
): SalesExchangeDebtPrint {
  // The exchange's own balance is left out only if stored value paid for it and nothing remains.
  return {
    showCurrentBalance: !usesStoredValue(exchange.paymentMethod) || exchange.currentBalance !== 0,
    ...cumulativeLine(exchange),
  };
}

function cumulativeLine({ paymentMethod, totalDebt, legacySignedDebt }: DebtDocument) {
  const isStoredValue = usesStoredValue(paymentMethod);
  // At a total of 0 the label follows the payment: stored value if that was used, otherwise debt.
  const { label, displayAmount } = resolveSignedArDebtPrint(
    totalDebt,
    { ...SIGNED_AR_BALANCE_LABELS.cumulative, settled: isStoredValue ? 'storedValue' : 'debt' },
    // A bill paid with stored value always prints the stored value under its own label, never as a negative debt.
    { legacySignedDebt: legacySignedDebt === true && !isStoredValue },
  );
  return { totalLabel: `${label}:`, totalAmount: displayAmount };
}

export function describeCustomerStatementPeriodBalance({
  kind,
  balance,
}: {
  readonly kind: 'opening' | 'closing';
  readonly balance: number;
}): { readonly label: string; readonly absoluteAmount: number } {
  const end = kind === 'opening' ? '期初' : '期末';
  // The sign moves into the label: -30 at closing reads 期末储值余额 with 30. Zero counts as 欠款.
  return { label: end + (balance < 0 ? '储值余额' : '欠款'), absoluteAmount: Math.abs(balance) };
}
