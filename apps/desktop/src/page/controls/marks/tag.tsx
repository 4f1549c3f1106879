import type { ReactNode } from 'react';
import styles from './tag.module.css';

export interface TagProps {
  readonly tone?: 'info' | 'success' | 'warning' | undefined;
  readonly title?: string;
  readonly children: ReactNode;
}

/** A small fact about what it stands beside. */
export function Tag({ tone, title, children }: TagProps) {
  return (
    <span className={styles.tag} data-tone={tone} title={title}>
      {children}
    </span>
  );
}
