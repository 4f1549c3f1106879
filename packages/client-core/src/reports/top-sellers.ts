/*
 * Ranks products by what was sold less what came back. `getSpuSalesRanking` reads the sold lines,
 * groups them by product and has `sumProduct` total each group, then sorts and cuts the list.
 * Categories, suppliers, stock and specifications are looked up after the cut, for the products
 * that remain. Quantities and costs of returned lines are subtracted by their flag, while net
 * amounts are added as they come.
 */
import type { Database } from '@marwinto/object-store';
import type { SellerSort, TopSeller } from '@marwinto/shared/bridge';
import { safeSubtract } from '@marwinto/shared/money';
import { sumAmounts, sumQuantities } from '@marwinto/shared/reports';
import { buildVirtualSkuKey } from '@marwinto/shared/sku';
import { compareCodeUnits } from '@marwinto/shared/text';
import type { ContinuousUnitId } from '@marwinto/shared/units';
import type { DocumentScope } from './document-sums.ts';
import { describeProducts, loadProductFacts } from './product-descriptions.ts';
import { readSoldLines, readSoldSpecs, type SoldLine } from './sold-lines.ts';

interface ProductSales {
  readonly productBusinessId: string;
  readonly productCode: string;
  /**
   * Pieces sold less pieces returned: 8 out and 3 back give 5. It is negative when more came back
   * than went out.
   */
  readonly quantity: number;
  readonly outQuantity: number;
  readonly returnQuantity: number;
  readonly salesAmount: number;
  readonly profit: number;
  readonly measureUnit?: ContinuousUnitId | undefined;
}

/**
 * `satisfies` makes the compiler reject a sort order without a measure, or a measure that isn't a
 * field of `ProductSales`.
 */
export const SALES_MEASURES = {
  quantity: 'quantity',
  amount: 'salesAmount',
  profit: 'profit',
} as const satisfies Record<SellerSort, keyof ProductSales>;

/** The products that were sold most, with the shop's stock of all their SKUs. */
export function getSpuSalesRanking(
  database: Database,
  scope: DocumentScope,
  sortBy: SellerSort,
  limit: number,
): (TopSeller & { readonly profit: number; readonly inventory: number })[] {
  const lines = readSoldLines(database, scope, 'product');
  const groups = Map.groupBy(lines, ({ productBusinessId }) => productBusinessId);
  const facts = loadProductFacts(database, scope.tenantId, groups.keys());
  const measure = SALES_MEASURES[sortBy];
  // All products have to be summed before the cut, since any of them may rank high. Ties are
  // settled by code and then by id, so that equal sales give the same order, and the same cut,
  // each time.
  const products = Array.from(groups, ([id, ofProduct]) => sumProduct(id, ofProduct, facts.get(id)?.code))
    .sort(
      (left, right) =>
        right[measure] - left[measure] ||
        compareCodeUnits(left.productCode, right.productCode) ||
        compareCodeUnits(left.productBusinessId, right.productBusinessId),
    )
    .slice(0, limit);
  const ids = products.map(({ productBusinessId }) => productBusinessId);
  const describe = describeProducts(database, scope, ids);
  // Only the lines of the ranked products are passed on, which keeps this lookup small when many
  // products were sold.
  const specs = Map.groupBy(
    readSoldSpecs(
      database,
      ids.flatMap((id) => groups.get(id) ?? []),
    ),
    ({ productBusinessId }) => productBusinessId,
  );
  // `measureUnit` is taken out and put back only if set, so the key is absent for goods sold by
  // the piece.
  return products.map(({ measureUnit, ...product }) => {
    const { productBusinessId: id } = product;
    const { categoryName, suppliers, inventory } = describe(id);
    // The default supplier comes first, otherwise the first in the list. Without any supplier the
    // name is null, whereas a supplier lacking a name gets a placeholder.
    const supplier = suppliers.find(({ isDefault }) => isDefault) ?? suppliers[0];
    const specMode = facts.get(id)?.specMode;
    // `skuCount` is the number of different keys among the specifications sold, so a SKU on
    // several lines counts once.
    return {
      ...product,
      skuCount: new Set(specs.get(id)?.map((spec) => buildVirtualSkuKey({ ...spec, specMode }))).size,
      ...(measureUnit && { measureUnit }),
      categoryName: categoryName || '未分类',
      supplierName: supplier ? supplier.supplierName || '未知供应商' : null,
      inventory,
    };
  });
}

/** The sums of some lines of one product. */
export function sumProduct(id: string, lines: readonly SoldLine[], code?: string): ProductSales {
  // Quantity and cost take their sign from here; `netAmount` is summed without it, so a return has
  // to carry a negative one. With 2 sold for 80 at a cost of 10, and 1 returned with -50 and a
  // cost of 5, the quantity is 1, the amount 30 and the profit 30 - (10 - 5) = 25.
  const signOf = ({ isReturn }: SoldLine) => (isReturn ? -1 : 1);
  const sold = lines.filter(({ isReturn }) => !isReturn);
  const returned = lines.filter(({ isReturn }) => isReturn);
  const salesAmount = sumAmounts(lines, ({ netAmount }) => netAmount);
  // The code from the product facts wins, then that of the first line. The unit is the first one
  // found on any line, so a line without one doesn't hide it.
  return {
    productBusinessId: id,
    productCode: code || lines[0]?.productCode || '',
    quantity: sumQuantities(lines, (line) => signOf(line) * line.quantity),
    outQuantity: sumQuantities(sold, ({ quantity }) => quantity),
    returnQuantity: sumQuantities(returned, ({ quantity }) => quantity),
    salesAmount,
    profit: safeSubtract(
      salesAmount,
      sumAmounts(lines, (line) => signOf(line) * line.cost),
    ),
    measureUnit: lines.find((line) => line.measureUnit)?.measureUnit,
  };
}
