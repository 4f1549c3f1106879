import type { Database } from '@marwinto/object-store';
import { DAY_MS } from '@marwinto/shared/calendar';
import { activeHeaderWhere } from '../document-sums.ts';
import { collectSalesSkuAggregates } from '../sku-sales.ts';
import { type SkuSalesDetailItem, toSkuSalesDetail } from './sold-skus.ts';

interface SlowProductRequest {
  readonly tenantId: string;
  readonly shopId: string;
  readonly productBusinessId: string;
  readonly arrivalDaysMin?: number;
  /** Null for goods of any age. */
  readonly arrivalDaysMax?: number | null;
}

/** The sales of each SKU of a slow seller since it last came in. The balances are up to date. */
export function getSlowMovingSkuSalesDetails(
  database: Database,
  { arrivalDaysMin = 15, arrivalDaysMax = 60, ...product }: SlowProductRequest,
): SkuSalesDetailItem[] {
  const now = Date.now();
  const newest = now - arrivalDaysMin * DAY_MS;
  const oldest = arrivalDaysMax === null ? 0 : now - arrivalDaysMax * DAY_MS;
  const arrivals = readArrivals(database, product).filter(({ at }) => at >= oldest && at <= newest);
  const { tenantId, shopId } = product;
  // The SKUs of a product come in together, so there are few different days.
  return Array.from(
    Map.groupBy(arrivals, ({ at }) => at),
    ([startMs, together]) => {
      const skuIds = new Set(together.map(({ skuBusinessId }) => skuBusinessId));
      const sold = collectSalesSkuAggregates(database, { tenantId, shopId, startMs });
      return [...sold.values()].filter(({ skuBusinessId }) => skuIds.has(skuBusinessId));
    },
  )
    .flat()
    .map(toSkuSalesDetail)
    .sort((left, right) => right.quantity - left.quantity);
}

/** When each SKU of the product that is in stock last came in. */
function readArrivals(
  { storage }: Database,
  { tenantId, shopId, productBusinessId }: SlowProductRequest,
): { readonly skuBusinessId: string; readonly at: number }[] {
  const isActive = activeHeaderWhere({ tenantId, shopId });
  return storage.all(
    `select k.business_id as skuBusinessId, max(h.bill_date) as at
    from product_skus k
    cross join sku_inventory_balances b on b.sku_business_id = k.business_id
      and +b.tenant_id = k.tenant_id and +b.shop_id = ? and b.quantity > 0
    cross join purchase_order_details d on d.sku_business_id = k.business_id
      and +d.tenant_id = k.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0
    cross join purchase_orders h on h.bill_no = d.bill_no
    where k.product_business_id = ? and k.is_latest = 1 and k.is_deleted = 0 and ${isActive.sql}
    group by k.business_id`,
    [shopId, productBusinessId, ...isActive.params],
  );
}
