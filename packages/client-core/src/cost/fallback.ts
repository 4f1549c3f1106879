import { type Database, eq } from '@marwinto/object-store';
import { isExplicitFiniteUnitPrice } from '@marwinto/shared/pricing';
import { fetchByTenantAndFieldChunks, ProductSku } from '../database/index.ts';
import { fetchProductsByBusinessIds } from '../reads/index.ts';
import type { MovingAverageCostService, SkuCostScope } from './moving-average.ts';

export interface CostFallbackResult {
  readonly skuBusinessId: string;
  readonly unitCost: number;
  /** Where the cost comes from: the stock's average, the price list of the SKU or that of its product. */
  readonly source: 'avgCost' | 'skuCostPrice' | 'spuCostPrice' | 'zero';
  /** The stock behind an average. */
  readonly inventoryValue?: number;
  readonly inventoryQty?: number;
}

/** Finds what goods cost, from the best source that there is. */
export class CostFallbackService {
  private readonly database: Database;
  private readonly movingAverage: MovingAverageCostService;

  constructor(database: Database, movingAverage: MovingAverageCostService) {
    this.database = database;
    this.movingAverage = movingAverage;
  }

  /** An entry for every SKU asked for. */
  getBatchCostsWithFallback(scope: SkuCostScope): Map<string, CostFallbackResult> {
    const skuBusinessIds = [...new Set(scope.skuBusinessIds)];
    const averages = this.movingAverage.getBatchAverages({ ...scope, skuBusinessIds });
    const prices = this.readCatalogueCosts(
      scope.tenantId,
      skuBusinessIds.filter((id) => !averages.has(id)),
    );
    const costOf = (skuBusinessId: string): CostFallbackResult => {
      const average = averages.get(skuBusinessId);
      if (average) return { skuBusinessId, ...average, source: 'avgCost' };
      return { skuBusinessId, ...(prices.get(skuBusinessId) ?? { unitCost: 0, source: 'zero' }) };
    };
    return new Map(skuBusinessIds.map((id) => [id, costOf(id)]));
  }

  getCostWithFallback(tenantId: string, shopId: string, skuBusinessId: string): CostFallbackResult {
    const costs = this.getBatchCostsWithFallback({ tenantId, shopId, skuBusinessIds: [skuBusinessId] });
    return costs.get(skuBusinessId) ?? { skuBusinessId, unitCost: 0, source: 'zero' };
  }

  private readCatalogueCosts(
    tenantId: string,
    skuBusinessIds: readonly string[],
  ): Map<string, Pick<CostFallbackResult, 'unitCost' | 'source'>> {
    const skus = fetchByTenantAndFieldChunks(
      this.database,
      ProductSku,
      tenantId,
      'business_id',
      skuBusinessIds,
      [eq('is_latest', true), eq('is_deleted', false)],
    );
    const unpriced = skus.filter((sku) => !isExplicitFiniteUnitPrice(sku.cost_price));
    const productIds = unpriced.map((sku) => sku.product_business_id);
    const productCosts = new Map(
      fetchProductsByBusinessIds(this.database, tenantId, productIds).map((product) => [
        product.business_id,
        product.cost_price,
      ]),
    );
    const costs = new Map<string, Pick<CostFallbackResult, 'unitCost' | 'source'>>();
    for (const { business_id, product_business_id, cost_price } of skus) {
      const productCost = productCosts.get(product_business_id);
      if (isExplicitFiniteUnitPrice(cost_price)) {
        costs.set(business_id, { unitCost: cost_price, source: 'skuCostPrice' });
      } else if (isExplicitFiniteUnitPrice(productCost)) {
        costs.set(business_id, { unitCost: productCost, source: 'spuCostPrice' });
      }
    }
    return costs;
  }
}
