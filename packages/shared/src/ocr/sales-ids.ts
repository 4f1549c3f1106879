import { resolveSalesOrderOcrUnitForProduct, type SalesOrderOcrUnitResolution } from './sales-prices.ts';
import type { OcrProductUnits } from './unit-resolution.ts';

export interface MatchedOcrLine {
  readonly matchedProductBusinessId?: string | null | undefined;
  readonly candidateBusinessIds: readonly string[];
}

export interface WrittenSalesLine {
  readonly quantity: number | null;
  readonly unit?: string | null | undefined;
  readonly price: number | null;
  readonly priceUnit?: string | null | undefined;
}

/** The products that a review has to know, each once. */
export function salesOcrProductIds(items: readonly MatchedOcrLine[]): readonly string[] {
  const ids = items.flatMap(({ matchedProductBusinessId, candidateBusinessIds }) =>
    matchedProductBusinessId ? [matchedProductBusinessId, ...candidateBusinessIds] : candidateBusinessIds,
  );
  return [...new Set(ids)];
}

export function resolveSalesOcrAmounts(
  { quantity, unit, price, priceUnit }: WrittenSalesLine,
  product: OcrProductUnits,
  tenantDefaultBaseUnit?: string | null,
): SalesOrderOcrUnitResolution {
  return resolveSalesOrderOcrUnitForProduct({
    rawQuantity: quantity,
    rawUnit: unit,
    rawUnitPrice: price,
    rawPriceUnit: priceUnit,
    product,
    tenantDefaultBaseUnit,
  });
}
