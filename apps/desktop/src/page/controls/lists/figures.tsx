import type { ReactNode } from 'react';
import type { Accent } from '../marks/accent.ts';
import styles from './figures.module.css';

export interface NamedFigure {
  readonly label: string;
  readonly value: ReactNode;
  /** Which field of business it belongs to. */
  readonly tone?: Accent;
  readonly title?: string;
}

export interface FiguresProps {
  readonly items: readonly NamedFigure[];
  /** Side by side, two to a line, or those of a report, of which the first is the largest. */
  readonly look?: 'grid' | 'large';
}

/** Names with their figures. */
export function Figures({ items, look }: FiguresProps) {
  return (
    <dl
      className={styles.figures}
      data-look={look === 'grid' ? 'grid' : undefined}
      data-size={look === 'large' ? 'l' : undefined}
    >
      {items.map(({ label, value, tone, title }) => (
        <div key={label} data-tone={tone} title={title}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
