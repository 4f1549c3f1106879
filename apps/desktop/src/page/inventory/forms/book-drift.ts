import { quantitiesEqual } from '@marwinto/shared/money';
import { detectSkuSnapshotDriftsFromRows, type SkuSnapshotDrift } from '@marwinto/shared/stock';
import {
  type CartLine,
  type CartLines,
  type CartSku,
  numbersBySku,
  resolveLineBaseQuantity,
} from '../../bills/index.ts';

/** By the business id of the SKU; null for whoever may not see it. */
export type CurrentStock = ReadonlyMap<string, number | null>;

/** A counted product whose stock has moved since it was counted. */
export interface CheckLineDrift {
  /** The product's id. */
  readonly lineId: string;
  readonly productCode: string;
  readonly skuSnapshotDrifts: readonly SkuSnapshotDrift[];
  readonly measureUnit: string | null;
}

export function detectDesktopCheckLinesDrift(
  lines: CartLines,
  currentStockBySku: CurrentStock,
): readonly CheckLineDrift[] {
  return lines.flatMap((line): CheckLineDrift[] => {
    const { productId: lineId, productCode, specMode, measureUnit } = line;
    const rows = line.skus.flatMap((sku): SkuSnapshotDrift[] => {
      const { stock: snapshotBookQuantity, colorName, sizeName } = sku;
      const currentBookQuantity = currentStockBySku.get(sku.skuBusinessId) ?? null;
      if (snapshotBookQuantity === null || currentBookQuantity === null || statesNothing(line, sku))
        return [];
      const names = specMode === 'multi' ? { colorName, sizeName } : { colorName: '', sizeName: '' };
      return [{ ...names, snapshotBookQuantity, currentBookQuantity }];
    });
    const skuSnapshotDrifts = detectSkuSnapshotDriftsFromRows(rows);
    return skuSnapshotDrifts.length > 0 ? [{ lineId, productCode, skuSnapshotDrifts, measureUnit }] : [];
  });
}

/** The same counts beside the stock of now. */
export function rebaseDesktopCheckLinesBookStock(
  lines: CartLines,
  currentStockBySku: CurrentStock,
): CartLines {
  return withStock(lines, currentStockBySku, statesNothing);
}

/** The lines with the stock of now, as far as it is known. */
export function withStock(
  lines: CartLines,
  stockBySku: CurrentStock,
  isKept: (line: CartLine, sku: CartSku) => boolean = () => false,
): CartLines {
  return lines.map((line) => {
    const skus = line.skus.map((sku) => {
      const stock = stockBySku.get(sku.skuBusinessId);
      return stock === undefined || stock === sku.stock || isKept(line, sku) ? sku : { ...sku, stock };
    });
    return skus.some((sku, index) => sku !== line.skus[index]) ? { ...line, skus } : line;
  });
}

/** What was counted, for whoever may not see the stock: a row that only repeats the books is still to be counted. */
export function withoutStock(lines: CartLines): CartLines {
  return lines.map((line) => {
    const counted = line.skus.filter((sku) => !statesNothing(line, sku));
    return {
      ...line,
      skus: line.skus.map((sku) => ({ ...sku, stock: null })),
      qtyBySku: numbersBySku(counted, ({ skuBusinessId }) => line.qtyBySku[skuBusinessId]),
    };
  });
}

/** Its book stock stands there since the line was added: nobody says that so much is there, so no sale contradicts it. */
function statesNothing(line: CartLine, { skuBusinessId, stock }: CartSku): boolean {
  return stock !== null && quantitiesEqual(resolveLineBaseQuantity(line, skuBusinessId), stock);
}
