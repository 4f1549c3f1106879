/*
 * Adds up stock movements and reads the products and SKUs whose balances depend on them. For a
 * whole tenant the ledger is read in parts and added up in memory, while for some SKUs or a range
 * of new rows the database does the grouping. Both ways use the same expressions for incoming and
 * outgoing quantities and return the same nested maps. Lists of ids are passed as one JSON
 * parameter, so their length doesn't change the statement. Nothing here writes.
 */
import type { Database } from '@marwinto/object-store';
import { buildInOutStockQuantitySqlExpressions, type ScaledInOutStock } from '@marwinto/shared/stock';
import type { ProductStatus } from '@marwinto/shared/vocabulary';
import { type LedgerRows, type Pause, readLedgerInParts } from '../database/index.ts';

/** The quantities of each SKU that came in and went out, by shop and then by SKU. */
export type StockSums = ReadonlyMap<string, ReadonlyMap<string, ScaledInOutStock>>;

interface StockSum extends ScaledInOutStock {
  readonly shopId: string;
  readonly skuId: string;
}

/**
 * These are SQL expressions for a single row, built on the column names of stock_movements. They
 * stand alone where rows are added up in memory and inside sum() where the database does it.
 */
const { inScaled, outScaled } = buildInOutStockQuantitySqlExpressions({
  quantity: 'quantity',
  type: 'type',
  referenceType: 'reference_type',
});

/** Adds up every movement of a tenant. */
export async function sumAllStock(database: Database, tenantId: string, pause: Pause): Promise<StockSums> {
  // The aliases have to match the fields of StockSum, since the type parameter doesn't check the
  // query.
  const selected = `shop_id as shopId, sku_business_id as skuId, ${inScaled} as inScaled, ${outScaled} as outScaled`;
  const sums = new Map<string, Map<string, { inScaled: number; outScaled: number }>>();
  for await (const part of readLedgerInParts<StockSum>(database, 'inventory', selected, tenantId, pause)) {
    for (const { shopId, skuId, inScaled, outScaled } of part) {
      const ofShop = sums.get(shopId) ?? new Map();
      sums.set(shopId, ofShop);
      const sum = ofShop.get(skuId);
      if (sum) {
        // Both directions are kept apart and not set off against each other: rows with 5 in and 2
        // out leave 5 and 2, not 3.
        sum.inScaled += inScaled;
        sum.outScaled += outScaled;
      } else ofShop.set(skuId, { inScaled, outScaled });
    }
  }
  return sums;
}

/**
 * A SKU without undeleted movements is missing from the result instead of having zeros.
 */
export function sumStockOfSkus(database: Database, tenantId: string, skuIds: readonly string[]): StockSums {
  const isOfSkus = 'tenant_id = ? and sku_business_id in (select value from json_each(?))';
  return sumStockWhere(database, isOfSkus, [tenantId, JSON.stringify(skuIds)]);
}

export function sumStockOfRows(database: Database, tenantId: string, rows: LedgerRows): StockSums {
  const { after, last } = rows;
  // The range excludes its start and includes its end, so ranges that follow each other share no
  // row: after 10 and last 13 cover 11, 12 and 13. The plus before a column keeps SQLite from
  // choosing an index on it, which leaves the rowid to narrow the search.
  return sumStockWhere(database, 'rowid > ? and rowid <= ? and +tenant_id = ?', [after, last, tenantId]);
}

/**
 * The condition becomes part of the statement, and params must follow the order of its
 * placeholders.
 */
function sumStockWhere(
  { storage }: Database,
  condition: string,
  params: readonly (string | number)[],
): StockSums {
  const rows = storage.all<StockSum>(
    `select shop_id as shopId, sku_business_id as skuId, sum(${inScaled}) as inScaled, sum(${outScaled}) as outScaled
    from stock_movements where ${condition} and +is_deleted = 0 group by shop_id, sku_business_id`,
    params,
  );
  const byShop = Map.groupBy(rows, ({ shopId }) => shopId);
  return new Map(
    Array.from(byShop, ([shopId, sums]) => [shopId, new Map(sums.map((sum) => [sum.skuId, sum]))]),
  );
}

export interface LiveProduct {
  readonly id: string;
  readonly code: string;
  readonly categoryId: string | null;
  readonly status: ProductStatus;
  readonly createdAt: number;
}

export interface LiveSku {
  readonly id: string;
  readonly productId: string;
}

/** Those of the given products that are not deleted. */
export function readLiveProducts(
  { storage }: Database,
  tenantId: string,
  productIds: readonly string[],
): LiveProduct[] {
  // The ids narrow the search and the other conditions only filter what is found. Ids without a
  // match are left out, so the result can be shorter than the list.
  return storage.all(
    `select business_id as id, code, category_id as categoryId, status, created_at as createdAt
    from products
    where business_id in (select value from json_each(?)) and +tenant_id = ? and +is_latest = 1 and +is_deleted = 0`,
    [JSON.stringify(productIds), tenantId],
  );
}

/**
 * The undeleted SKUs of the given products. A product that has none doesn't show up at all.
 */
export function readLiveSkus(
  { storage }: Database,
  tenantId: string,
  productIds: readonly string[],
): LiveSku[] {
  return storage.all(
    `select business_id as id, product_business_id as productId
    from product_skus
    where product_business_id in (select value from json_each(?))
      and +tenant_id = ? and +is_latest = 1 and +is_deleted = 0`,
    [JSON.stringify(productIds), tenantId],
  );
}

/** The products that the SKUs belong to, or did before they were deleted. */
export function readProductIdsOfSkus(
  { storage }: Database,
  tenantId: string,
  skuIds: readonly string[],
): string[] {
  // There is no condition on is_deleted, as the balance of the product still has to be recounted
  // after one of its SKUs is gone. Several SKUs of one product yield its id once.
  const rows = storage.all<{ id: string }>(
    `select distinct product_business_id as id
    from product_skus
    where business_id in (select value from json_each(?)) and +tenant_id = ? and +is_latest = 1`,
    [JSON.stringify(skuIds), tenantId],
  );
  return rows.map(({ id }) => id);
}

/** Every product that has or should have a balance. */
export function readProjectedProductIds({ storage }: Database, tenantId: string): string[] {
  // Products that are deleted but still have balances come in through the last two selects, so a
  // full rebuild reaches those rows too. The union drops duplicates.
  const rows = storage.all<{ id: string }>(
    `select business_id as id from products where tenant_id = ?1 and is_latest = 1 and is_deleted = 0
    union select product_business_id from sku_inventory_balances where tenant_id = ?1
    union select product_business_id from product_inventory_balances where tenant_id = ?1`,
    [tenantId],
  );
  return rows.map(({ id }) => id);
}
