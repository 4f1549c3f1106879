import { addQuantities, toQuantityTicks } from '@marwinto/shared/money';
import { quoteRetailReturn, quoteRetailReturnPoints, type RetailReturnItem } from '@marwinto/shared/returns';
import { isMatrixSkuState, type SkuState } from '@marwinto/shared/sku';
import type { RetailReturnSource } from './retail-source.ts';

/** A line of a return that is being prepared. */
export interface RetailCartItem extends RetailReturnItem {
  readonly skuState?: SkuState | null | undefined;
}

export interface ReturnPoints {
  /** The redeemed points that the customer gets back. */
  readonly pointsRefunded: number;
  /** The earned points that are taken back from the customer. */
  readonly pointsClawedBack: number;
}

/** One item for each colour and size that comes back. */
export function expandRetailCartItems<Item extends RetailCartItem>(items: readonly Item[]): Item[] {
  return items.flatMap((item) => {
    const cells = isMatrixSkuState(item.skuState) ? Object.values(item.skuState.allocations) : [];
    if (cells.length === 0) return item;
    const { skuBusinessId: _, ...goods } = item;
    return cells
      .filter((cell) => toQuantityTicks(cell.quantity) > 0)
      .map(({ colorName, sizeName, quantity }) => ({ ...goods, colorName, sizeName, quantity }) as Item);
  });
}

export function quoteRetailCartReturnPoints(
  source: RetailReturnSource,
  items: readonly RetailCartItem[],
): ReturnPoints {
  // A sale without points has none to settle, whatever comes back.
  if (source.originalPointsUsed === 0 && source.originalPointsEarned === 0) {
    return { pointsRefunded: 0, pointsClawedBack: 0 };
  }
  const quantities = new Map<string, number>();
  for (const { original, quantity } of quoteRetailReturn(source, expandRetailCartItems(items))) {
    quantities.set(original.id, addQuantities(quantities.get(original.id) ?? 0, quantity));
  }
  const { pointsRefunded, pointsClawedBack } = quoteRetailReturnPoints(source, quantities);
  return { pointsRefunded, pointsClawedBack };
}
