import { safeDivide } from '../money/amount.ts';
import { type CostMovement, compareCostMovements } from './moving-average.ts';

/** What the movements of one SKU in one shop tell of opening stock that was entered without a cost. */
export interface OpeningStock {
  readonly hasUnknownCost: boolean;
  /** What goods were taken to have cost that were sold before the first purchase, or else soon after it. */
  readonly soldAt: number | null;
  readonly isPurchased: boolean;
  /** Of the first goods that came in with a cost. */
  readonly firstCost: number | null;
}

const UNTOUCHED: OpeningStock = {
  hasUnknownCost: false,
  soldAt: null,
  isPurchased: false,
  firstCost: null,
};

/** Goes on from what is known of all earlier movements. */
export function readOpeningStock(movements: readonly CostMovement[], known = UNTOUCHED): OpeningStock {
  let { soldAt, isPurchased, firstCost } = known;
  for (const movement of movements.toSorted(compareCostMovements)) {
    const cost = unitCostOf(movement);
    if (movement.quantity > 0) firstCost ??= cost;
    if (movement.type === 'purchase') isPurchased = true;
    if (movement.type === 'sale' && cost !== null && (soldAt === null || !isPurchased)) soldAt = cost;
  }
  return { hasUnknownCost: hasOpenStock(movements, known), soldAt, isPurchased, firstCost };
}

/**
 * Opening stock is often entered before anybody knows what it has cost. Taken for free, it would halve the cost of all that
 * comes later, so it costs what is on file for it. That is only until something is bought: then the file tells the price of
 * new goods, and the sales before tell what the old ones were taken to have cost. Null where there is no such stock.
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
