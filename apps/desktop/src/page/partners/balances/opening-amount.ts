import { findOpeningAmountFault } from '@marwinto/shared/finance';
import { readTypedNumber } from '../../controls/index.ts';

export const INVALID_OPENING_AMOUNT = '请输入有效的期初余额（最多两位小数）';

/** Accepts further decimals as they are typed, so that a third one is refused and not rounded. */
const AS_TYPED = { decimals: 6, allowNegative: true } as const;

/** Undefined for a text that can't be stored as a sum. An empty one is 0. */
export function readOpeningAmount(text: string): number | undefined {
  const typed = readTypedNumber(text, AS_TYPED);
  if (typed.kind === 'empty') return 0;
  return typed.kind === 'number' && findOpeningAmountFault(typed.value) === undefined
    ? typed.value
    : undefined;
}
