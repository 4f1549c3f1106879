import { safeAdd, safeDivide, safeSubtract } from '../money/amount.ts';
import { addQuantities } from '../money/quantity.ts';
import { resolveLineTotalCost, resolveProportionalCost } from './line-cost.ts';
import { type CostMovement, compareCostMovements } from './moving-average.ts';

/** Facts about opening stock that was entered without a cost, read from the movements of one SKU in one shop. */
export interface OpeningStock {
  readonly hasUnknownCost: boolean;
  /** The unit cost implied by the last sale before the first purchase, or else by the first sale after it. */
  readonly soldAt: number | null;
  readonly isPurchased: boolean;
  /** The unit cost of the first goods that came in with one. */
  readonly firstCost: number | null;
  /** The quantity that moved without a cost before the first purchase. */
  readonly quantity: number;
  /** The goods that moved with a cost, apart from sales. The average cost mixes them with the opening stock. */
  readonly others: { readonly quantity: number; readonly value: number };
}

const UNTOUCHED: OpeningStock = {
  hasUnknownCost: false,
  soldAt: null,
  isPurchased: false,
  firstCost: null,
  quantity: 0,
  others: { quantity: 0, value: 0 },
};

/** `known` sums up all earlier movements, so that only the newer ones have to be read. */
export function readOpeningStock(movements: readonly CostMovement[], known = UNTOUCHED): OpeningStock {
  let { soldAt, isPurchased, firstCost, quantity, others } = known;
  for (const movement of movements.toSorted(compareCostMovements)) {
    const { type } = movement;
    const cost = unitCostOf(movement);
    if (movement.quantity > 0) firstCost ??= cost;
    if (type === 'purchase') isPurchased = true;
    if (cost === null && type !== 'purchase') {
      // After the first purchase, goods without a cost move at the average, which stays the same.
      if (!isPurchased) quantity = addQuantities(quantity, movement.quantity);
    } else if (type !== 'sale') {
      others = {
        quantity: addQuantities(others.quantity, movement.quantity),
        value: safeAdd(others.value, resolveLineTotalCost(movement)),
      };
    } else if (soldAt === null || !isPurchased) {
      soldAt = costWithoutOthers(movement, quantity, others) ?? soldAt;
    }
  }
  const hasUnknownCost = hasOpenStock(movements, known);
  return { hasUnknownCost, soldAt, isPurchased, firstCost, quantity, others };
}

/**
 * The unit cost of the opening stock that a sale's average implies; null when the other goods explain all but rounding.
 */
function costWithoutOthers(
  sale: CostMovement,
  quantity: number,
  others: OpeningStock['others'],
): number | null {
  const stock = addQuantities(quantity, others.quantity);
  const value = resolveProportionalCost(Math.abs(resolveLineTotalCost(sale)), -sale.quantity, stock);
  const own = safeSubtract(value, others.value);
  return quantity > 0 && own > stock / 100 ? safeDivide(own, quantity) : null;
}

/**
 * Opening stock is often entered before its cost is known. Valued at zero, it would pull down the average of everything
 * that comes later, so it gets the cost on file. After the first purchase the file holds the price of the new goods,
 * and the cost comes from the first sales instead. Null when there is no such stock.
 */
export function resolveOpeningCost(
  movements: readonly CostMovement[],
  costOnFile: number | null | undefined,
  known?: OpeningStock,
): number | null {
  if (!hasOpenStock(movements, known)) return null;
  const { isPurchased, soldAt, firstCost } = readOpeningStock(movements, known);
  return (isPurchased ? soldAt : null) ?? costOnFile ?? firstCost;
}

/** A zero cost means an unknown one, and the average replaces it. Only purchases can really be free of charge. */
export function withOpeningCost<Movement extends CostMovement>(
  movements: readonly Movement[],
  openingCost: number | null,
): readonly Movement[] {
  if (openingCost === null) return movements;
  return movements.map((movement) =>
    unitCostOf(movement) !== null || movement.type === 'purchase'
      ? movement
      : { ...movement, unitCost: movement.type === 'init' ? openingCost : null, totalCost: null },
  );
}

/** Whether there is opening stock without a cost. */
export function hasOpenStock(movements: readonly CostMovement[], known?: OpeningStock): boolean {
  return (
    known?.hasUnknownCost === true ||
    movements.some((movement) => movement.type === 'init' && unitCostOf(movement) === null)
  );
}

/** Null for zero too: older versions wrote 0 when no cost was known. */
function unitCostOf({ totalCost, unitCost, quantity }: CostMovement): number | null {
  return (totalCost ? Math.abs(safeDivide(totalCost, quantity)) : unitCost) || null;
}
