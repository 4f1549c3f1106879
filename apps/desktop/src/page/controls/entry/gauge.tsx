import type { ReactNode } from 'react';
import styles from './gauge.module.css';

export interface GaugeProps {
  readonly label: string;
  /** A fact that ends the line of the label, such as what is owed. */
  readonly note?: ReactNode;
  /** The field's room in the foot: two columns, all of them, or two rows. */
  readonly span?: 'wide' | 'full' | 'tall' | undefined;
  /** The control, exactly one. If it holds words instead of a figure, it has `data-kind="text"`. */
  readonly children: ReactNode;
}

/** A field of the foot: it carries its name inside. */
export function Gauge({ label, note, span, children }: GaugeProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is inside.
    <label className={styles.gauge} {...placeOf(span)}>
      <GaugeName label={label} note={note} />
      {children}
    </label>
  );
}

export interface GaugeReadingProps extends GaugeProps {
  readonly kind?: 'text';
}

/** The same in print. */
export function GaugeReading({ label, note, span, kind, children }: GaugeReadingProps) {
  const isLong = !kind && typeof children === 'string' && children.length > 9;
  return (
    <div className={styles.gauge} {...placeOf(span)}>
      <GaugeName label={label} note={note} />
      <output data-kind={kind} data-long={isLong || undefined} aria-label={label}>
        {children}
      </output>
    </div>
  );
}

function GaugeName({ label, note }: Pick<GaugeProps, 'label' | 'note'>) {
  return (
    <span>
      {label}
      {note && <span>{note}</span>}
    </span>
  );
}

const placeOf = (span: GaugeProps['span']) => (span ? { [`data-${span}`]: true } : {});
