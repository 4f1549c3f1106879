import { normalizeZero } from '../money/decimal.ts';
import { QUANTITY_SCALE_FACTOR, quantityFromTicks, toQuantityTicks } from '../money/quantity.ts';
import { sqlStringLiteral } from '../text/sql.ts';
import {
  INBOUND_TYPES,
  OUTBOUND_TYPES,
  REFERENCE_TYPES,
  STOCK_MOVEMENT_TYPES,
  type StockMovementType,
} from '../vocabulary/codes.ts';

export interface StockMovement {
  readonly skuBusinessId: string;
  /** Signed, in the SKU's base unit. */
  readonly quantity: number;
  readonly type?: string | null | undefined;
  readonly referenceType?: string | null | undefined;
  readonly isDeleted?: boolean | null | undefined;
}

/** Net figures: what was cancelled or returned is taken off again, so that either may be negative. */
export interface InOutStock {
  readonly totalIn: number;
  readonly totalOut: number;
  readonly current: number;
}

/** Sums in whole ten-thousandths of the base unit. */
export interface ScaledInOutStock {
  readonly inScaled: number;
  readonly outScaled: number;
}

export type StockMovementVerdict =
  { readonly valid: true } | { readonly valid: false; readonly error: string };

/**
 * Which side a movement counts on. A cancellation lowers the side that its source raised: a sale that was voided
 * leaves no goods sold and none received.
 */
export const IN_OUT_STOCK_RULES = {
  inboundSideReferenceTypes: [REFERENCE_TYPES.PURCHASE_RETURN, REFERENCE_TYPES.PURCHASE_RETURN_CANCELLATION],
  inboundSideMovementType: STOCK_MOVEMENT_TYPES.PURCHASE_RETURN,
  /** Goods that come back in an exchange undo a sale, although the exchange itself is no cancellation. */
  salesExchangeInReferenceType: REFERENCE_TYPES.SALES_EXCHANGE_IN,
  salesExchangeInCancelReferenceType: REFERENCE_TYPES.SALES_EXCHANGE_IN_CANCEL,
  cancellationInfix: 'cancellation',
  cancelSuffix: '_cancel',
} as const;

const REVERSE_TYPES: ReadonlyMap<string, StockMovementType> = new Map([
  ['purchase', 'purchase_return'],
  ['purchase_return', 'purchase'],
  ['sale', 'sale_return'],
  ['sale_return', 'sale'],
  ['transfer_in', 'transfer_out'],
  ['transfer_out', 'transfer_in'],
  ['check_gain', 'check_loss'],
  ['check_loss', 'check_gain'],
]);

/** The quantity as the ledger stores it: the type decides the sign, whatever sign is given. */
export function resolveStockQuantity(type: string, quantity: number): number {
  const magnitude = Math.abs(quantity);
  if (OUTBOUND_TYPES.includes(type)) return normalizeZero(-magnitude);
  if (INBOUND_TYPES.includes(type)) return magnitude;
  throw new Error(`Unknown stock movement type: ${type}`);
}

export function reverseStockMovementType(type: string): StockMovementType {
  const reverse = REVERSE_TYPES.get(type);
  if (reverse === undefined) throw new Error(`Unsupported stock movement type for reversal: ${type}`);
  return reverse;
}

export function validateStockMovement(movement: {
  readonly skuBusinessId?: string | null | undefined;
  readonly quantity: number;
  readonly type: string;
}): StockMovementVerdict {
  const { skuBusinessId, quantity, type } = movement;
  if (!skuBusinessId) return { valid: false, error: '缺少 skuBusinessId' };
  if (quantity === 0) return { valid: false, error: '库存变动数量不能为 0' };
  if (!INBOUND_TYPES.includes(type) && !OUTBOUND_TYPES.includes(type)) {
    return { valid: false, error: `无效的变动类型: ${type}` };
  }
  return { valid: true };
}

