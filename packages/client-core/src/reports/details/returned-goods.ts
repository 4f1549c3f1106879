/*
 * Ranks returned goods by SKU, colour and size, and sets the returns part of the sales report
 * beside the rankings. The returned lines are read once for the scope, and the three rankings
 * group that same array under different keys. Each ranking is cut to `top` rows on its own, so the
 * rows of one need not add up to those of another, nor to the overview.
 */
import type { Database } from '@marwinto/object-store';
import type { ReturnAnalysis } from '@marwinto/shared/bridge';
import { sumAmounts, sumQuantities } from '@marwinto/shared/reports';
import { buildVirtualSkuKey } from '@marwinto/shared/sku';
import type { DocumentScope } from '../document-sums.ts';
import { loadProductFacts } from '../product-descriptions.ts';
import { readSalesReport } from '../sales-overview.ts';
import { readReturnedGoods, type SoldGoods, type SoldLine } from '../sold-lines.ts';

interface Returned {
  readonly returnQuantity: number;
  /** The amount before discounts. */
  readonly returnAmount: number;
}

export interface ReturnedSku extends SoldGoods, Returned {
  readonly virtualSkuKey: string;
}

export interface ReturnedSpec extends Returned {
  readonly name: string;
}

export interface SalesReturnAnalysis {
  readonly overview: ReturnAnalysis;
  readonly topReturnSkus: readonly ReturnedSku[];
  readonly topReturnColors: readonly ReturnedSpec[];
  readonly topReturnSizes: readonly ReturnedSpec[];
}

const UNNAMED = '未登记';

/** The total of returned goods, and the goods that come back most. */
export function getSalesReturnAnalysis(
  database: Database,
  scope: DocumentScope,
  top = 5,
): SalesReturnAnalysis {
  const { returns: overview } = readSalesReport(database, scope);
  const lines = readReturnedGoods(database, scope);
  const products = loadProductFacts(
    database,
    scope.tenantId,
    lines.map(({ productBusinessId }) => productBusinessId),
  );
  // The spec mode comes from the product facts and not from the line; it stays undefined for a
  // product without facts.
  const keyOf = (line: SoldLine) =>
    buildVirtualSkuKey({ ...line, specMode: products.get(line.productBusinessId)?.specMode });
  // Sums each group before sorting and cutting: red lines of 2 and 3 make 5 and go before a blue
  // line of 4. `groupBy` makes no empty groups, so `alike[0]` exists. The sort is stable, so equal
  // quantities keep the order in which their lines were read.
  const rank = <Row>(nameOf: (line: SoldLine) => string, toRow: (name: string, first: SoldLine) => Row) =>
    Array.from(Map.groupBy(lines, nameOf), ([name, alike]) => ({
      ...toRow(name, alike[0] as SoldLine),
      returnQuantity: sumQuantities(alike, ({ quantity }) => quantity),
      returnAmount: sumAmounts(alike, ({ netAmount }) => -netAmount),
    }))
      .sort((left, right) => right.returnQuantity - left.returnQuantity)
      .slice(0, top);
  return {
    overview,
    topReturnSkus: rank(keyOf, (virtualSkuKey, line) => {
      const { skuBusinessId, productBusinessId, productCode, sku, colorName, sizeName } = line;
      return { virtualSkuKey, skuBusinessId, productBusinessId, productCode, sku, colorName, sizeName };
    }),
    topReturnColors: rank(
      ({ colorName }) => colorName ?? UNNAMED,
      (name) => ({ name }),
    ),
    topReturnSizes: rank(
      ({ sizeName }) => sizeName ?? UNNAMED,
      (name) => ({ name }),
    ),
  };
}
