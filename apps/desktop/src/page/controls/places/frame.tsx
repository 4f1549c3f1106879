import { type ReactNode, useEffect } from 'react';
import { keepPressesSteady } from '../../keys/index.ts';
import styles from './frame.module.css';
import topBarStyles from './top-bar.module.css';

/** The window: a `<Sidebar>`, a `<TopBar>`, a line for banners, the workspace. Each has its place by itself. */
export function WindowFrame({ children }: { readonly children: ReactNode }) {
  useEffect(keepPressesSteady, []);
  return <div className={styles.app}>{children}</div>;
}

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
