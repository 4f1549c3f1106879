import type { ReactNode } from 'react';
import recordStyles from './record-list.module.css';
import tableStyles from './table.module.css';

/** The look of a list's rows, and what can be done with them. */
export interface RowLook<Row> {
  /** Rows in the columns that `className` sets as `--columns`, or records in two lines. */
  readonly look: 'table' | 'records';
  /** The cells of a row: `<b>` for its name, `<Money>` for its sum, `<span>` or `<small>` for the rest. */
  readonly children: (row: Row) => ReactNode;
  readonly toneOf?: (row: Row) => 'void' | 'pending' | undefined;
  /** Up and down, a click, or a key passed on by `handleKey`. */
  readonly onChoose?: (row: Row) => void;
  /** Enter or a double click. */
  readonly onOpen?: (row: Row) => void;
  /** The details that the chosen row shows below its cells: its parts and its buttons. */
  readonly detailsOf?: (row: Row) => ReactNode;
}

interface ListRowProps<Row> extends RowLook<Row> {
  readonly id: string;
  readonly index: number;
  readonly row: Row;
  readonly isChosen: boolean;
  /** The list is one to choose from; else its rows hold buttons of their own. */
  readonly isOption: boolean;
  readonly measure: (element: Element | null) => void;
}

/** One row of a long list. */
export function ListRow<Row>(props: ListRowProps<Row>) {
  const { id, index, row, look, children, toneOf, onChoose, onOpen, detailsOf, isChosen, isOption } = props;
  const cells = children(row);
  const details = isChosen && detailsOf?.(row);
  const attributes = {
    ref: props.measure,
    id,
    'data-index': index,
    'data-tone': toneOf?.(row),
    ...(isOption ? { role: 'option', 'aria-selected': isChosen } : { 'aria-current': isChosen || undefined }),
  };
  // Buttons in an open row may remove it, so a click there must not choose the row again.
  const choose = onChoose && !details ? () => onChoose(row) : undefined;
  const open = onOpen && (() => onOpen(row));

  if (look === 'records') {
    return (
      // biome-ignore lint/a11y/useKeyWithClickEvents: the list has the keys.
      <li {...attributes} className={recordStyles.recordRow} onClick={choose} onDoubleClick={open}>
        <div className={recordStyles.recordRowMain}>{cells}</div>
        {details}
      </li>
    );
  }
  if (details) {
    return (
      <li {...attributes} className={tableStyles.tableOpen}>
        <p className={tableStyles.tableRow} data-tone={attributes['data-tone']}>
          {cells}
        </p>
        {details}
      </li>
    );
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the list has the keys.
    <li {...attributes} className={tableStyles.tableRow} onClick={choose} onDoubleClick={open}>
      {cells}
    </li>
  );
}
