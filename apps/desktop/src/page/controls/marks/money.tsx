import { amountText, isFiniteNumber, toCents } from '@marwinto/shared/money';
import type { ReactNode } from 'react';
import { classNames } from '../class-names.ts';
import styles from './money.module.css';

export interface MoneyProps {
  /** Yuan; without a number a dash stands in place of the sum. */
  readonly amount: number | null | undefined;
  /** False leaves out the yuan sign, where a heading or a column says what is counted. */
  readonly sign?: boolean;
  /** A word before the sum, such as 净额. */
  readonly label?: string;
  readonly className?: string;
  /** Words in place of the sum. */
  readonly children?: ReactNode;
}

/** A sum: the whole is read, the sign and the cents stand back. */
export function Money({ amount, sign = true, label, className, children }: MoneyProps) {
  return (
    <data className={classNames(styles.money, className)} value={isFiniteNumber(amount) ? amount : ''}>
      {label && <small>{label} </small>}
      {children ?? (isFiniteNumber(amount) ? <Digits amount={amount} sign={sign} /> : '—')}
    </data>
  );
}

function Digits({ amount, sign }: { readonly amount: number; readonly sign: boolean }) {
  const [whole, cents] = amountText(Math.abs(amount)).split('.');
  return (
    <>
      {toCents(amount) < 0 && '−'}
      {sign && <small>¥</small>}
      {whole}
      {cents && <small>.{cents}</small>}
    </>
  );
}
