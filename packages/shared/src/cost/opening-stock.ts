import { safeAdd, safeDivide, safeSubtract } from '../money/amount.ts';
import { addQuantities } from '../money/quantity.ts';
import { resolveLineTotalCost, resolveProportionalCost } from './line-cost.ts';
import { type CostMovement, compareCostMovements } from './moving-average.ts';

/** What the movements of one SKU in one shop tell of opening stock that was entered without a cost. */
export interface OpeningStock {
  readonly hasUnknownCost: boolean;
  /** What it was taken to have cost when it was sold before the first purchase, or else soon after it. */
  readonly soldAt: number | null;
  readonly isPurchased: boolean;
  /** Of the first goods that came in with a cost. */
  readonly firstCost: number | null;
  /** How much of it the first purchase has found. */
  readonly quantity: number;
  /** The goods with a cost that it is mixed with. */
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

/** Goes on from what is known of all earlier movements. */
export function readOpeningStock(movements: readonly CostMovement[], known = UNTOUCHED): OpeningStock {
  let { soldAt, isPurchased, firstCost, quantity, others } = known;
  for (const movement of movements.toSorted(compareCostMovements)) {
    const { type } = movement;
    const cost = unitCostOf(movement);
    if (movement.quantity > 0) firstCost ??= cost;
    if (type === 'purchase') isPurchased = true;
    if (cost === null && type !== 'purchase') {
      // Later it goes at the average, which stays as it is.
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

/** A sale tells the average of all goods. Null where it leaves nothing for these but what rounding does. */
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
 * Opening stock is often entered before anybody knows what it has cost. Taken for free, it would halve the cost of all that
 * comes later, so it costs what is on file for it. That is only until something is bought: then the file tells the price of
 * new goods, and the first sales tell what the old ones were taken to have cost. Null where there is no such stock.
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

/** What was sold, returned or found at no cost was only of an unknown one; gifts come with a purchase. */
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

/** Null for none as well as for nothing: older programs wrote 0 where no cost was known. */
function unitCostOf({ totalCost, unitCost, quantity }: CostMovement): number | null {
  return (totalCost ? Math.abs(safeDivide(totalCost, quantity)) : unitCost) || null;
}
