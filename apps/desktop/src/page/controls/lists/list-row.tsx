import type { LongListProps } from './long-list.tsx';
import recordStyles from './record-list.module.css';
import tableStyles from './table.module.css';

interface ListRowProps<Row>
  extends Pick<LongListProps<Row>, 'look' | 'children' | 'toneOf' | 'onChoose' | 'onOpen' | 'detailsOf'> {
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
  const choose = onChoose && (() => onChoose(row));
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
        <p className={tableStyles.tableRow}>{cells}</p>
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
