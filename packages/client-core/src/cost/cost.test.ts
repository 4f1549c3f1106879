import type { Database } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import { Product, ProductSku, StockMovement } from '../database/index.ts';
import { OTHER_SHOP, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { CostFallbackService } from './fallback.ts';
import { MovingAverageCostService } from './moving-average.ts';
import { StockWriteCostPolicyService } from './write-policy.ts';

function servicesOf(database: Database) {
  const average = new MovingAverageCostService(database);
  const fallback = new CostFallbackService(database, average);
  return { average, fallback, policy: new StockWriteCostPolicyService(database, fallback) };
}

const bought = (sku_business_id: string, quantity: number, total_cost: number | null, occurred_at = 1) => ({
  sku_business_id,
  quantity,
  total_cost,
  occurred_at,
  type: 'purchase' as const,
});

describe('the cost of goods', () => {
  it('comes from the best source', async () => {
    const database = openTestDatabase();
    await storeCurrentRows(
      database,
      Product,
      { business_id: 'priced', cost_price: 9 },
      { business_id: 'unpriced', cost_price: null },
    );
    const sku = (business_id: string, cost_price: number | null, product_business_id = 'priced') => ({
      business_id,
      cost_price,
      product_business_id,
    });
    await storeCurrentRows(
      database,
      ProductSku,
      sku('averaged', 1),
      sku('free', 0),
      sku('counted', 4),
      sku('inherits', null),
      sku('unknown', null, 'unpriced'),
      sku('negative', 3),
    );
    await storeCurrentRows(
      database,
      StockMovement,
      bought('averaged', 10, 100),
      bought('averaged', 10, 140, 2),
      { ...bought('averaged', 10, 9999), shop_id: OTHER_SHOP },
      { ...bought('averaged', 10, 9999), is_deleted: true },
      bought('counted', 5, null),
      // The goods were bought too dear by mistake and sold in part, and then the purchase was voided.
      bought('negative', 10, 100),
      bought('negative', 10, 1000, 2),
      { ...bought('negative', -5, -275, 3), type: 'sale' },
      { ...bought('negative', -10, -1000, 4), type: 'purchase_return' },
    );
    const { fallback, policy, average } = servicesOf(database);
    const skuBusinessIds = ['averaged', 'free', 'counted', 'inherits', 'unknown', 'negative', 'free'];
    const scope = { tenantId: TENANT, shopId: SHOP, skuBusinessIds };

    const costs = Array.from(
      fallback.getBatchCostsWithFallback(scope).values(),
      ({ skuBusinessId, ...cost }) => [skuBusinessId, cost],
    );
    expect(Object.fromEntries(costs)).toEqual({
      averaged: { unitCost: 12, source: 'avgCost', inventoryValue: 240, inventoryQty: 20 },
      free: { unitCost: 0, source: 'skuCostPrice' },
      counted: { unitCost: 4, source: 'skuCostPrice' },
      inherits: { unitCost: 9, source: 'spuCostPrice' },
      unknown: { unitCost: 0, source: 'zero' },
      negative: { unitCost: 3, source: 'skuCostPrice' },
    });
    expect(Object.fromEntries(policy.getBatchFallbackUnitCosts(scope))).toEqual({
      averaged: 12,
      free: 0,
      counted: 4,
      inherits: 9,
      negative: 3,
    });
    expect(policy.getFallbackUnitCost(TENANT, SHOP, 'unknown')).toBe(0);
    expect(average.getBatchAvgCosts({ ...scope, skuBusinessIds: ['averaged', 'free'], asOf: 1 })).toEqual(
      new Map([
        ['averaged', 10],
        ['free', 0],
      ]),
    );
  });

  it('of a new SKU is that of its siblings, then that of its product', async () => {
    const database = openTestDatabase();
    await storeCurrentRows(
      database,
      Product,
      { business_id: 'shirt', cost_price: 5 },
      { business_id: 'new', cost_price: 6 },
    );
    await storeCurrentRows(
      database,
      ProductSku,
      { business_id: 'b', product_business_id: 'shirt' },
      { business_id: 'a', product_business_id: 'shirt', cost_price: 10 },
    );
    await storeCurrentRows(database, StockMovement, bought('b', 1, 12));
    const { policy } = servicesOf(database);
    const baselineOf = (
      productBusinessId: string,
      more: { shopId?: string; explicitUnitCost?: number } = {},
    ) => policy.resolveMaterializationCostBaseline({ tenantId: TENANT, productBusinessId, ...more });
    expect(baselineOf('shirt', { shopId: SHOP })).toBe(10);
    expect(baselineOf('shirt', { shopId: SHOP, explicitUnitCost: 0 })).toBe(0);
    expect(baselineOf('shirt')).toBe(10);
    expect(baselineOf('new', { shopId: SHOP })).toBe(6);
    expect(baselineOf('unknown')).toBeUndefined();
  });

  it('is completed by what the same write creates', () => {
    const { policy } = servicesOf(openTestDatabase());
    const lines = [
      { skuBusinessId: 'new', costPrice: 3 },
      { skuBusinessId: 'new', costPrice: 4 },
      { skuBusinessId: 'old', costPrice: 5 },
    ];
    expect(policy.applyMaterializedBaselines(lines, new Map([['old', 1]]))).toEqual(
      new Map([
        ['old', 1],
        ['new', 3],
      ]),
    );
  });
});
