import type { KeyboardEvent, ReactNode } from 'react';
import { isPressToSettle } from './settle-key.ts';
import styles from './workspace.module.css';

export interface WorkspaceProps {
  readonly label?: string;
  /** The width of the list at the left. */
  readonly aside?: 'wide' | 'narrow' | 'none';
  readonly hidden?: boolean;
  /** Tabs and search on top, the list, what is open, and a `<Settle>` as the foot. */
  readonly children: ReactNode;
}

/** The five places, the same on every screen. Ctrl Enter leads to the corner from wherever the keyboard is. */
export function Workspace({ label, aside, hidden, children }: WorkspaceProps) {
  return (
    <main
      className={styles.workspace}
      aria-label={label}
      data-aside={aside}
      hidden={hidden}
      onKeyDown={leadToCorner}
    >
      {children}
    </main>
  );
}

function leadToCorner(event: KeyboardEvent<HTMLElement>): void {
  if (!isPressToSettle(event)) return;
  event.currentTarget.querySelector<HTMLElement>('[data-corner]:enabled')?.focus();
}
