import type { ReactNode } from 'react';
import styles from './sums.module.css';

export interface Addend {
  readonly label: string;
  readonly value: ReactNode;
  /** What the lines above come to. */
  readonly isTotal?: boolean;
}

export interface SumsProps {
  readonly items: readonly Addend[];
  /** Between the lines of a bill and the total in the corner. */
  readonly align?: 'end';
}

/** What is added and taken away, line by line as on paper. */
export function Sums({ items, align }: SumsProps) {
  return (
    <dl className={styles.sums} data-align={align}>
      {items.map(({ label, value, isTotal }) => (
        <div key={label} data-total={isTotal || undefined}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
