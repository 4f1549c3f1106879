import type { ReactNode } from 'react';

export interface PanelProps {
  /** The name for assistive technology. */
  readonly label: string;
  readonly title?: string;
  readonly accent?: 'sales' | 'purchase' | 'inventory' | 'finance' | 'primary';
  readonly actions?: ReactNode;
  /** A panel that fills a workspace. */
  readonly surface?: 'workspace';
  readonly className?: string;
  readonly hidden?: boolean;
  readonly children?: ReactNode;
}

export function Panel({
  label,
  title,
  accent,
  actions,
  surface,
  className = '',
  hidden = false,
  children,
}: PanelProps) {
  return (
    <section
      className={`panel ${className}`}
      data-accent={accent}
      data-surface={surface}
      aria-label={label}
      hidden={hidden}
    >
      {(title || actions) && (
        <header className="panel-header">
          {title && <h2>{title}</h2>}
          {actions && <div className="panel-actions">{actions}</div>}
        </header>
      )}
      <div className="panel-body">{children}</div>
    </section>
  );
}
