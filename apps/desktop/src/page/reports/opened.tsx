import { type ReactNode, useEffect, useRef } from 'react';
import styles from './reports.module.css';

export interface OpenedProps {
  readonly title: string;
  readonly children: ReactNode;
}

/** The details below a figure. The page scrolls no further than it takes to see that something has opened. */
export function Opened({ title, children }: OpenedProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    heading.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <section>
      <h3 ref={heading} className={styles.opened}>
        {title}
      </h3>
      {children}
    </section>
  );
}
