import type { ReactNode } from 'react';
import styles from './sums.module.css';

export interface Addend {
  readonly label: string;
  readonly value: ReactNode;
  /** The quantity of the goods, which stands below those of the lines. */
  readonly quantity?: string;
  /** The line is the total of those above. */
  readonly isTotal?: boolean;
  /** Shows what it is made of, or hides it again. */
  readonly onToggle?: (() => void) | undefined;
  readonly isOpen?: boolean;
}

export interface SumsProps {
  readonly items: readonly Addend[];
  /** Between the lines of a bill and the total in the corner. */
  readonly align?: 'end';
}

/** A calculation line by line, as on paper. */
export function Sums({ items, align }: SumsProps) {
  return (
    <dl className={styles.sums} data-align={align}>
      {items.map(({ label, value, quantity, isTotal, onToggle, isOpen = false }) => (
        <div key={label} data-total={isTotal || undefined}>
          <dt>
            {onToggle ? (
              <button type="button" aria-expanded={isOpen} onClick={onToggle}>
                {label}
              </button>
            ) : (
              label
            )}
          </dt>
          {quantity && <dd data-quantity>{quantity}</dd>}
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
