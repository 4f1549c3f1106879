import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import { formatCurrencyFixed } from '@marwinto/shared/money';
import { memo } from 'react';
import { Money } from '../../controls/index.ts';

/** What a partner and the shop owe each other. */
export interface PartnerStanding {
  /** 待收 or 预收款, 待付 or 预付款. */
  readonly caption: string;
  /** Never negative. */
  readonly amount: number;
  /** Words that say all of it. */
  readonly label?: string | undefined;
  /** What a customer can spend, where there is such a thing. */
  readonly storedValue?: number;
}

/** Where the shop keeps stored value, that word means nothing else: an advance on the account is called one. */
export function standingOf(
  partner: Pick<
    AdminPartnerItem,
    'partnerType' | 'balance' | 'balanceLabel' | 'storedValueBalance' | 'isDefaultWalkIn'
  >,
  isRetail: boolean,
): PartnerStanding {
  const {
    partnerType,
    balance,
    balanceLabel,
    storedValueBalance: storedValue = 0,
    isDefaultWalkIn,
  } = partner;
  const isCustomer = partnerType === 'customer';
  const caption = balance < 0 ? (isCustomer ? '预收款' : '预付款') : isCustomer ? '待收' : '待付';
  const standing = { caption, amount: Math.abs(balance) };
  const hasStoredValue = isCustomer && (isRetail || storedValue > 0);
  if (!hasStoredValue) return { ...standing, label: balanceLabel };
  return isDefaultWalkIn ? standing : { ...standing, storedValue };
}

/** What isn't shown need not be missing. */
export function phoneTextOf({ phone, isPhoneHidden }: AdminPartnerItem): string {
  return phone ?? (isPhoneHidden ? HIDDEN_VALUE : '未填联系电话');
}

export interface PartnerCellsProps {
  readonly partner: AdminPartnerItem;
  readonly isRetail: boolean;
}

/** A partner in a list of records. Drawn once: neither scrolling nor another choice changes what a row says. */
export const PartnerCells = memo(({ partner, isRetail }: PartnerCellsProps) => {
  const { name } = partner;
  const { caption, amount, label, storedValue } = standingOf(partner, isRetail);
  const stored =
    storedValue !== undefined && `本店储值 ${formatCurrencyFixed(storedValue, { grouping: true })}`;
  return (
    <>
      <i aria-hidden="true">{[...name][0]}</i>
      <b>{name}</b>
      <Money amount={amount}>{label}</Money>
      <small>{phoneTextOf(partner)}</small>
      <small>{!label && [caption, stored].filter(Boolean).join(' · ')}</small>
    </>
  );
});
