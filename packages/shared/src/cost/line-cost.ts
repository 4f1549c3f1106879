import { lineAmount, safeDivide } from '../money/amount.ts';
import { isFiniteNumber, mulDivDecimal } from '../money/decimal.ts';
import { UNIT_PRICE_DECIMAL_PLACES } from '../money/quantity.ts';
import { firstExplicitCatalogPrice } from '../pricing/unit-price.ts';

type MaybeNumber = number | null | undefined;

/** The moving-average figures of one SKU in one shop: the stock's value and the base quantity it covers. */
export interface PreciseCost {
  readonly inventoryValue: number;
  readonly inventoryQty: number;
}

/** With the average cost of a piece. */
export interface AverageCost extends PreciseCost {
  readonly unitCost: number;
}

export interface WriteBoundaryCostInput {
  /** Only its magnitude counts. */
  readonly baseQty: number;
  /** The line that a returned line goes back to. */
  readonly originalLine?: { readonly baseQty?: MaybeNumber; readonly totalCost?: MaybeNumber } | null;
  readonly precise?: PreciseCost | null;
  readonly pieceCost?: MaybeNumber;
}

export interface LineCostWriteFields {
  readonly totalCost: number;
  /** Cost per base unit, never negative. */
  readonly unitCostSnapshot: number;
}

export interface SkuWriteCostBaseline {
  readonly pieceCost: number;
  readonly precise?: PreciseCost;
}

function isUsable(precise: PreciseCost | null | undefined): precise is PreciseCost {
  return (
    isFiniteNumber(precise?.inventoryQty) &&
    precise.inventoryQty > 0 &&
    isFiniteNumber(precise.inventoryValue) &&
    precise.inventoryValue >= 0
  );
}

/** The signed total cost of a stored line: as stored, else from its unit-cost snapshot. */
export function resolveLineTotalCost(line: {
  readonly quantity: number;
  readonly totalCost?: MaybeNumber;
  readonly unitCost?: MaybeNumber;
}): number {
  return isFiniteNumber(line.totalCost) ? line.totalCost : lineAmount(line.unitCost ?? 0, line.quantity);
}

export function resolveTotalCostFromPiece(pieceCost: number, baseQty: number): number {
  return lineAmount(pieceCost, baseQty);
}

/** A line's share of the inventory value; a line larger than the inventory gets more than the value. */
export function resolveProportionalCost(
  inventoryValue: number,
  inventoryQty: number,
  lineQty: number,
): number {
  if (inventoryQty <= 0 || lineQty <= 0) return 0;
  return mulDivDecimal(inventoryValue, lineQty, inventoryQty, 2);
}

export function resolveWriteBoundaryTotalCost(input: WriteBoundaryCostInput): number {
  const { originalLine, precise, pieceCost } = input;
  const quantity = Math.abs(input.baseQty);
  if (!isFiniteNumber(quantity) || quantity === 0) return 0;

  const originalQty = originalLine?.baseQty;
  const originalCost = originalLine?.totalCost;
  if (isFiniteNumber(originalQty) && originalQty > 0 && isFiniteNumber(originalCost)) {
    return resolveProportionalCost(Math.abs(originalCost), originalQty, quantity);
  }
  if (isUsable(precise)) {
    return resolveProportionalCost(precise.inventoryValue, precise.inventoryQty, quantity);
  }
  return resolveTotalCostFromPiece(pieceCost ?? 0, quantity);
}

export function buildLineCostWriteFields(input: WriteBoundaryCostInput): LineCostWriteFields {
  const totalCost = resolveWriteBoundaryTotalCost(input);
  return {
    totalCost,
    unitCostSnapshot: safeDivide(Math.abs(totalCost), Math.abs(input.baseQty), UNIT_PRICE_DECIMAL_PLACES),
  };
}

/** The cost that a SKU's line starts from: the moving average, else the first explicit cost price, else 0. */
export function resolveSkuWriteCostBaseline(params: {
  readonly movingAvg?: AverageCost | null | undefined;
  readonly skuCostPrice?: MaybeNumber;
  readonly spuCostPrice?: MaybeNumber;
  readonly fallbackCostPrice?: MaybeNumber;
}): SkuWriteCostBaseline {
  const { movingAvg, skuCostPrice, spuCostPrice, fallbackCostPrice } = params;
  if (!isFiniteNumber(movingAvg?.unitCost)) {
    return { pieceCost: firstExplicitCatalogPrice(skuCostPrice, spuCostPrice, fallbackCostPrice) ?? 0 };
  }
  const { unitCost: pieceCost, inventoryValue, inventoryQty } = movingAvg;
  return isUsable(movingAvg) ? { pieceCost, precise: { inventoryValue, inventoryQty } } : { pieceCost };
}
