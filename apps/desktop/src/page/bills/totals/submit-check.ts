import { type MatrixCartSubmitOptions, validateMatrixCartSubmitLines } from '@marwinto/shared/pricing';
import { type CartLines, isCounted, isMatrixCartLine, isPriced, isSale } from '../lines/index.ts';
import { summarizeCartLine } from './totals.ts';

/** The first thing that keeps the bill from being submitted, or null. */
export function validateCartLinesForSubmit(
  lines: CartLines,
  emptyMessage = '请至少选择一个商品并填写数量',
  options: Omit<MatrixCartSubmitOptions, 'emptyMessage' | 'requirePrice'> = {},
): string | null {
  const offSale = findOffSale(lines);
  if (offSale) return offSale;
  return validateMatrixCartSubmitLines(
    lines.map((line) => ({
      productBusinessId: line.productId,
      productCode: line.productCode,
      totalQty: summarizeCartLine(line).totalQty,
      quoteStatus: line.quoteStatus,
      quotedCustomerId: line.quotedCustomerId,
      skus: line.skus,
      qtyBySku: line.qtyBySku,
      priceBySku: line.priceBySku,
      priceEditedBySku: line.priceEditedBySku ?? {},
    })),
    { ...options, emptyMessage, requirePrice: lines.some(({ scene }) => isPriced(scene)) },
  );
}

/** Finds goods that are off sale, which can't be sold at any price. Returns still take them. */
export function findOffSale(lines: CartLines): string | null {
  const offSale = lines.find((line) => line.isOffSale && !line.isSoldAlready && isSale(line.scene));
  return offSale ? `款号 ${offSale.productCode} 已下架，不能销售，请移除该行` : null;
}

/** Finds a line that nobody has counted. In a blind count it starts empty, and must not be sent as nothing in stock. */
export function findUncountedLine(lines: CartLines): string | null {
  const uncounted = lines.find((line) => !isCounted(line, line.skus));
  if (!uncounted) return null;
  return isMatrixCartLine(uncounted) ? '多规格盘点请至少填写一个规格的实盘数量' : '请填写有效实盘数量';
}
