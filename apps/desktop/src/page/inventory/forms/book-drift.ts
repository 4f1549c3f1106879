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
    const rows = readCounts(line, currentStockBySku).map(({ sku, before, now }) => {
      const { colorName, sizeName } = specMode === 'multi' ? sku : { colorName: '', sizeName: '' };
      return { colorName, sizeName, snapshotBookQuantity: before, currentBookQuantity: now };
    });
    const skuSnapshotDrifts = detectSkuSnapshotDriftsFromRows(rows);
    return skuSnapshotDrifts.length > 0 ? [{ lineId, productCode, skuSnapshotDrifts, measureUnit }] : [];
  });
}

/** Whether the user has gone back to the shelf for all that has moved, and left his counts as they were. */
export function isReviewed(lines: CartLines, currentStockBySku: CurrentStock): boolean {
  return lines.every((line) =>
    readCounts(line, currentStockBySku).every(({ sku: { skuBusinessId, stock }, before, now }) => {
      const isAskedFor = line.recountBySku?.[skuBusinessId] !== undefined;
      return quantitiesEqual(before, now) || (isAskedFor && stock !== null && quantitiesEqual(stock, now));
    }),
  );
}

/** The user goes back to the shelf: what has moved stands beside the stock of now, and waits for another count. */
export function askForRecount(lines: CartLines, currentStockBySku: CurrentStock): CartLines {
  const marked = lines.map((line) => {
    const moved = readCounts(line, currentStockBySku).filter(
      ({ before, now }) => !quantitiesEqual(before, now),
    );
    if (moved.length === 0) return line;
    return {
      ...line,
      recountBySku: Object.fromEntries(moved.map(({ sku, before }) => [sku.skuBusinessId, before])),
    };
  });
  return withStock(marked, currentStockBySku, keepsBook);
}

/** The same counts beside the stock of now. */
export function rebaseDesktopCheckLinesBookStock(
  lines: CartLines,
  currentStockBySku: CurrentStock,
): CartLines {
  return withStock(lines, currentStockBySku, keepsBook).map((line) => {
    const { recountBySku, ...rest } = line;
    return recountBySku ? rest : line;
  });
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
    const { recountBySku: _, ...rest } = line;
    return {
      ...rest,
      skus: line.skus.map((sku) => ({ ...sku, stock: null })),
      qtyBySku: numbersBySku(counted, ({ skuBusinessId }) => line.qtyBySku[skuBusinessId]),
    };
  });
}

interface Counted {
  readonly sku: CartSku;
  /** What the books said when it was counted, and what they say now. */
  readonly before: number;
  readonly now: number;
}

function readCounts(line: CartLine, currentStockBySku: CurrentStock): readonly Counted[] {
  return line.skus.flatMap((sku) => {
    const before = line.recountBySku?.[sku.skuBusinessId] ?? sku.stock;
    const now = currentStockBySku.get(sku.skuBusinessId) ?? null;
    return before === null || now === null || statesNothing(line, sku) ? [] : [{ sku, before, now }];
  });
}

/** Where a blind count has left a row open it stays so: beside a stock it would say that nothing is there. */
function keepsBook(line: CartLine, sku: CartSku): boolean {
  return sku.stock === null || statesNothing(line, sku);
}

/** Its book stock stands there since the line was added: nobody says that so much is there, so no sale contradicts it. */
function statesNothing(line: CartLine, { skuBusinessId, stock }: CartSku): boolean {
  if (stock === null || line.recountBySku?.[skuBusinessId] !== undefined) return false;
  return quantitiesEqual(resolveLineBaseQuantity(line, skuBusinessId), stock);
}
