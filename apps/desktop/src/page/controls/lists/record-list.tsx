import { Children, type KeyboardEvent, type MouseEvent, type ReactNode } from 'react';
import { Toolbar, type ToolbarProps } from '../actions/toolbar.tsx';
import { rowsOf, rowWithKeys } from './list-keys.ts';
import styles from './record-list.module.css';

export interface RecordListProps {
  readonly label: string;
  /** Stands in place of a list without rows. */
  readonly empty?: string;
  readonly className?: string;
  readonly children?: ReactNode;
}

/** Few records, up and down lead through them; any number of them is a `<LongList>`, or drawn by `useRowsInSight`. */
export function RecordList({ label, empty, className, children }: RecordListProps) {
  if (empty && Children.toArray(children).length === 0)
    return <p className={styles.recordListEmpty}>{empty}</p>;
  return (
    <ul
      className={className}
      aria-label={label}
      onKeyDown={moveToRow}
      onMouseDown={(event) => buttonOf(event) && event.preventDefault()}
      onClickCapture={(event) => buttonOf(event)?.focus()}
    >
      {children}
    </ul>
  );
}

/** The pressed button. It gets the keyboard after the click, because a row above may close then and move it away. */
function buttonOf({ target }: MouseEvent<HTMLElement>): HTMLButtonElement | null {
  return target instanceof Element ? target.closest('button') : null;
}

/** Up and down lead from the first button of a row to that of the next, and the keys for more to one further on. */
export function moveToRow(event: KeyboardEvent<HTMLElement>): void {
  const { target } = event;
  if (!(target instanceof HTMLButtonElement) || event.defaultPrevented) return;
  const next = rowWithKeys(event, rowsOf(target.closest('ul')));
  if (!next) return;
  event.preventDefault();
  next.querySelector<HTMLElement>('button:enabled')?.focus();
}

export interface RecordRowProps {
  readonly tone?: 'pending' | 'void' | undefined;
  /** The record in hand: it shows its actions. Where none is taken in hand, all of them do. */
  readonly isCurrent?: boolean;
  readonly actions?: ReactNode;
  /** Stands below the actions, such as more `<RecordActions>` with fields. */
  readonly details?: ReactNode;
  /** Takes the record in hand. */
  readonly onClick?: (() => void) | undefined;
  /** Whether the details are open, where a click opens and closes them. */
  readonly isOpen?: boolean;
  /** The row is the label of the box to tick that it begins with. */
  readonly isLabel?: boolean;
  /** `<b>` for its name, `<Money>` for its figure, `<small>` for what else is known, two to a line. */
  readonly children: ReactNode;
}

/** A record in two lines, and what can be done with it. */
export function RecordRow(props: RecordRowProps) {
  const { tone, isCurrent, actions, details, onClick, isOpen, isLabel, children } = props;
  return (
    <li
      className={styles.recordRow}
      data-tone={tone}
      data-open={isCurrent === undefined || undefined}
      aria-current={isCurrent || undefined}
    >
      {onClick ? (
        <button type="button" className={styles.recordRowMain} aria-expanded={isOpen} onClick={onClick}>
          {children}
        </button>
      ) : (
        <RecordText isLabel={isLabel}>{children}</RecordText>
      )}
      {actions && <RecordActions>{actions}</RecordActions>}
      {details}
    </li>
  );
}

function RecordText({ isLabel, children }: Pick<RecordRowProps, 'isLabel' | 'children'>) {
  const Element = isLabel ? 'label' : 'div';
  return <Element className={styles.recordRowMain}>{children}</Element>;
}

/** The actions of a record, shown only for the record in hand. */
export function RecordActions({ onSubmit, children }: Pick<ToolbarProps, 'onSubmit' | 'children'>) {
  return (
    <Toolbar className={styles.recordRowActions} onSubmit={onSubmit}>
      {children}
    </Toolbar>
  );
}
