import { Children, type ReactNode } from 'react';
import styles from './notice.module.css';

export interface NoticeProps {
  readonly tone?: 'info' | 'warning' | 'error' | undefined;
  /** The name for assistive technology, where the words don't say what it is about. */
  readonly label?: string;
  /** Short words in a paragraph and a button after it stand on one line. */
  readonly children?: ReactNode;
}

/** A message of the screen; nothing at all while it is empty, so that it can stand there unconditionally. */
export function Notice({ tone, label, children }: NoticeProps) {
  if (Children.toArray(children).every((child) => child === '')) return null;
  const isUrgent = tone === 'error' || tone === 'warning';
  return (
    <div
      className={styles.notice}
      data-tone={tone}
      {...{ role: isUrgent ? 'alert' : 'status', 'aria-label': label }}
    >
      {children}
    </div>
  );
}

/** Stands after the list that it is about, before the foot: the notices in it lie over the list's end. */
export function Messages({ children }: { readonly children?: ReactNode }) {
  return <div className={styles.messages}>{children}</div>;
}
