/*
 * Draws a short text in a span, after an icon if one is named; the tone reaches the styles as
 * `data-tone`.
 */
import type { ReactNode } from 'react';
import { Icon, type IconName } from './icon.tsx';
import styles from './pill.module.css';

export interface PillProps {
  readonly tone?: 'pending' | 'offline' | undefined;
  readonly icon?: IconName;
  /**
   * Screen readers announce a status politely, an alert at once.
   */
  readonly role?: 'status' | 'alert';
  readonly children: ReactNode;
}

/** A state in words. */
export function Pill({ tone, icon, role, children }: PillProps) {
  return (
    <span className={styles.pill} data-tone={tone} role={role}>
      {icon && <Icon name={icon} size={14} />}
      {children}
    </span>
  );
}
