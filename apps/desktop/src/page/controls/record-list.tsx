import { Children, type ReactNode } from 'react';

export interface RecordListProps {
  readonly label: string;
  /** Stands in place of a list without rows. */
  readonly empty?: string;
  readonly className?: string;
  readonly children?: ReactNode;
}

export function RecordList({ label, empty, className = '', children }: RecordListProps) {
  if (empty && Children.toArray(children).length === 0) return <p className="record-list-empty">{empty}</p>;
  return (
    <ul className={`record-list ${className}`} aria-label={label}>
      {children}
    </ul>
  );
}

export interface RecordRowProps {
  readonly tone?: 'pending' | 'void' | undefined;
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}

export function RecordRow({ tone, actions, children }: RecordRowProps) {
  return (
    <li className="record-row" data-tone={tone}>
      <div className="record-row-main">{children}</div>
      {actions && <div className="record-row-actions">{actions}</div>}
    </li>
  );
}
