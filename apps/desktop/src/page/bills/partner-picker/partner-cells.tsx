import { HIDDEN_VALUE } from '@marwinto/shared/access';
import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import { toCents, yuanText } from '@marwinto/shared/money';
import { memo } from 'react';
import { Money } from '../../controls/index.ts';
import styles from './partner-cells.module.css';

interface NamedAmount {
  /** 待收 or 预收款, 待付 or 预付款, 本店储值. */
  readonly caption: string;
  /** Never negative. */
  readonly amount: number;
}

/** How a partner stands with the shop: the figure that counts, and what there is besides. */
export interface PartnerStanding extends NamedAmount {
  /** How the archive says all of it. */
  readonly label?: string | undefined;
  readonly besides?: NamedAmount;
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
  const account = { caption, amount: Math.abs(balance) };
  const hasStoredValue = isCustomer && (isRetail || storedValue > 0);
  if (!hasStoredValue) return { ...account, label: balanceLabel };
  if (isDefaultWalkIn) return account;
  const stored = { caption: '本店储值', amount: storedValue };
  if (!isRetail) return { ...account, besides: stored };
  return toCents(balance) === 0 ? stored : { ...stored, besides: account };
}

/** Tells a hidden phone number from a missing one. */
export function phoneTextOf({ phone, isPhoneHidden }: AdminPartnerItem): string {
  return phone ?? (isPhoneHidden ? HIDDEN_VALUE : '未填联系电话');
}

export interface PartnerCellsProps {
  readonly partner: AdminPartnerItem;
  readonly isRetail: boolean;
  /** Stands in place of the figure and its name. */
  readonly label?: string | undefined;
}

/** A partner in a list of records. Drawn once: neither scrolling nor another choice changes what a row says. */
export const PartnerCells = memo(({ partner, isRetail, label }: PartnerCellsProps) => {
  const { name } = partner;
  const { caption, amount, besides } = standingOf(partner, isRetail);
  return (
    <>
      <i aria-hidden="true">{[...name][0]}</i>
      <b>{name}</b>
      <Money amount={amount} className={PAID_AHEAD.has(caption) ? styles.paidAhead : undefined}>
        {label}
      </Money>
      <small>{phoneTextOf(partner)}</small>
      <small>{!label && [caption, besides && namedAmountText(besides)].filter(Boolean).join(' · ')}</small>
    </>
  );
});

const PAID_AHEAD: ReadonlySet<string> = new Set(['预收款', '预付款']);

export function namedAmountText({ caption, amount }: NamedAmount): string {
  return `${caption} ${yuanText(amount)}`;
}
