import { type Database, eq } from '@marwinto/object-store';
import { isExplicitFiniteUnitPrice } from '@marwinto/shared/pricing';
import { findLatestByBusinessId, latestByTenant, Product, ProductSku } from '../database/index.ts';
import type { CostFallbackService } from './fallback.ts';
import type { SkuCostScope } from './moving-average.ts';

/** The stock value and quantity let a line be costed without rounding the unit cost first. Both are 0 when unknown. */
export interface PreciseUnitCost {
  readonly unitCost: number;
  readonly inventoryValue: number;
  readonly inventoryQty: number;
}

/** Decides the cost of goods that a document moves, when the document doesn't state it itself. */
export class StockWriteCostPolicyService {
  private readonly database: Database;
  private readonly costFallback: CostFallbackService;

  constructor(database: Database, costFallback: CostFallbackService) {
    this.database = database;
    this.costFallback = costFallback;
  }

  /** Leaves out SKUs that no source has a cost for. */
  getBatchPreciseCosts(scope: SkuCostScope): Map<string, PreciseUnitCost> {
    const costs = new Map<string, PreciseUnitCost>();
    for (const [id, cost] of this.costFallback.getBatchCostsWithFallback(scope)) {
      const { source, unitCost, inventoryValue = 0, inventoryQty = 0 } = cost;
      if (source !== 'zero') costs.set(id, { unitCost, inventoryValue, inventoryQty });
    }
    return costs;
  }

  getBatchFallbackUnitCosts(scope: SkuCostScope): Map<string, number> {
    return this.preciseCostsToUnitCosts(this.getBatchPreciseCosts(scope));
  }

  preciseCostsToUnitCosts(costs: ReadonlyMap<string, PreciseUnitCost>): Map<string, number> {
    return new Map(Array.from(costs, ([id, { unitCost }]) => [id, unitCost]));
  }

  getFallbackUnitCost(tenantId: string, shopId: string, skuBusinessId: string): number {
    return this.costFallback.getCostWithFallback(tenantId, shopId, skuBusinessId).unitCost;
  }

  /** The cost of a SKU that is about to be created: that of the other SKUs of its product. */
  resolveMaterializationCostBaseline({
    tenantId,
    productBusinessId,
    shopId,
    explicitUnitCost,
  }: {
    readonly tenantId: string;
    readonly productBusinessId: string;
    readonly shopId?: string | undefined;
    readonly explicitUnitCost?: number | null | undefined;
  }): number | undefined {
    if (isExplicitFiniteUnitPrice(explicitUnitCost)) return explicitUnitCost;

    const siblings = latestByTenant(
      this.database,
      ProductSku,
      tenantId,
      eq('product_business_id', productBusinessId),
    ).rows();
    // All devices go through the SKUs in the same order, and so find the same cost.
    const siblingIds = siblings.flatMap((sku) => sku.business_id || []).sort();
    if (shopId) {
      const costs = this.getBatchFallbackUnitCosts({ tenantId, shopId, skuBusinessIds: siblingIds });
      const first = siblingIds.find((id) => costs.has(id));
      if (first !== undefined) return costs.get(first);
    }
    const product = findLatestByBusinessId(this.database, Product, tenantId, productBusinessId);
    return [...siblings, product].map((row) => row?.cost_price).find(isExplicitFiniteUnitPrice);
  }

  /** Adds the prices of SKUs that the same write creates. The reads above can't see them yet. */
  applyMaterializedBaselines(
    lines: readonly { readonly skuBusinessId: string; readonly costPrice?: number | null | undefined }[],
    costs: ReadonlyMap<string, number>,
  ): Map<string, number> {
    const completed = new Map(costs);
    for (const { skuBusinessId, costPrice } of lines) {
      if (!completed.has(skuBusinessId) && isExplicitFiniteUnitPrice(costPrice)) {
        completed.set(skuBusinessId, costPrice);
      }
    }
    return completed;
  }
}
