import type { ComponentProps, ReactNode } from 'react';
import styles from './check.module.css';

export interface CheckProps extends Omit<ComponentProps<'input'>, 'type' | 'onChange' | 'size'> {
  readonly checked: boolean;
  readonly onChange: (isChecked: boolean) => void;
  /** The part of a row of fields that it takes. */
  readonly size?: 's' | 'm' | 'l';
  /** Changed, and not saved yet. */
  readonly tone?: 'pending' | undefined;
  readonly children: ReactNode;
}

/** A box to tick and its words. */
export function Check({ onChange, size, tone, children, ...attributes }: CheckProps) {
  return (
    <label className={styles.check} data-size={size} data-tone={tone}>
      <input {...attributes} type="checkbox" onChange={(event) => onChange(event.target.checked)} />
      {children}
    </label>
  );
}

/** Many names to tick, under each other. */
export function Checks({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as a grid that scrolls.
    <div className={styles.checks} role="group" aria-label={label}>
      {children}
    </div>
  );
}
