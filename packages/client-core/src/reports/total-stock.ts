import type { Database } from '@marwinto/object-store';
import { quantityFromTicks, sqlRoundHalfUpQuantityTicks } from '@marwinto/shared/money';
import { type ContinuousUnitId, resolveUnifiedQuantityTotalUnit } from '@marwinto/shared/units';
import { fetchInventoryProjectionReadiness, readDefaultBaseUnit } from '../reads/index.ts';

export interface TotalStockSummary {
  /** The stock in base units. */
  readonly totalStock: number;
  /** Absent when all goods are counted by the piece. */
  readonly totalStockUnit?: ContinuousUnitId | 'mixed';
  /** Present only when all goods are counted in this one unit. */
  readonly baseUnitName?: string;
}

/** The stock of all products that are counted in the same unit. */
interface UnitStock {
  readonly measureUnit: string | null;
  readonly baseUnitName: string | null;
  readonly ticks: number;
}

const TICKS = `sum(${sqlRoundHalfUpQuantityTicks('quantity')})`;

/** The stock of each product from the balances or, while they are not ready, from the movements. */
const PRODUCT_STOCK_SQL = {
  balances: (ofShop: string) => `select product_business_id as productId,
      ${sqlRoundHalfUpQuantityTicks('total_quantity')} as ticks
    from product_inventory_balances where tenant_id = ? ${ofShop} and total_quantity <> 0`,
  movements: (ofShop: string) => `select k.product_business_id as productId, sum(m.ticks) as ticks
    from (
      select sku_business_id, ${TICKS} as ticks from stock_movements not indexed
      where tenant_id = ? ${ofShop} and is_deleted = 0 group by sku_business_id having ticks <> 0
    ) m
    join product_skus k on k.business_id = m.sku_business_id and k.is_latest = 1 and k.is_deleted = 0
    group by k.product_business_id`,
} as const;

/** All stock of a shop in one number, with the unit in which that number can be read. */
export function queryShopTotalStockSummary(
  database: Database,
  tenantId: string,
  shopId?: string,
): TotalStockSummary {
  if (!tenantId) return { totalStock: 0 };
  const { useProjectionTable } = fetchInventoryProjectionReadiness(database, tenantId);
  const productStock = PRODUCT_STOCK_SQL[useProjectionTable ? 'balances' : 'movements'];
  const stocks = database.storage.all<UnitStock>(
    `select p.measure_unit as measureUnit, p.base_unit_name as baseUnitName, sum(s.ticks) as ticks
    from (${productStock(shopId ? 'and shop_id = ?' : '')}) s
    join products p on p.business_id = s.productId and p.is_latest = 1 and p.is_deleted = 0
    where +p.tenant_id = ? group by p.measure_unit, p.base_unit_name`,
    [tenantId, ...(shopId ? [shopId] : []), tenantId],
  );
  const totalStock = quantityFromTicks(stocks.reduce((sum, { ticks }) => sum + ticks, 0));
  const unit = resolveUnifiedQuantityTotalUnit(stocks, readDefaultBaseUnit(tenantId));
  switch (unit?.kind) {
    case 'continuous':
      return { totalStock, totalStockUnit: unit.unit };
    case 'mixed':
      return { totalStock, totalStockUnit: 'mixed' };
    case 'discrete':
      return { totalStock, baseUnitName: unit.unitName };
    default:
      return { totalStock };
  }
}
