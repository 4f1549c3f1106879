import { roundDecimal } from '@marwinto/shared/money';

export interface NumberRule {
  /** Most decimals; what is typed beyond them is rounded. */
  readonly decimals: number;
  readonly allowNegative: boolean;
}

/** What a typed text says: a number, nothing, as yet the beginning of a number, or no number at all. */
export type TypedNumber =
  | { readonly kind: 'number'; readonly value: number }
  | { readonly kind: 'empty' | 'unfinished' | 'unreadable' };

const WIDE_CHARACTERS = /[！-～]/g;
const WIDE_OFFSET = 0xfee0;

/** An input method in Chinese writes １２。５ for 12.5; thousands may have been pasted with their commas. */
function plainText(text: string): string {
  return text
    .replace(WIDE_CHARACTERS, (wide) => String.fromCharCode(wide.charCodeAt(0) - WIDE_OFFSET))
    .replaceAll('。', '.')
    .replace(/[−–]/g, '-')
    .replace(/[,\s¥￥]/g, '');
}

export function readTypedNumber(text: string, { decimals, allowNegative }: NumberRule): TypedNumber {
  const plain = plainText(text);
  if (plain === '') return { kind: 'empty' };
  if (plain === '.' || (allowNegative && /^-\.?$/.test(plain))) return { kind: 'unfinished' };
  if (!/^[+-]?(\d+\.?\d*|\.\d+)$/.test(plain)) return { kind: 'unreadable' };
  const value = roundDecimal(Number(plain), decimals);
  return { kind: 'number', value: allowNegative ? value : Math.max(0, value) };
}
