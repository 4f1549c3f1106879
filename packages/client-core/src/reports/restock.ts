import type { Database } from '@marwinto/object-store';
import type { RestockReason } from '@marwinto/shared/bridge';
import { DAY_MS } from '@marwinto/shared/calendar';
import { buildEffectiveBusinessSql } from '@marwinto/shared/documents';
import {
  QUANTITY_DECIMAL_PLACES,
  quantityFromTicks,
  roundDecimal,
  sqlRoundHalfUpQuantityTicks,
} from '@marwinto/shared/money';
import type { ProductSearchItem, ProductSearchService } from '../search/index.ts';

export interface RestockRequest {
  readonly tenantId: string;
  readonly shopId: string;
  readonly supplierId: string;
  readonly limit?: number | undefined;
  readonly recentSalesDays?: number | undefined;
}

/** A product that the shop could buy again. */
export interface RestockCandidate extends ProductSearchItem {
  /** The quantity sold of late, in base units; negative when more came back than went out. */
  readonly recentSalesQuantity: number;
  readonly recommendationReason: RestockReason;
}

type Search = Pick<ProductSearchService, 'getSupplierProductBusinessIds' | 'searchByBusinessIds'>;

interface Demand {
  readonly inventory: number;
  readonly recentSales: number;
  /** Whether the goods are sold by weight, length or area. */
  readonly isMeasured: boolean;
}

/** 1 for goods that went out, -1 for those that came back. */
const SOLD_LINES = {
  sales_order_details: 1,
  sales_exchange_out_details: 1,
  sales_exchange_return_details: -1,
} as const;

/** Recommends goods to buy from a supplier: first those that sell and run out, last those that don't sell. */
export class PurchaseRestockService {
  private readonly database: Database;
  private readonly productSearchFactory: (tenantId: string) => Search;

  constructor(database: Database, productSearchFactory: (tenantId: string) => Search) {
    this.database = database;
    this.productSearchFactory = productSearchFactory;
  }

  getRecommendations({
    tenantId,
    shopId,
    supplierId,
    limit = 50,
    recentSalesDays = 30,
  }: RestockRequest): RestockCandidate[] {
    if (!supplierId) return [];
    const search = this.productSearchFactory(tenantId);
    const productIds = [...search.getSupplierProductBusinessIds(supplierId)];
    if (productIds.length === 0) return [];
    const since = Date.now() - recentSalesDays * DAY_MS;
    const sales = sumRecentSales(this.database, { tenantId, shopId, productIds, since });
    const onSale = search.searchByBusinessIds(productIds, shopId).filter(({ status }) => status === 'active');
    const candidates = onSale.map((product) => {
      const { productBusinessId, inventory, readPack } = product;
      const recentSales = sales.get(productBusinessId) ?? 0;
      return { product, demand: { inventory, recentSales, isMeasured: readPack.measureUnit !== null } };
    });
    return candidates
      .sort(
        (left, right) =>
          priorityOf(right.demand) - priorityOf(left.demand) ||
          right.demand.recentSales - left.demand.recentSales ||
          left.demand.inventory - right.demand.inventory ||
          left.product.productCode.localeCompare(right.product.productCode),
      )
      .slice(0, limit)
      .map(({ product, demand }) => ({
        ...product,
        recentSalesQuantity: demand.recentSales,
        recommendationReason: reasonOf(demand),
      }));
  }
}

/** Sums sales by the time when their lines were entered, because a bill may be dated back. */
function sumRecentSales(
  { storage }: Database,
  {
    tenantId,
    shopId,
    productIds,
    since,
  }: {
    readonly tenantId: string;
    readonly shopId: string;
    readonly productIds: readonly string[];
    readonly since: number;
  },
): Map<string, number> {
  const ticks = new Map<string, number>();
  for (const [table, sign] of Object.entries(SOLD_LINES)) {
    const sums = storage.all<{ id: string; ticks: number }>(
      `select line.product_business_id as id, sum(${sqlRoundHalfUpQuantityTicks('line.quantity')}) as ticks
      from ${table} line
      where line.product_business_id in (select value from json_each(?)) and line.shop_id = ? and line.created_at >= ?
        and ${buildEffectiveBusinessSql({ table, alias: 'line', dialect: 'sqlite', tenantId })}
      group by line.product_business_id`,
      [JSON.stringify(productIds), shopId, since],
    );
    for (const sum of sums) ticks.set(sum.id, (ticks.get(sum.id) ?? 0) + sign * sum.ticks);
  }
  return new Map(Array.from(ticks, ([id, sum]) => [id, quantityFromTicks(sum)]));
}

/** Half of the recent sales. Goods that are counted need one piece at least. */
function lowStockThreshold({ recentSales, isMeasured }: Demand): number {
  if (isMeasured) return roundDecimal(recentSales / 2, QUANTITY_DECIMAL_PLACES);
  return Math.max(1, Math.ceil(recentSales / 2));
}

/** Goods that sell come first, even before others that have run out. */
function priorityOf(demand: Demand): number {
  const { inventory, recentSales } = demand;
  const forSales = recentSales > 0 ? 1000 : 0;
  if (inventory <= 0) return forSales + 200 + recentSales;
  return forSales + (inventory <= lowStockThreshold(demand) ? 100 : 0) + recentSales;
}

function reasonOf(demand: Demand): RestockReason {
  const { inventory, recentSales } = demand;
  if (recentSales <= 0) return 'supplier_catalog';
  if (inventory <= 0) return 'recent_sales_out_of_stock';
  return inventory <= lowStockThreshold(demand) ? 'recent_sales_low_stock' : 'recent_sales_supplier_pick';
}
