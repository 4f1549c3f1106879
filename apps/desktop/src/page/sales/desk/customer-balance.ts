import { formatCurrencyFixed } from '@marwinto/shared/money';
import type { PartnerEntry } from '../../bills/index.ts';

/** What the customer owes, or what the shop holds for him; empty while nobody knows. */
export function customerBalanceText({ balance, isDefaultWalkIn }: PartnerEntry): string {
  if (balance === undefined || isDefaultWalkIn) return '';
  const amount = formatCurrencyFixed(Math.abs(balance), { grouping: true });
  return balance < 0 ? `预收 ${amount}` : `欠款 ${amount}`;
}
