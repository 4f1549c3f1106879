import { type ReactNode, useEffect } from 'react';
import { keepPressesSteady } from '../../keys/index.ts';
import styles from './frame.module.css';
import topBarStyles from './top-bar.module.css';

/** The window: a `<Sidebar>`, a `<TopBar>`, a line for banners, the workspace. Each has its place by itself. */
export function WindowFrame({ children }: { readonly children: ReactNode }) {
  useEffect(keepPressesSteady, []);
  useEffect(keepSelectionInFields, []);
  return <div className={styles.app}>{children}</div>;
}

/** Ctrl A outside a field would select, and turn blue, all that the window says. */
function keepSelectionInFields(): () => void {
  const press = (event: KeyboardEvent): void => {
    const isSelectAll = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a';
    if (isSelectAll && !(event.target as Element).matches(TEXT_FIELDS)) event.preventDefault();
  };
  window.addEventListener('keydown', press);
  return () => window.removeEventListener('keydown', press);
}

const TEXT_FIELDS = 'textarea, input:not([type="checkbox"], [type="radio"])';

export interface TopBarProps {
  /** The name of the workspace. */
  readonly title: string;
  /** The user and the shop, then the state of things, as `<Pill>`s, and at the end a button. */
  readonly children: ReactNode;
}

export function TopBar({ title, children }: TopBarProps) {
  return (
    <header className={topBarStyles.topBar}>
      <h1>{title}</h1>
      {children}
    </header>
  );
}
