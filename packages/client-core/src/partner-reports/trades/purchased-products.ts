/*
 * Ranks the goods a supplier delivered, product by product, from purchase lines that are already
 * net. All lines are read at once and grouped in memory, then one query fetches the present code
 * and category for all groups. Groups left with neither quantity nor amount are dropped before
 * sorting.
 */
import type { Database } from '@marwinto/object-store';
import type { PartnerProductRankingItem, RankingSort } from '@marwinto/shared/bridge';
import { sumAmounts, sumQuantities } from '@marwinto/shared/reports';
import { compareCodeUnits } from '@marwinto/shared/text';
import { readPurchasedLines } from '../../reports/index.ts';
import { documentScopeOf, type PartnerReportScope } from '../partner-scope.ts';

export type RankedProduct = Omit<PartnerProductRankingItem, 'quantityText'>;

interface ProductFacts {
  readonly id: string;
  readonly code: string;
  readonly categoryName: string | null;
}

/** The products that a supplier has delivered, less those that went back to him. */
export function rankPurchasedProducts(
  database: Database,
  scope: PartnerReportScope,
  sortBy: RankingSort,
): RankedProduct[] {
  const lines = readPurchasedLines(database, documentScopeOf(scope));
  // A line without a product id is grouped by its SKU, and without that by its bill. The || lets
  // empty ids fall through as well. The key becomes the productBusinessId of the result, which for
  // such lines holds a SKU id or a bill number.
  const groups = Map.groupBy(lines, (line) => line.productBusinessId || line.skuBusinessId || line.billNo);
  const facts = readProductFacts(database, scope.tenantId, [...groups.keys()]);
  // A group with quantity 0 stays if its amount isn't 0, for instance when goods went back at
  // another price. Equal values are ordered by code and then by id, so the ranking doesn't depend
  // on the order of the lines.
  return Array.from(groups, ([productBusinessId, ofProduct]) => {
    const { code, categoryName } = facts.get(productBusinessId) ?? {};
    // The product's present code goes first, then the first code found on a line, then an empty
    // text.
    return {
      productBusinessId,
      productCode: code || ofProduct.find(({ productCode }) => productCode)?.productCode || '',
      ...(categoryName && { categoryName }),
      quantity: sumQuantities(ofProduct, ({ quantity }) => quantity),
      amount: sumAmounts(ofProduct, ({ netAmount }) => netAmount),
      skuCount: new Set(ofProduct.map(({ skuBusinessId }) => skuBusinessId)).size,
      documentCount: new Set(ofProduct.map(({ billNo }) => billNo)).size,
    };
  })
    .filter(({ quantity, amount }) => quantity !== 0 || amount !== 0)
    .sort(
      (left, right) =>
        right[sortBy] - left[sortBy] ||
        compareCodeUnits(left.productCode, right.productCode) ||
        compareCodeUnits(left.productBusinessId, right.productBusinessId),
    );
}

/** The codes and categories that the products have now. */
function readProductFacts(
  { storage }: Database,
  tenantId: string,
  productBusinessIds: readonly string[],
): ReadonlyMap<string, ProductFacts> {
  // The ids travel as one JSON array, so a single parameter serves any number of them. An id that
  // isn't a live product of the tenant gets no row, while a product without a category keeps its
  // row.
  const products = storage.all<ProductFacts>(
    `select p.business_id as id, p.code, c.name as categoryName
    from json_each(?) wanted cross join products p on p.business_id = wanted.value
      and +p.tenant_id = ? and +p.is_latest = 1 and +p.is_deleted = 0
    left join product_categories c on c.id = p.category_id`,
    [JSON.stringify(productBusinessIds), tenantId],
  );
  return new Map(products.map((product) => [product.id, product]));
}
