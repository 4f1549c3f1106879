import type { ReactNode } from 'react';
import styles from './beside.module.css';

/** What is worked on, and beside it what belongs to it: pictures, a printed ticket. */
export function Beside({ children }: { readonly children: ReactNode }) {
  return (
    <div className={styles.beside} data-parts>
      {children}
    </div>
  );
}
