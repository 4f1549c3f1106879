import { isFiniteNumber, roundDecimal, type Sign, signOf } from '../money/decimal.ts';
import { groupThousands, plainDecimalText } from '../money/decimal-text.ts';

export interface QuantityDisplayOptions {
  /** Most decimals to show, 2 by default. */
  readonly decimals?: number | undefined;
  /** Commas between groups of three whole digits. */
  readonly grouping?: boolean | undefined;
  /** "+" before a positive value. */
  readonly signed?: boolean | undefined;
  readonly unit?: string | undefined;
}

export interface QuantityDisplayParts {
  /** The number without a plus sign. */
  readonly numericText: string;
  /** `prefixText` and `digitsText`. */
  readonly text: string;
  readonly prefixText: string;
  readonly digitsText: string;
  /** `text` and the unit. */
  readonly fullText: string;
  /** Unlike the other texts it keeps every digit of a tiny value. */
  readonly editingText: string;
  /** The number shown isn't the value; never set for a tiny value. */
  readonly approximate: boolean;
  /** The value isn't zero, but rounds to zero at the requested decimals. */
  readonly tiny: boolean;
  readonly direction: Sign;
}

const DEFAULT_DECIMALS = 2;
const MOST_DECIMALS = 7;
const DECIMAL_TIERS = [2, 3, 4, 5, 6] as const;
const SMALLEST_TEXT = '0.000001';

/** A non-zero quantity never shows as 0: it gets as many decimals as it takes, up to six. */
export function formatQuantityNumber(value: unknown, options: QuantityDisplayOptions = {}): string {
  const text = visibleText(finiteOrZero(value), resolveDisplayDecimals(options.decimals));
  return options.grouping ? groupThousands(text) : text;
}

export function resolveQuantityDisplay(
  value: unknown,
  options: QuantityDisplayOptions = {},
): QuantityDisplayParts {
  const quantity = finiteOrZero(value);
  const numericText = formatQuantityNumber(quantity, options);
  const tiny = quantity !== 0 && roundDecimal(quantity, resolveDisplayDecimals(options.decimals)) === 0;
  const direction = signOf(quantity);
  const prefixText = { positive: options.signed ? '+' : '', negative: '-', zero: '' }[direction];
  const digitsText = numericText.replace('-', '');
  const text = prefixText + digitsText;
  return {
    numericText,
    text,
    prefixText,
    digitsText,
    fullText: text + (options.unit ?? ''),
    editingText: tiny ? everyDigitOfFraction(quantity) : numericText,
    approximate: !tiny && Number(numericText.replaceAll(',', '')) !== quantity,
    tiny,
    direction,
  };
}

function finiteOrZero(value: unknown): number {
  return isFiniteNumber(value) ? value : 0;
}

function resolveDisplayDecimals(decimals: number | undefined): number {
  if (!isFiniteNumber(decimals)) return DEFAULT_DECIMALS;
  return Math.min(Math.max(Math.trunc(decimals), 0), MOST_DECIMALS);
}

function visibleText(quantity: number, decimals: number): string {
  const text = plainDecimalText(quantity, decimals);
  if (text !== '0' || quantity === 0) return text;
  for (const tier of DECIMAL_TIERS) {
    const finer = tier > decimals ? plainDecimalText(quantity, tier) : text;
    if (finer !== '0') return finer;
  }
  return quantity < 0 ? `-${SMALLEST_TEXT}` : SMALLEST_TEXT;
}

/** A magnitude below one in positional notation, which `String` gives up for small values. */
function everyDigitOfFraction(value: number): string {
  const [mantissa = '', exponent] = Math.abs(value).toExponential().split('e-');
  const zeros = '0'.repeat(Number(exponent) - 1);
  return `${value < 0 ? '-' : ''}0.${zeros}${mantissa.replace('.', '')}`;
}

export function formatQuantityDisplay(quantity: number, options?: QuantityDisplayOptions): string {
  return resolveQuantityDisplay(quantity, options).text;
}
