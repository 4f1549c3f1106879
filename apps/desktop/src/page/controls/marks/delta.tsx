import { signOf } from '@marwinto/shared/money';
import styles from './delta.module.css';
import { quantityText } from './quantity-text.ts';

export interface DeltaProps {
  /** Counted less booked; without a number nothing is known to compare with. */
  readonly value: number | null | undefined;
  readonly decimals?: number;
  /** In a list the difference stands where a sum does. */
  readonly inList?: boolean;
}

const TONES = { positive: 'gain', negative: 'loss', zero: 'none' } as const;

/** A difference to the book. */
export function Delta({ value, decimals, inList = false }: DeltaProps) {
  const look = { className: styles.delta, 'data-tone': TONES[signOf(value ?? 0)] };
  const text = quantityText(value, { decimals, signed: true });
  return inList ? (
    <data {...look} value={value ?? ''}>
      {text}
    </data>
  ) : (
    <output {...look}>{text}</output>
  );
}

/** The rest of a stock. Less than nothing is shown as a warning. */
export function Rest({ value }: { readonly value: number | null }) {
  return (
    <output className={styles.delta} data-tone={value !== null && value < 0 ? 'loss' : 'none'}>
      {quantityText(value)}
    </output>
  );
}
