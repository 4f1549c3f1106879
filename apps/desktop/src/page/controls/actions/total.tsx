import { type ComponentProps, type ReactNode, useLayoutEffect, useRef } from 'react';
import { Key } from '../marks/key.tsx';
import { textWidth } from '../marks/text-width.ts';
import styles from './total.module.css';

export interface TotalProps extends ComponentProps<'button'> {
  /** The name of the figure, such as 应收. */
  readonly label?: ReactNode;
  /** Ends the line of the label: what the figure is made of. */
  readonly note?: ReactNode;
  /** A `<Money>`, or another figure as `<data>`. */
  readonly figure?: ReactNode;
  /** The name of what the button does. */
  readonly action: string;
  /** The keys that press it. */
  readonly keys?: string;
  /** Nothing to end yet: it leads to what comes first. */
  readonly isWaiting?: boolean;
  /** Fits a foot of one row. */
  readonly size?: 's';
}

/** The corner: the total, and the key that ends the work in hand. */
export function Total({
  label,
  note,
  figure,
  action,
  keys,
  isWaiting = false,
  size,
  type = 'button',
  ...attributes
}: TotalProps) {
  const corner = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    const shown = corner.current?.querySelector('data');
    shown?.style.setProperty('--width', widthOf(shown).toFixed(1));
  });
  return (
    <button
      // An input method writes where the caret was last, and would take the keys back there.
      onFocus={() => getSelection()?.removeAllRanges()}
      {...attributes}
      ref={corner}
      type={type}
      className={styles.total}
      data-corner
      data-size={size}
      data-state={isWaiting ? 'waiting' : undefined}
      aria-keyshortcuts={keys === 'Ctrl Enter' ? 'Control+Enter' : undefined}
    >
      {(label || note) && (
        <span>
          {label}
          {note && <span>{note}</span>}
        </span>
      )}
      {figure}
      <span>
        {action}
        {keys && <Key>{keys}</Key>}
        {keys === 'Ctrl Enter' && <Key>Enter</Key>}
      </span>
    </button>
  );
}

/** A long figure gets smaller, and is never cut off. What stands back is half as large. */
function widthOf(text: Node): number {
  return [...text.childNodes].reduce((sum, node) => {
    if (node instanceof Element) return sum + widthOf(node) / 2;
    return sum + textWidth(node.textContent ?? '');
  }, 0);
}
