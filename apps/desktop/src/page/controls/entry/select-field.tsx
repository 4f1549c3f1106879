import type { ComponentProps } from 'react';
import styles from './field.module.css';

export interface SelectFieldProps extends ComponentProps<'select'> {
  /** The name for assistive technology: what the field is about stands beside it. */
  readonly label: string;
}

/** A choice within a row. */
export function SelectField({ label, ...attributes }: SelectFieldProps) {
  return (
    <label className={styles.field}>
      <select {...attributes} aria-label={label} />
    </label>
  );
}
