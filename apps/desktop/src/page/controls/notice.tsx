import { Children, type ReactNode } from 'react';

export interface NoticeProps {
  readonly tone?: 'info' | 'error';
  readonly children?: ReactNode;
}

/** A message of the screen; nothing at all while it is empty, so that it can stand there unconditionally. */
export function Notice({ tone, children }: NoticeProps) {
  if (Children.toArray(children).every((child) => child === '')) return null;
  return (
    <div className="notice" data-tone={tone} role={tone === 'error' ? 'alert' : 'status'}>
      {children}
    </div>
  );
}
