/*
 * Turns amounts into display text with optional yuan sign, grouping and fixed decimals. The
 * formatters settle the sign from the raw amount, then hand its magnitude to one shared routine
 * that rounds to two decimals, pads and groups. Plain amounts and signed amounts differ in where
 * the sign stands, and the signed form also returns a colour.
 */
import { isFiniteNumber, type Sign, signOf } from './decimal.ts';
import { groupThousands, plainDecimalText } from './decimal-text.ts';

export interface AmountDisplayOptions {
  /** At most two decimals without trailing zeros, or always two. */
  readonly mode?: 'compact' | 'fixed' | undefined;
  /** "," between thousands. */
  readonly grouping?: boolean | undefined;
  /** "¥" in front. */
  readonly currency?: boolean | undefined;
}

export interface SignedAmount {
  readonly text: string;
  readonly sign: Sign;
  readonly color: string;
}

const YUAN_SIGN = '¥';

const SIGNED_STYLES = {
  positive: { prefix: `+${YUAN_SIGN}`, color: '#34C759' },
  negative: { prefix: `-${YUAN_SIGN}`, color: '#FF3B30' },
  zero: { prefix: YUAN_SIGN, color: '#8E8E93' },
} as const;

/** The minus stands after the yuan sign: ¥-3.5. */
export function formatAmountDisplay(amount: number, options: AmountDisplayOptions = {}): string {
  const currency = options.currency ? YUAN_SIGN : '';
  // Decided before rounding, so -0.001 in compact mode reads "-0". Neither -0 nor NaN is below
  // zero, so they get no minus.
  const minus = amount < 0 ? '-' : '';
  return currency + minus + formatMagnitude(Math.abs(amount), options);
}

export function formatAmountCompact(amount: number, options?: AmountDisplayOptions): string {
  // The mode comes after the spread, so a caller's own mode cannot override it. The other wrappers
  // rely on the same order.
  return formatAmountDisplay(amount, { ...options, mode: 'compact' });
}

export function formatAmountFixed(amount: number, options?: AmountDisplayOptions): string {
  return formatAmountDisplay(amount, { ...options, mode: 'fixed' });
}

export function formatCurrencyCompact(amount: number, options?: AmountDisplayOptions): string {
  return formatAmountDisplay(amount, { ...options, mode: 'compact', currency: true });
}

export function formatCurrencyFixed(amount: number, options?: AmountDisplayOptions): string {
  return formatAmountDisplay(amount, { ...options, mode: 'fixed', currency: true });
}

/** How every screen says an amount: 1,860.00. */
export function amountText(amount: number): string {
  return formatAmountFixed(amount, { grouping: true });
}

/** ¥1,860.00 */
export function yuanText(amount: number): string {
  return formatCurrencyFixed(amount, { grouping: true });
}

export function formatLabeledImpactAmount(amount: number, options?: AmountDisplayOptions): string {
  // Drops the sign, so -25 reads ¥25; the wording around the amount has to tell its direction.
  return formatCurrencyCompact(Math.abs(amount), options);
}

/** Here the sign stands before the yuan sign: -¥8.00. */
export function formatSignedAmount(
  amount: number,
  { mode = 'fixed', grouping = true }: Pick<AmountDisplayOptions, 'mode' | 'grouping'> = {},
): SignedAmount {
  // Uses the unrounded amount: 0.001 counts as positive and reads +¥0.00.
  const sign = signOf(amount);
  const { prefix, color } = SIGNED_STYLES[sign];
  return { text: prefix + formatMagnitude(Math.abs(amount), { mode, grouping }), sign, color };
}

function formatMagnitude(magnitude: number, { mode, grouping }: AmountDisplayOptions): string {
  // NaN and infinity have no decimals to pad or thousands to group, so they appear by name.
  if (!isFiniteNumber(magnitude)) return String(magnitude);
  const compact = plainDecimalText(magnitude, 2);
  // Padding must come before grouping, since it measures from the decimal point of the plain text.
  const text = mode === 'fixed' ? withBothDecimals(compact) : compact;
  return grouping ? groupThousands(text) : text;
}

function withBothDecimals(compact: string): string {
  // A whole number needs its point first, or the search below would find none. "12" becomes "12."
  // and then "12.00"; "12.5" is padded to five characters, "12.50".
  const text = compact.includes('.') ? compact : `${compact}.`;
  return text.padEnd(text.indexOf('.') + 3, '0');
}
