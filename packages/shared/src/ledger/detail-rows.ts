import { buildLineCostWriteFields, type PreciseCost } from '../cost/line-cost.ts';
import { lineAmount, safeSubtract } from '../money/amount.ts';
import { subtractQuantities } from '../money/quantity.ts';
import { normalizeAndValidateLinePackSnapshot } from '../pricing/pack-snapshot.ts';
import { isValidProductQuantity } from '../units/measure-goods.ts';
import type { LinePackFields, ProductMeasureFields } from '../units/measure-units.ts';
import type { LedgerDetailRow } from './rows.ts';

/**
 * A line of a document before it is compiled. A `measureUnit` of null says that the product is counted in pieces;
 * an absent one says that the product isn't known, and the quantity isn't checked.
 */
export interface LedgerLineItem extends LinePackFields, ProductMeasureFields {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly skuBusinessId: string;
  readonly sku?: string | null | undefined;
  readonly colorName?: string | null | undefined;
  readonly sizeName?: string | null | undefined;
  readonly quantity: number;
  readonly unitPrice: number;
  /** Stands in place of price times quantity on the line; the total of a sale doesn't follow it. */
  readonly amount?: number | null | undefined;
  /** The cost of a piece, used when neither the original line nor the stock tells it. */
  readonly costPrice?: number | null | undefined;
  /** The SKU's stock before the document. */
  readonly preciseCost?: PreciseCost | undefined;
  /** The cost of the sold line that this line returns. */
  readonly originalLineCost?: { readonly totalCost: number; readonly baseQty: number } | undefined;
  readonly originalDetailId?: string | null | undefined;
  readonly reason?: string | undefined;
}

/**
 * With `trackPreciseStock` the lines of one SKU share its stock value: a document that takes all that is there
 * costs exactly what it was worth, however the cents fall on the lines.
 */
export function buildDetailRows(
  items: readonly LedgerLineItem[],
  { trackPreciseStock = false }: { readonly trackPreciseStock?: boolean | undefined } = {},
): LedgerDetailRow[] {
  const stock = new Map<string, PreciseCost>();
  return items.map((item, index) => {
    if (!trackPreciseStock) return buildDetailRow(item, index + 1, item.preciseCost);

    const { skuBusinessId, quantity } = item;
    const available = stock.get(skuBusinessId) ?? item.preciseCost;
    const row = buildDetailRow(item, index + 1, available);
    if (available) stock.set(skuBusinessId, takeFrom(available, quantity, row.totalCost));
    return row;
  });
}

function takeFrom(stock: PreciseCost, quantity: number, cost: number): PreciseCost {
  return {
    inventoryValue: safeSubtract(stock.inventoryValue, cost),
    inventoryQty: subtractQuantities(stock.inventoryQty, quantity),
  };
}

function buildDetailRow(
  item: LedgerLineItem,
  lineIndex: number,
  precise: PreciseCost | undefined,
): LedgerDetailRow {
  const { quantity, unitPrice } = item;
  if (item.measureUnit !== undefined && !isValidProductQuantity(quantity, item)) {
    throw new Error('商品数量与计量单位不符');
  }
  const cost = buildLineCostWriteFields({
    baseQty: quantity,
    originalLine: item.originalLineCost,
    precise,
    pieceCost: item.costPrice,
  });
  const pack = normalizeAndValidateLinePackSnapshot(item);
  const amount = item.amount ?? lineAmount(unitPrice, quantity);
  return {
    lineIndex,
    sortOrder: lineIndex,
    productBusinessId: item.productBusinessId,
    productCode: item.productCode,
    skuBusinessId: item.skuBusinessId,
    sku: item.sku || item.productCode,
    colorName: item.colorName ?? '',
    sizeName: item.sizeName ?? '',
    quantity,
    unitPrice,
    amount,
    finalAmount: amount,
    unitCost: cost.unitCostSnapshot,
    totalCost: cost.totalCost,
    isPackPrice: pack.isPackPrice,
    packRatio: pack.packRatio ?? undefined,
    packUnitName: pack.packUnitName ?? undefined,
    originalDetailId: item.originalDetailId,
    reason: item.reason,
  };
}
