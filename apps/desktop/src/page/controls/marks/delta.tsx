import { signOf } from '@marwinto/shared/money';
import { formatQuantityDisplay } from '@marwinto/shared/units';
import styles from './delta.module.css';

export interface DeltaProps {
  /** Counted less booked; without a number nothing is known to compare with. */
  readonly value: number | null | undefined;
  readonly decimals?: number;
}

const TONES = { positive: 'gain', negative: 'loss', zero: 'none' } as const;

/** A difference to the book. */
export function Delta({ value, decimals = 4 }: DeltaProps) {
  const text = formatQuantityDisplay(value ?? 0, { decimals, grouping: true, signed: true });
  return (
    <output className={styles.delta} data-tone={TONES[signOf(value ?? 0)]}>
      {value === null || value === undefined ? '—' : text.replace('-', '−')}
    </output>
  );
}
