import { type ReactNode, useEffect } from 'react';
import { keepPressesSteady } from '../entry/steady-press.ts';
import styles from './frame.module.css';
import topBarStyles from './top-bar.module.css';

/** The window: a `<Sidebar>`, a `<TopBar>`, a line for banners, the workspace. Each has its place by itself. */
export function WindowFrame({ children }: { readonly children: ReactNode }) {
  useEffect(keepPressesSteady, []);
  return <div className={styles.app}>{children}</div>;
}

export interface TopBarProps {
  /** Where one is. */
  readonly title: string;
  /** Who one is, then the state of things, as `<Pill>`s, and at the end a button. */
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
