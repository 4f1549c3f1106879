import type { ReactNode } from 'react';
import styles from './key.module.css';

/** A key on the keyboard, drawn where it acts. */
export function Key({ children }: { readonly children: ReactNode }) {
  return <kbd className={styles.key}>{children}</kbd>;
}
