import styles from './reports.module.css';

export const WAITING = '正在统计…';

/** Stands in place of figures that are missing, or still on their way. */
export function Hint({ children }: { readonly children: string }) {
  return <p className={styles.hint}>{children}</p>;
}