export function calculateBatchInOutStock(
  movements: Iterable<StockMovement>,
  skuBusinessIds: Iterable<string>,
): Map<string, InOutStock> {
  const sums = new Map<string, { inScaled: number; outScaled: number }>();
  for (const skuBusinessId of skuBusinessIds) sums.set(skuBusinessId, { inScaled: 0, outScaled: 0 });

  for (const movement of movements) {
    const sum = movement.isDeleted ? undefined : sums.get(movement.skuBusinessId);
    if (!sum) continue;
    const scaled = toQuantityTicks(movement.quantity);
    if (countsAsIn(movement)) sum.inScaled += scaled;
    else sum.outScaled -= scaled;
  }
  return new Map(
    [...sums].map(([skuBusinessId, sum]) => [skuBusinessId, inOutStockFromScaledQuantities(sum)]),
  );
}

function countsAsIn(movement: StockMovement): boolean {
  if (isInboundSideAdjustment(movement)) return true;
  return isCancellationReference(movement.referenceType) ? movement.quantity < 0 : movement.quantity > 0;
}

function isInboundSideAdjustment({ type, referenceType }: StockMovement): boolean {
  const { inboundSideReferenceTypes, inboundSideMovementType } = IN_OUT_STOCK_RULES;
  return type === inboundSideMovementType || inboundSideReferenceTypes.some((each) => each === referenceType);
}

function isCancellationReference(referenceType: string | null | undefined): boolean {
  const rules = IN_OUT_STOCK_RULES;
  if (!referenceType || referenceType === rules.salesExchangeInCancelReferenceType) return false;
  return (
    referenceType === rules.salesExchangeInReferenceType ||
    referenceType.includes(rules.cancellationInfix) ||
    referenceType.endsWith(rules.cancelSuffix)
  );
}

/**
 * `calculateBatchInOutStock` inside SQLite: what one movement adds to each sum, as an integer, so that a sum over
 * any number of rows is exact. The columns go into the query as they stand: only ever fixed expressions.
 */
export function buildInOutStockQuantitySqlExpressions(columns: {
  readonly quantity: string;
  readonly type: string;
  readonly referenceType: string;
}): { readonly inScaled: string; readonly outScaled: string } {
  const { quantity, type, referenceType } = columns;
  const scaled = `CAST(ROUND(${quantity} * ${QUANTITY_SCALE_FACTOR}) AS INTEGER)`;
  const countsIn =
    `CASE WHEN ${inboundSidePredicate(type, referenceType)} THEN 1` +
    ` WHEN ${cancellationPredicate(referenceType)} THEN ${quantity} < 0 ELSE ${quantity} > 0 END`;
  return {
    inScaled: `(CASE WHEN ${countsIn} THEN ${scaled} ELSE 0 END)`,
    outScaled: `(CASE WHEN ${countsIn} THEN 0 ELSE -${scaled} END)`,
  };
}

function inboundSidePredicate(type: string, referenceType: string): string {
  const { inboundSideReferenceTypes, inboundSideMovementType } = IN_OUT_STOCK_RULES;
  const equalities = [
    ...inboundSideReferenceTypes.map((each) => `${referenceType} = ${sqlStringLiteral(each)}`),
    `${type} = ${sqlStringLiteral(inboundSideMovementType)}`,
  ];
  return `(${equalities.join(' OR ')})`;
}

// A missing or empty reference type meets none of these conditions.
function cancellationPredicate(referenceType: string): string {
  const rules = IN_OUT_STOCK_RULES;
  const suffix = rules.cancelSuffix;
  const signs = [
    `${referenceType} = ${sqlStringLiteral(rules.salesExchangeInReferenceType)}`,
    `instr(${referenceType}, ${sqlStringLiteral(rules.cancellationInfix)}) > 0`,
    `substr(${referenceType}, -${suffix.length}) = ${sqlStringLiteral(suffix)}`,
  ];
  const exempt = sqlStringLiteral(rules.salesExchangeInCancelReferenceType);
  return `(${referenceType} <> ${exempt} AND (${signs.join(' OR ')}))`;
}

export function inOutStockFromScaledQuantities({ inScaled, outScaled }: ScaledInOutStock): InOutStock {
  return {
    totalIn: quantityFromTicks(inScaled),
    totalOut: quantityFromTicks(outScaled),
    current: quantityFromTicks(inScaled - outScaled),
  };
}
