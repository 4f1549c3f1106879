import { yuanText } from '@marwinto/shared/money';
import type { PartnerEntry } from '../../bills/index.ts';

/** What the customer owes, or what the shop holds for him; empty while nobody knows. */
export function customerBalanceText({ balance, isDefaultWalkIn }: PartnerEntry): string {
  if (balance === undefined || isDefaultWalkIn) return '';
  const amount = yuanText(Math.abs(balance));
  return balance < 0 ? `预收款 ${amount}` : `欠款 ${amount}`;
}
