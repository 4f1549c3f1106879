import type { Database } from '@marwinto/object-store';
import {
  type AverageCost,
  averageCostOf,
  buildShopSkuKey,
  type CostMovement,
  calculateMovingAverageCost,
  calculateMovingAverageCostWithTrace,
} from '@marwinto/shared/cost';
import { readStockCostLedger } from '../projections/index.ts';

export interface SkuCostScope {
  readonly tenantId: string;
  readonly shopId: string;
  readonly skuBusinessIds: readonly string[];
}

export interface SkuCostScopeAt extends SkuCostScope {
  /** The time up to which movements count, those at exactly this time included. */
  readonly asOf?: Date | number | undefined;
}

/** Works out the average cost of goods from all that a shop has received and sold of them. */
export class MovingAverageCostService {
  private readonly database: Database;

  constructor(database: Database) {
    this.database = database;
  }

  /** An entry for every SKU asked for. */
  getBatchAvgCosts(scope: SkuCostScopeAt): Map<string, number> {
    const { avgCostByShopSku } = calculateMovingAverageCost(
      scope.asOf === undefined
        ? readStockCostLedger(this.database, scope)
        : { movements: this.queryMovements(scope) },
    );
    return new Map(
      scope.skuBusinessIds.map((id) => [id, avgCostByShopSku.get(buildShopSkuKey(scope.shopId, id)) ?? 0]),
    );
  }

  /** The averages of those SKUs that have one. The time it takes doesn't grow with the goods' history. */
  getBatchAverages(scope: SkuCostScope): Map<string, AverageCost> {
    const costs = calculateMovingAverageCost(readStockCostLedger(this.database, scope));
    return new Map(
      scope.skuBusinessIds.flatMap((id) => {
        const average = averageCostOf(costs, scope.shopId, id);
        return average ? [[id, average]] : [];
      }),
    );
  }

  getAvgCostsWithTrace(scope: SkuCostScopeAt): ReturnType<typeof calculateMovingAverageCostWithTrace> {
    return calculateMovingAverageCostWithTrace({ movements: this.queryMovements(scope) });
  }

  private queryMovements({ tenantId, shopId, skuBusinessIds, asOf }: SkuCostScopeAt): CostMovement[] {
    if (skuBusinessIds.length === 0) return [];
    const until = asOf === undefined ? Number.MAX_SAFE_INTEGER : Number(asOf);
    return this.database.storage.all<CostMovement & { readonly at: number }>(
      `select id, shop_id as shopId, sku_business_id as skuBusinessId, type, quantity, unit_cost as unitCost,
        total_cost as totalCost, occurred_at as at, created_at as createdAt
      from stock_movements
      where tenant_id = ? and sku_business_id in (select value from json_each(?)) and shop_id = ?
        and +is_deleted = 0 and +occurred_at <= ?`,
      [tenantId, JSON.stringify(skuBusinessIds), shopId, until],
    );
  }
}
