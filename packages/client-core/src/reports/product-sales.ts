/*
 * Counts the net quantity of one product sold in one shop, in total and by SKU. Each kind of line
 * has its own select with a sign, and the outer query adds up their results for each SKU. Sums
 * stay in ticks until the result is built.
 */
import type { Database } from '@marwinto/object-store';
import type { ProductSalesQuantity } from '@marwinto/shared/bridge';
import { businessDocumentStateSql } from '@marwinto/shared/documents';
import { quantityFromTicks, sqlRoundHalfUpQuantityTicks } from '@marwinto/shared/money';

interface ProductInShop {
  readonly tenantId: string;
  readonly shopId: string;
  readonly productBusinessId: string;
}

const LINES = [
  { headers: 'sales_orders', details: 'sales_order_details', sign: 1 },
  { headers: 'sales_exchanges', details: 'sales_exchange_out_details', sign: 1 },
  { headers: 'sales_exchanges', details: 'sales_exchange_return_details', sign: -1 },
] as const;

/**
 * Each select takes its parameters in the order tenant, product, shop; the call below must keep to
 * it.
 */
const SELECTS = LINES.map(
  ({ headers, details, sign }) => `select d.sku_business_id as skuId,
    ${sign} * sum(${sqlRoundHalfUpQuantityTicks('d.quantity')}) as ticks
  from ${details} d join ${headers} h on h.tenant_id = d.tenant_id and h.bill_no = d.bill_no
  where d.tenant_id = ? and d.product_business_id = ? and d.is_latest = 1 and d.is_deleted = 0
    and h.is_latest = 1 and h.is_deleted = 0 and +h.shop_id = ? and ${businessDocumentStateSql('h')}
  group by d.sku_business_id`,
);

/** How much of a product the shop has sold, over all time. */
export function fetchProductSalesQuantity(
  { storage }: Database,
  { tenantId, shopId, productBusinessId }: ProductInShop,
): ProductSalesQuantity {
  // It has to be union all: if a SKU was sold 2 times and exchanged out 2 times, the rows are
  // equal, and union would keep just one. Lines with an empty or null SKU drop out here.
  const skus = storage.all<{ skuId: string; ticks: number }>(
    `select skuId, sum(ticks) as ticks from (${SELECTS.join('\nunion all ')}) where skuId <> '' group by skuId`,
    SELECTS.flatMap(() => [tenantId, productBusinessId, shopId]),
  );
  // The total is summed from the SKUs, so it always agrees with them and leaves out lines without
  // one.
  return {
    total: quantityFromTicks(skus.reduce((sum, { ticks }) => sum + ticks, 0)),
    bySku: Object.fromEntries(skus.map(({ skuId, ticks }) => [skuId, quantityFromTicks(ticks)])),
  };
}
