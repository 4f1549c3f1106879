import { formatQuantityTotal } from '@marwinto/shared/units';

/** Pieces are named by the heading of their column, measured goods by their unit. */
export function quantityText(quantity: number, unit?: string): string {
  return formatQuantityTotal({ quantity, unit }, { grouping: true, pieceSuffix: '' });
}
