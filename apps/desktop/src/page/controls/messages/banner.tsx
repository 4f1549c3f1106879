import type { ReactNode } from 'react';
import styles from './banner.module.css';

export interface BannerProps {
  /** A warning waits for an answer. */
  readonly tone?: 'warning';
  /** The buttons of the banner. */
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}

/** A strip over the workspace, for what the whole shop has to know. */
export function Banner({ tone, actions, children }: BannerProps) {
  return (
    <div className={styles.banner} data-tone={tone} role={tone === 'warning' ? 'alert' : 'status'}>
      <div>{children}</div>
      {actions}
    </div>
  );
}
