import type { ReactNode } from 'react';
import { classNames } from '../class-names.ts';
import { submitting } from '../entry/submit.ts';
import { isPressToSettle } from '../places/settle-key.ts';
import styles from './toolbar.module.css';

export interface ToolbarProps {
  /** Spreads what it holds from edge to edge. */
  readonly ends?: boolean;
  readonly wrap?: boolean;
  /** Makes it a form: fields, and a button that submits. */
  readonly onSubmit?: (() => void) | undefined;
  readonly className?: string | undefined;
  readonly children?: ReactNode;
}

/** Buttons and choices on one line, their words at the edges. */
export function Toolbar({ ends, wrap, onSubmit, className, children }: ToolbarProps) {
  const attributes = {
    className: classNames(styles.toolbar, className),
    'data-ends': ends || undefined,
    'data-wrap': wrap || undefined,
  };
  if (!onSubmit) return <div {...attributes}>{children}</div>;
  return (
    <form
      {...attributes}
      noValidate
      onSubmit={submitting(onSubmit)}
      onKeyDown={(event) => {
        // The corner is for something else.
        if (!isPressToSettle(event)) return;
        event.preventDefault();
        event.currentTarget.requestSubmit();
      }}
    >
      {children}
    </form>
  );
}
