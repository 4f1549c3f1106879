import {
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  type RefObject,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
} from 'react';
import { isComposing } from '../../keys/index.ts';
import { Toolbar } from '../actions/toolbar.tsx';
import { classNames } from '../class-names.ts';
import panelStyles from '../places/panel.module.css';
import { listEntries } from './list-entries.ts';
import { rowAfterKey } from './list-keys.ts';
import { ListRow, type RowLook } from './list-row.tsx';
import recordStyles from './record-list.module.css';
import tableStyles from './table.module.css';
import { useWindow } from './use-window.ts';

export interface LongListHandle {
  /** Lets a search field beside the list keep the focus while its keys move the choice. */
  handleKey(event: KeyboardEvent): void;
  focus(): void;
  /** Goes on in the list from a search, whose key moves the choice there first. */
  take(event: KeyboardEvent): void;
}

export interface LongListProps<Row> extends RowLook<Row> {
  readonly label: string;
  readonly rows: readonly Row[];
  readonly keyOf: (row: Row) => string;
  /** Rows with the same text stand below one heading, such as a day. */
  readonly headingOf?: (row: Row) => string;
  /** The key of the chosen row. */
  readonly chosen?: string | undefined;
  /** About as high as a row is. Where rows are much higher than usual, too many would be drawn at first. */
  readonly rowHeight?: number;
  /** Headings of the columns, a `<TableHead>`. */
  readonly head?: ReactNode;
  /** Stands after the last row, such as a button for more. */
  readonly end?: ReactNode;
  readonly className?: string | undefined;
  readonly ref?: Ref<LongListHandle>;
}

/** Home and End stay with the text that is searched for, and Enter is the search's own. */
const SEARCH_KEYS = ['ArrowDown', 'ArrowUp', 'PageDown', 'PageUp'];

/** For a search above a list: its keys move the choice there, once what was typed before them is found. */
export function leadToList(
  list: RefObject<LongListHandle | null>,
  whenShown: (lead: () => void) => void,
): (event: KeyboardEvent) => void {
  return (event) => {
    if (SEARCH_KEYS.includes(event.key)) whenShown(() => list.current?.handleKey(event));
  };
}

/** A list of any length, which renders only the rows in sight. */
export function LongList<Row>(props: LongListProps<Row>) {
  const {
    label,
    look,
    rows,
    keyOf,
    headingOf,
    chosen,
    onChoose,
    onOpen,
    detailsOf,
    head,
    end,
    className,
    ref,
  } = props;
  const id = useId();
  const list = useRef<HTMLUListElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the two functions read nothing but the row.
  const entries = useMemo(() => listEntries(rows, keyOf, headingOf), [rows]);
  const window = useWindow(list, entries, props.rowHeight);
  const chosenEntry = entries.findIndex((entry) => entry.kind === 'row' && entry.key === chosen);

  function handleKey(event: KeyboardEvent): void {
    if (event.ctrlKey || event.metaKey || event.altKey || isComposing(event)) return;
    const current = rows.findIndex((row) => keyOf(row) === chosen);
    const row = rows[current];
    if (event.key === 'Enter' && onOpen && row) {
      event.preventDefault();
      onOpen(row);
      return;
    }
    const next = rows[rowAfterKey(event.key, current, rows.length, window.page()) ?? -1];
    if (!next || !onChoose) return;
    event.preventDefault();
    onChoose(next);
    const key = keyOf(next);
    window.reveal(entries.findIndex((entry) => entry.kind === 'row' && entry.key === key));
  }

  const focus = (): void => list.current?.focus();
  const take = (event: KeyboardEvent): void => {
    handleKey(event);
    focus();
  };
  useImperativeHandle(ref, () => ({ handleKey, focus, take }));

  // A list may open with its choice far down.
  // biome-ignore lint/correctness/useExhaustiveDependencies: later on the keys keep the choice in sight.
  useLayoutEffect(() => {
    if (chosenEntry >= 0) window.reveal(chosenEntry);
  }, []);

  const isListbox = Boolean(onChoose) && !detailsOf;
  const renderEntry = (index: number): ReactNode => {
    const entry = entries[index];
    if (!entry) return null;
    if (entry.kind === 'heading') {
      return (
        <li key={entry.key} className={tableStyles.tableHead} role={isListbox ? 'presentation' : undefined}>
          <span>{entry.text}</span>
        </li>
      );
    }
    return (
      <ListRow
        {...props}
        key={entry.key}
        id={id + index}
        index={index}
        row={entry.row}
        isChosen={index === chosenEntry}
        isOption={isListbox}
        measure={window.measure}
      />
    );
  };

  return (
    <ul
      ref={list}
      className={classNames(look === 'table' ? tableStyles.table : panelStyles.panelBody, className)}
      aria-label={label}
      tabIndex={onChoose ? 0 : undefined}
      {...(isListbox && {
        role: 'listbox',
        'aria-activedescendant': window.visible.includes(chosenEntry) ? id + chosenEntry : undefined,
      })}
      onKeyDown={(event) => {
        if (event.target === event.currentTarget) handleKey(event);
      }}
    >
      {head}
      {window.pinned !== undefined && renderEntry(window.pinned)}
      <Gap height={window.above} />
      {window.visible.map(renderEntry)}
      <Gap height={window.below} />
      {end && (
        <li className={look === 'records' ? recordStyles.recordRowMain : undefined}>
          <Toolbar>{end}</Toolbar>
        </li>
      )}
    </ul>
  );
}

/** Stands in for rows out of sight. */
function Gap({ height }: { readonly height: number }) {
  return height > 0 && <li role="presentation" style={{ height }} />;
}
