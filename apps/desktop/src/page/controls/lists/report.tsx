import type { ReactNode } from 'react';
import styles from './report.module.css';

/** Figures, tables and sums, one below the other. */
export function Report({ children }: { readonly children: ReactNode }) {
  return <div className={styles.report}>{children}</div>;
}

export interface ReportColumnsProps {
  /** For sums, which need little room. */
  readonly size?: 's';
  /** `<section>`s with an `<h3>`. */
  readonly children: ReactNode;
}

/** The same side by side, in as many columns as fit. */
export function ReportColumns({ size, children }: ReportColumnsProps) {
  return (
    <div className={styles.reportColumns} data-size={size}>
      {children}
    </div>
  );
}
