import { safeAdd } from '../../money/amount.ts';
import { addQuantities } from '../../money/quantity.ts';

/* One by one: the lines of a year are more than one call can take as arguments. */

export function sumAmounts<Item>(items: Iterable<Item>, amountOf: (item: Item) => number): number {
  let sum = 0;
  for (const item of items) sum = safeAdd(sum, amountOf(item));
  return sum;
}

/** Missing quantities and NaN count as zero. */
export function sumQuantities<Item>(
  items: Iterable<Item>,
  quantityOf: (item: Item) => number | null | undefined,
): number {
  let sum = 0;
  for (const item of items) sum = addQuantities(sum, quantityOf(item) || 0);
  return sum;
}
