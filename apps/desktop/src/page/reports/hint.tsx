import styles from './reports.module.css';

export const WAITING = '正在统计…';

/** Stands in place of figures that there are not, or not yet. */
export function Hint({ children }: { readonly children: string }) {
  return <p className={styles.hint}>{children}</p>;
}
