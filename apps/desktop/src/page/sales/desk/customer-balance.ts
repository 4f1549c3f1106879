import { yuanText } from '@marwinto/shared/money';
import type { PartnerEntry } from '../../bills/index.ts';

/** The customer's debt or the money that the shop holds for the customer; empty while it isn't known. */
export function customerBalanceText({ balance, isDefaultWalkIn }: PartnerEntry): string {
  if (balance === undefined || isDefaultWalkIn) return '';
  const amount = yuanText(Math.abs(balance));
  return balance < 0 ? `预收款 ${amount}` : `欠款 ${amount}`;
}
