import { findOpeningAmountFault } from '@marwinto/shared/finance';

export const INVALID_OPENING_AMOUNT = '请输入有效的期初余额（最多两位小数）';

/** Undefined for a text that is no sum which can be stored; an empty one is 0. */
export function readOpeningAmount(text: string): number | undefined {
  const amount = Number(text.trim());
  return findOpeningAmountFault(amount) === undefined ? amount : undefined;
}
