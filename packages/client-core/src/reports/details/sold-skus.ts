/*
 * Turns the SKU aggregates of a scope into rows, either for one product or as a ranking over all
 * products. Both ways share `toSkuSales`, so profit is worked out alike in each. The ranking looks
 * up product codes before it sorts, since they settle ties, but reads categories and stock only
 * for the rows that are left after the cut.
 */
import type { Database } from '@marwinto/object-store';
import type { SellerSort } from '@marwinto/shared/bridge';
import { safeSubtract } from '@marwinto/shared/money';
import { compareCodeUnits } from '@marwinto/shared/text';
import type { ContinuousUnitId } from '@marwinto/shared/units';
import { queryInventoryBySkuBusinessIds } from '../../reads/index.ts';
import type { DocumentScope } from '../document-sums.ts';
import { describeProducts, loadProductFacts } from '../product-descriptions.ts';
import { collectSalesSkuAggregates, type SalesSkuAggregate } from '../sku-sales.ts';
import { SALES_MEASURES } from '../top-sellers.ts';

interface SkuSales {
  readonly skuBusinessId: string;
  readonly sku: string;
  /** The quantity that went out less the one that came back. */
  readonly quantity: number;
  readonly outQuantity: number;
  readonly returnQuantity: number;
  readonly salesAmount: number;
  readonly profit: number;
  /** Set on goods sold by weight, length or area. */
  readonly measureUnit?: ContinuousUnitId;
}

export interface SkuSalesDetailItem extends SkuSales {
  readonly virtualSkuKey: string;
  readonly colorName: string | null;
  readonly sizeName: string | null;
  readonly costAmount: number;
}

export interface SkuRankingRow extends SkuSales {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly categoryName: string;
  /** The stock in the shop; 0 for all shops. */
  readonly inventory: number;
}

/** The sales of each colour and size of one product, most first. */
export function getSkuSalesDetails(
  database: Database,
  productBusinessId: string,
  scope: DocumentScope,
): SkuSalesDetailItem[] {
  // The whole scope is aggregated before the product is picked out, so a narrow scope saves work
  // here and a single product doesn't.
  return [...collectSalesSkuAggregates(database, scope).values()]
    .filter((sku) => sku.productBusinessId === productBusinessId)
    .map(toSkuSalesDetail)
    .sort((left, right) => right.quantity - left.quantity);
}

/** The SKUs that were sold most. */
export function getProductSalesRanking(
  database: Database,
  scope: DocumentScope,
  sortBy: SellerSort = 'quantity',
  limit?: number,
): SkuRankingRow[] {
  // Without a shop the stock is asked for with an empty shop id, while the sales cover all shops.
  const { tenantId, shopId = '' } = scope;
  const aggregates = [...collectSalesSkuAggregates(database, scope).values()];
  const productIds = [...new Set(aggregates.map(({ productBusinessId }) => productBusinessId))];
  const facts = loadProductFacts(database, tenantId, productIds);
  // The name of the row field to sort by, so each measure must be a numeric field of the rows
  // below.
  const measure = SALES_MEASURES[sortBy];
  // Equal measures are ordered by product code and then by SKU id, so the cut falls in the same
  // place each time. An undefined limit keeps all rows. The code from the product facts wins over
  // the one in the aggregate.
  const ranked = aggregates
    .map(({ productBusinessId, ...sku }) => ({
      ...toSkuSales(sku),
      productBusinessId,
      productCode: facts.get(productBusinessId)?.code || sku.productCode,
    }))
    .sort(
      (left, right) =>
        right[measure] - left[measure] ||
        compareCodeUnits(left.productCode, right.productCode) ||
        compareCodeUnits(left.skuBusinessId, right.skuBusinessId),
    )
    .slice(0, limit);
  const describe = describeProducts(
    database,
    scope,
    ranked.map(({ productBusinessId }) => productBusinessId),
  );
  const skuIds = ranked.map(({ skuBusinessId }) => skuBusinessId);
  const stock = queryInventoryBySkuBusinessIds(database, tenantId, shopId, skuIds);
  return ranked.map((sku) => ({
    ...sku,
    categoryName: describe(sku.productBusinessId).categoryName || '未分类',
    inventory: stock.get(sku.skuBusinessId) ?? 0,
  }));
}

export function toSkuSalesDetail(aggregate: SalesSkuAggregate): SkuSalesDetailItem {
  const { virtualSkuKey, colorName, sizeName, costAmount } = aggregate;
  return { ...toSkuSales(aggregate), virtualSkuKey, colorName, sizeName, costAmount };
}

/**
 * Takes an aggregate without its product id because the ranking has already split that off. Sales
 * of 300 with costs of 180 give a profit of 120. `measureUnit` is left out altogether when unset,
 * instead of being present as undefined.
 */
function toSkuSales(aggregate: Omit<SalesSkuAggregate, 'productBusinessId'>): SkuSales {
  const { skuBusinessId, sku, quantity, outQuantity, returnQuantity, salesAmount, measureUnit } = aggregate;
  return {
    skuBusinessId,
    sku,
    quantity,
    outQuantity,
    returnQuantity,
    salesAmount,
    profit: safeSubtract(salesAmount, aggregate.costAmount),
    ...(measureUnit && { measureUnit }),
  };
}
