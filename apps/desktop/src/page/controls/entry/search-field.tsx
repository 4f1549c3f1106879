import type { ComponentProps } from 'react';
import styles from './field.module.css';

export interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'type' | 'onChange'> {
  /** The name for assistive technology; the placeholder tells it to everybody else. */
  readonly label: string;
  readonly onChange: (text: string) => void;
}

/** A search within a panel or a dialog. */
export function SearchField({ label, onChange, ...attributes }: SearchFieldProps) {
  return (
    <label className={styles.field}>
      <input
        autoComplete="off"
        {...attributes}
        type="search"
        aria-label={label}
        onChange={(event) => onChange(event.target.value)}
      />
    </label>
  );
}
