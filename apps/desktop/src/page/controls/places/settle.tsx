import type { KeyboardEvent, MouseEvent, ReactNode } from 'react';
import { leadToMistake } from '../entry/submit.ts';
import styles from './settle.module.css';
import { isPressToSettle, leadToCorner } from './settle-key.ts';

export interface SettleProps {
  readonly label: string;
  /** Under a single panel. */
  readonly size?: 's';
  /** A foot of one row, for work without a payment. */
  readonly rows?: 1;
  /** The corner, a `<Total>`. */
  readonly total: ReactNode;
  /** Gauges and choices. */
  readonly children?: ReactNode;
  /** The bill that the fields belong to. For another one they begin anew, even where they hold an invalid text. */
  readonly bill?: string;
}

/**
 * The foot: what is still to be said about the thing in hand, and the corner, to which Enter leads from each field, and
 * which Ctrl Enter presses here.
 */
export function Settle({ label, size, rows, total, children, bill }: SettleProps) {
  return (
    <section
      className={styles.settle}
      aria-label={label}
      data-size={size}
      data-rows={rows}
      onKeyDown={handleKey}
      onClickCapture={holdCorner}
    >
      <div key={bill} className={styles.settleFields}>
        {children}
      </div>
      {total}
    </section>
  );
}

/** Keeps the corner from ending the work while a field of the work or of the foot holds an invalid text. */
function holdCorner(event: MouseEvent<HTMLElement>): void {
  const { currentTarget: foot, target } = event;
  if (!(target instanceof Element) || !target.closest('[data-corner]')) return;
  const open = foot.closest('main')?.querySelectorAll('[data-surface="workspace"]') ?? [];
  if (!leadToMistake(...open, foot)) return;
  event.preventDefault();
  event.stopPropagation();
}

function handleKey(event: KeyboardEvent<HTMLElement>): void {
  const { target, currentTarget } = event;
  if (isPressToSettle(event)) pressCorner(event);
  else if (leadsOn(target, currentTarget) && !event.defaultPrevented) {
    leadToCorner(event);
    if (event.defaultPrevented && target === document.activeElement) leadToMissing(currentTarget);
  }
}

/** The corner is off as long as something is still to be typed. */
function leadToMissing(foot: HTMLElement): void {
  [...foot.querySelectorAll('input')].find(({ value, disabled }) => !value && !disabled)?.focus();
}

/** A field of a form is left to that: Enter submits it. A payment that was clicked has nothing more to do for Enter. */
function leadsOn(target: EventTarget, foot: HTMLElement): boolean {
  if (!(target instanceof Element && foot.contains(target))) return false;
  return target instanceof HTMLInputElement
    ? !target.form
    : target.matches('[role="radio"][aria-checked="true"]');
}

function pressCorner(event: KeyboardEvent<HTMLElement>): void {
  event.preventDefault();
  const corner = event.currentTarget.querySelector<HTMLElement>('[data-corner]');
  // Away from the payment, whose fields would take what is typed for the next bill.
  corner?.focus({ focusVisible: true });
  corner?.click();
}
