import type { Database } from '@marwinto/object-store';
import type { InventorySummary } from '@marwinto/shared/bridge';
import {
  asCents,
  type Cents,
  centsToYuan,
  lineAmountCents,
  quantityFromTicks,
  sqlRoundHalfUpQuantityTicks,
} from '@marwinto/shared/money';
import { firstExplicitCatalogPrice } from '@marwinto/shared/pricing';
import { loadSkuDescriptors } from './sku-descriptors.ts';

export interface StockScope {
  readonly tenantId: string;
  readonly shopId?: string | undefined;
}

interface StockRow {
  readonly skuBusinessId: string;
  readonly productCode: string;
  readonly ticks: number;
  readonly skuCost: number | null;
  readonly productCost: number | null;
}

const LISTED_ITEMS = 50;

/** What is in stock and what it has cost, by balances that are up to date. Goods that were deleted don't count. */
export function getInventorySummary(
  database: Database,
  scope: StockScope,
  showsCosts: boolean,
): InventorySummary {
  const stock = readStock(database, scope);
  const top = stock.toSorted((left, right) => right.ticks - left.ticks).slice(0, LISTED_ITEMS);
  const skuIds = top.map(({ skuBusinessId }) => skuBusinessId);
  const skus = loadSkuDescriptors(database, scope.tenantId, skuIds);
  return {
    totalQuantity: quantityFromTicks(stock.reduce((sum, { ticks }) => sum + ticks, 0)),
    totalValue: showsCosts
      ? centsToYuan(asCents(stock.reduce((sum, row) => sum + valueCentsOf(row), 0)))
      : null,
    skuCount: stock.length,
    topItems: top.map((row) => {
      const { skuBusinessId, productCode, ticks } = row;
      const { sku = '', colorName = null, sizeName = null } = skus.get(skuBusinessId) ?? {};
      return {
        ...{ skuBusinessId, productCode, sku, colorName, sizeName },
        currentQuantity: quantityFromTicks(ticks),
        costPrice: showsCosts ? costOf(row) : null,
        totalValue: showsCosts ? centsToYuan(valueCentsOf(row)) : null,
      };
    }),
  };
}

function costOf({ skuCost, productCost }: StockRow): number {
  return firstExplicitCatalogPrice(skuCost, productCost) ?? 0;
}

function valueCentsOf(row: StockRow): Cents {
  return lineAmountCents(costOf(row), quantityFromTicks(row.ticks));
}

/** The SKUs in stock or oversold. What several shops have is added up. */
function readStock({ storage }: Database, { tenantId, shopId }: StockScope): StockRow[] {
  return storage.all<StockRow>(
    `select k.business_id as skuBusinessId, p.code as productCode, s.ticks,
      k.cost_price as skuCost, p.cost_price as productCost
    from (
      select sku_business_id, sum(${sqlRoundHalfUpQuantityTicks('quantity')}) as ticks
      from sku_inventory_balances where tenant_id = ? ${shopId ? 'and shop_id = ?' : ''} and quantity <> 0
      group by sku_business_id having ticks <> 0
    ) s
    cross join product_skus k on k.business_id = s.sku_business_id and k.is_latest = 1 and k.is_deleted = 0
    cross join products p on p.business_id = k.product_business_id and p.is_latest = 1 and p.is_deleted = 0`,
    [tenantId, ...(shopId ? [shopId] : [])],
  );
}
