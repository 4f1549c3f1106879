import { type ReactNode, useId } from 'react';
import { Button } from '../actions/button.tsx';
import { Icon } from '../marks/icon.tsx';
import { Ridges } from '../marks/ridges.tsx';
import styles from './empty-state.module.css';

export interface EmptyStateProps {
  /** Left out where the description stands alone, such as while something is read. */
  readonly title?: string;
  readonly description?: ReactNode;
  readonly action?: { readonly label: string; readonly onClick: () => void; readonly disabled?: boolean };
  /** Fills the place of a bill or a record. */
  readonly size?: 'l';
  /** The work is done, not missing: the next thing to do follows from it. */
  readonly isDone?: boolean;
  /** The mountains of the login page at its foot. */
  readonly ridges?: boolean;
  readonly children?: ReactNode;
}

/** Nothing here yet: why, and the first thing to do. */
export function EmptyState({
  title,
  description,
  action,
  size,
  isDone = false,
  ridges = false,
  children,
}: EmptyStateProps) {
  const titleId = useId();
  return (
    <section
      className={styles.emptyState}
      data-size={size}
      role={isDone ? 'status' : undefined}
      aria-labelledby={title ? titleId : undefined}
    >
      {ridges && <Ridges />}
      {isDone && <Icon name="done" size={40} />}
      {title && <h3 id={titleId}>{title}</h3>}
      {description && <p>{description}</p>}
      {action && (
        <Button disabled={action.disabled} onClick={() => action.onClick()}>
          {action.label}
        </Button>
      )}
      {children}
    </section>
  );
}
