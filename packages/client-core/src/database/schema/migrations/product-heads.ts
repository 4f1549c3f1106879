import { PRODUCT_AGGREGATE_TABLE_LIST } from '@marwinto/shared/tables';

/** Removes the older versions of products, SKUs and supplier links, which are changed in place since. */
export const PRODUCT_LWW_COLLAPSE_SQL: readonly string[] = PRODUCT_AGGREGATE_TABLE_LIST.map(
  (table) => `delete from ${table} where is_latest = 0`,
);

/**
 * Leaves one live row of each product, SKU and supplier link. Stock alerts and SKUs point to rows by their id, so they
 * follow to the row that stays: alerts while the losing SKUs are still there, SKUs once the losing products are gone.
 */
export const PRODUCT_LWW_HEAD_CONVERGENCE_SQL: readonly string[] = [
  ...PRODUCT_LWW_COLLAPSE_SQL,
  `update stock_alerts set sku_id = (
    select winner.id
    from product_skus loser join product_skus winner using (tenant_id, business_id)
    where loser.id = stock_alerts.sku_id and ${isLive('winner')}
    order by ${rankOf('winner')}
    limit 1
  )
  where sku_id in (select id from product_skus loser where ${isLoser('product_skus')})`,
  ...['product_suppliers', 'product_sku_suppliers', 'product_skus', 'products'].map(
    (table) => `delete from ${table} as loser where ${isLoser(table)}`,
  ),
  `update product_skus set product_id = head.id
  from products head
  where product_skus.is_latest = 1
    and head.tenant_id = product_skus.tenant_id
    and head.business_id = product_skus.product_business_id
    and head.is_latest = 1 and head.is_deleted = 0`,
  'delete from stock_alerts where not exists (select 1 from product_skus where id = stock_alerts.sku_id)',
];

function isLive(row: string): string {
  return `${row}.is_latest = 1 and ${row}.is_deleted = 0 and ${row}.business_id <> ''`;
}

/** Ranks rows that the server doesn't know yet first, then the row that it changed last. */
function rankOf(row: string): string {
  const status = `case ${row}._status when 'created' then 0 when 'deleted' then 0 when 'updated' then 1 else 2 end`;
  return `${status}, -ifnull(${row}.last_modified, 0), ${row}.rowid`;
}

function isLoser(table: string): string {
  return `${isLive('loser')} and exists (
    select 1 from ${table} better
    where better.tenant_id = loser.tenant_id and better.business_id = loser.business_id
      and better.is_latest = 1 and better.is_deleted = 0
      and (${rankOf('better')}) < (${rankOf('loser')})
  )`;
}
