import type { ReactNode } from 'react';
import styles from './sheet.module.css';

export interface SheetProps {
  readonly label?: string;
  /** Holds figures to edit, reaches from edge to edge of a panel, shares its columns, or is read from a metre away. */
  readonly look?: 'edit' | 'edge' | 'even' | 'large';
  /** Some rows have a `<Bar>`. Finding that out with `:has()` would restyle all rows for each new one. */
  readonly hasBars?: boolean;
  /** `<thead>`, `<tbody>`, and `<tfoot>` for their sum; cells of words have `data-kind="text"`, one with a `<Bar>` has "bar". */
  readonly children: ReactNode;
}

/** A table that finds its own columns: names to the left, figures to the right. */
export function Sheet({ label, look, hasBars, children }: SheetProps) {
  return (
    <table
      className={styles.sheet}
      aria-label={label}
      data-edit={look === 'edit' || undefined}
      data-bars={hasBars}
      data-edge={look === 'edge' || undefined}
      data-look={look === 'even' ? look : undefined}
      data-size={look === 'large' ? 'l' : undefined}
    >
      {children}
    </table>
  );
}
