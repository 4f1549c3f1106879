import { roundDecimal } from '@marwinto/shared/money';

export interface NumberRule {
  /** Most decimals; what is typed beyond them is rounded. */
  readonly decimals: number;
  readonly allowNegative: boolean;
}

/** The reading of a typed text: a number, nothing, the beginning of a number, an invalid one, or none at all. */
export type TypedNumber =
  | { readonly kind: 'number'; readonly value: number }
  | { readonly kind: 'empty' | 'unfinished' }
  | { readonly kind: 'refused' | 'unreadable'; readonly problem: string };

const WIDE_CHARACTERS = /[！-～]/g;
const WIDE_OFFSET = 0xfee0;

/**
 * An input method in Chinese writes １２。５ for 12.5, and a finger beside the point 12,5; 1,250元 and 12件 come from a message
 * or a table.
 */
function plainText(text: string): string {
  return text
    .replace(WIDE_CHARACTERS, (wide) => String.fromCharCode(wide.charCodeAt(0) - WIDE_OFFSET))
    .replaceAll('。', '.')
    .replace(/[−–]/g, '-')
    .replace(/[\s¥￥]/g, '')
    .replace(/(?<!^0),(?=\d{3}(?!\d))/g, '')
    .replaceAll(',', '.')
    .replace(/(?<=\d)[元块件]$/, '');
}

export function readTypedNumber(text: string, { decimals, allowNegative }: NumberRule): TypedNumber {
  const plain = plainText(text);
  if (plain === '') return { kind: 'empty' };
  if (/^-?\.?$/.test(plain)) return { kind: 'unfinished' };
  if (!/^[+-]?(\d+\.?\d*|\.\d+)$/.test(plain)) return { kind: 'unreadable', problem: '请填写数字' };
  const typed = Number(plain);
  if (typed < 0 && !allowNegative) return { kind: 'refused', problem: '不能小于 0' };
  // 10.5 may have been meant as 105 or as 10: nobody rounds a piece.
  if (decimals === 0 && !Number.isInteger(typed)) return { kind: 'refused', problem: '只能填整数' };
  return { kind: 'number', value: roundDecimal(typed, decimals) };
}
