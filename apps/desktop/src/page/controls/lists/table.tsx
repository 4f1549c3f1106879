import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../class-names.ts';
import styles from './table.module.css';

export interface TableProps {
  readonly label?: string;
  /** Sets `--columns`. */
  readonly className?: string | undefined;
  readonly children?: ReactNode;
}

/** A list in columns, all its rows rendered; any number of them is a `<LongList>`. */
export function Table({ label, className, children }: TableProps) {
  return (
    <ol className={classNames(styles.table, className)} aria-label={label}>
      {children}
    </ol>
  );
}

/** Headings of the columns; those of figures have `data-figure`. One or two cells are a caption and its sum. */
export function TableHead({ className, ...attributes }: ComponentProps<'li'>) {
  return <li {...attributes} className={classNames(styles.tableHead, className)} />;
}

export interface TableRowProps {
  readonly tone?: 'void' | undefined;
  /** Part of a sum. */
  readonly isPart?: boolean;
  readonly children: ReactNode;
}

/** Cells: `<b>` for the name, `<Money>` for the sum, `<span data-figure>` for other figures. */
export function TableRow({ tone, isPart, children }: TableRowProps) {
  return (
    <li className={styles.tableRow} data-tone={tone} data-part={isPart || undefined}>
      {children}
    </li>
  );
}

/** A line of the parts that an open row shows, in the columns of the table. */
export function TablePart({ children }: { readonly children: ReactNode }) {
  return (
    <p className={styles.tableRow} data-part>
      {children}
    </p>
  );
}

export interface TableGroupProps {
  readonly title: string;
  readonly facts?: ReactNode;
  /** The sum of the group. */
  readonly figure?: ReactNode;
  readonly isCurrent?: boolean;
}

/** Heads one of several lists in one table. */
export function TableGroup({ title, facts, figure, isCurrent }: TableGroupProps) {
  return (
    <li className={styles.tableGroup} aria-current={isCurrent || undefined}>
      <span>
        <b>{title}</b>
        {facts}
      </span>
      {figure}
    </li>
  );
}
