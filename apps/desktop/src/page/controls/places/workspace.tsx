import { type KeyboardEvent, type ReactNode, useRef } from 'react';
import { dropHeldEnter, useKeptKeys } from '../../keys/index.ts';
import { isPressToSettle, leadBackToDelete } from './settle-key.ts';
import styles from './workspace.module.css';

export interface WorkspaceProps {
  readonly label?: string;
  /** The width of the list at the left. */
  readonly aside?: 'wide' | 'index' | 'none';
  readonly hidden?: boolean;
  /** Tabs and search on top, the list, what is open, and a `<Settle>` as the foot. */
  readonly children: ReactNode;
}

/** The five places, the same on every screen. Ctrl Enter leads to the corner from wherever the keyboard is. */
export function Workspace({ label, aside, hidden, children }: WorkspaceProps) {
  const place = useRef<HTMLElement>(null);
  useKeptKeys(place);
  return (
    <main
      ref={place}
      className={styles.workspace}
      aria-label={label}
      data-workspace
      data-aside={aside}
      hidden={hidden}
      onKeyDownCapture={dropHeldEnter}
      onKeyDown={settleFromAnywhere}
      onBlurCapture={leadBackToDelete}
    >
      {children}
    </main>
  );
}

function settleFromAnywhere(event: KeyboardEvent<HTMLElement>): void {
  if (!isPressToSettle(event)) return;
  const corner = event.currentTarget.querySelector<HTMLElement>('[data-corner]');
  // The ring shows that the next press ends the work, also to a user who has clicked before.
  if (corner) corner.focus({ focusVisible: true });
  // A form of a workspace without a corner ends itself.
  else (event.target as Element).closest('form')?.querySelector<HTMLElement>('[type="submit"]')?.click();
}
