import { groupThousands } from '@marwinto/shared/money';
import { formatQuantityDisplay } from '@marwinto/shared/units';

export interface QuantityTextOptions {
  readonly decimals?: number | undefined;
  /** "+" before what is above zero. */
  readonly signed?: boolean | undefined;
}

/** Digits inside a word belong to the name of a unit. */
const FIGURES = /(?<!\S)[+-]?\d[\d.]*/g;

/**
 * How every screen writes a quantity: thousands apart, a true minus, a dash where it isn't known. A total comes with
 * its units as a text, such as `-12000 件 · 2.5 kg`.
 */
export function quantityText(
  quantity: number | string | null | undefined,
  { decimals = 4, signed }: QuantityTextOptions = {},
): string {
  if (quantity === null || quantity === undefined) return '—';
  const text =
    typeof quantity === 'string' ? quantity : formatQuantityDisplay(quantity, { decimals, signed });
  return text.replace(FIGURES, (figure) => groupThousands(figure).replace('-', '−'));
}
