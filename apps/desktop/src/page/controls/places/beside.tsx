import type { ReactNode } from 'react';
import styles from './beside.module.css';

/** The work in hand, and beside it what belongs to it, such as pictures or a printed ticket. */
export function Beside({ children }: { readonly children: ReactNode }) {
  return (
    <div className={styles.beside} data-parts>
      {children}
    </div>
  );
}
