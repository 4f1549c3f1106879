import type { ComponentProps } from 'react';
import { submitting } from '../entry/submit.ts';
import { PanelHeader } from './panel.tsx';
import styles from './search-header.module.css';

export interface SearchHeaderProps extends ComponentProps<typeof PanelHeader> {
  readonly onSubmit: () => void;
}

/** A head with a search that Enter submits. */
export function SearchHeader({ onSubmit, ...header }: SearchHeaderProps) {
  return (
    <form className={styles.searchHeader} onSubmit={submitting(onSubmit)}>
      <PanelHeader {...header} />
    </form>
  );
}
