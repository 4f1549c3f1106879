import { toDebtSnapshotNumber } from './partner-period.ts';

/** What a customer owes the shop; negative when the shop holds the customer's money. */
export type SignedArAmount = number | string | null | undefined;

export interface SignedArBalance {
  readonly kind: 'debt' | 'stored_value' | 'settled';
  readonly signedAmount: number;
  /** The amount without its sign. */
  readonly displayAmount: number;
}

export interface SignedArBalanceLabels {
  readonly debt: string;
  readonly storedValue: string;
  /** The label of a balance of zero; absent: that of a debt. */
  readonly settled?: 'debt' | 'storedValue' | undefined;
}

export interface SignedArBalanceDisplay extends SignedArBalance {
  readonly label: string;
}

export type SignedArDebtPrint = Pick<SignedArBalanceDisplay, 'label' | 'displayAmount'>;

export interface DebtPrintOptions {
  /** Prints a credit as a negative debt, as tickets without stored value always have. */
  readonly legacySignedDebt?: boolean | undefined;
}

export const SIGNED_AR_BALANCE_LABELS = {
  cumulative: { debt: '累计欠款', storedValue: '本店储值余额' },
  previous: { debt: '上次欠款', storedValue: '上次余额' },
  current: { debt: '本次欠款', storedValue: '本次余额' },
} as const satisfies Readonly<Record<string, SignedArBalanceLabels>>;

export function describeSignedArBalance(balance: SignedArAmount): SignedArBalance {
  const amount = toDebtSnapshotNumber(balance);
  if (amount > 0) return { kind: 'debt', signedAmount: amount, displayAmount: amount };
  if (amount < 0) return { kind: 'stored_value', signedAmount: amount, displayAmount: -amount };
  return { kind: 'settled', signedAmount: 0, displayAmount: 0 };
}

export function resolveSignedArBalanceDisplay(
  balance: SignedArAmount,
  labels: SignedArBalanceLabels,
): SignedArBalanceDisplay {
  const described = describeSignedArBalance(balance);
  const isStoredValue =
    described.kind === 'stored_value' || (described.kind === 'settled' && labels.settled === 'storedValue');
  return { ...described, label: isStoredValue ? labels.storedValue : labels.debt };
}

export function resolveSignedArDebtPrint(
  balance: SignedArAmount,
  labels: SignedArBalanceLabels,
  { legacySignedDebt }: DebtPrintOptions = {},
): SignedArDebtPrint {
  const { label, signedAmount, displayAmount } = resolveSignedArBalanceDisplay(balance, labels);
  return legacySignedDebt === true
    ? { label: labels.debt, displayAmount: signedAmount }
    : { label, displayAmount };
}

/** The print line for what an exchange alone left unpaid. The legacy mode only changes the label of a credit. */
export function describeSalesExchangeCurrentBalancePrint(
  currentBalance: SignedArAmount,
  { legacySignedDebt }: DebtPrintOptions = {},
): SignedArDebtPrint {
  const { current } = SIGNED_AR_BALANCE_LABELS;
  return resolveSignedArDebtPrint(currentBalance, {
    debt: current.debt,
    storedValue: legacySignedDebt === true ? '本次结余' : current.storedValue,
    settled: 'storedValue',
  });
}
