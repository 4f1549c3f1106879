import { type Database, eq, notEq, type RowOf } from '@marwinto/object-store';
import { quantityFromTicks, sqlRoundHalfUpQuantityTicks } from '@marwinto/shared/money';
import { canonicalBarcodeIdentitiesForLookup, type OptionalText } from '@marwinto/shared/naming';
import {
  fetchByTenantAndFieldChunks,
  isProjectionMetaReady,
  PROJECTION_SPECS,
  Product,
  ProductSku,
  SkuInventoryBalance,
} from '../database/index.ts';
import { fetchProjectionMeta } from '../projections/index.ts';

export interface SkuStock {
  readonly tenantId: string;
  readonly shopId: string;
  readonly skuBusinessId: string;
  /** The quantity in base units. */
  readonly quantity: number;
}

const LIVE = [eq('is_latest', true), eq('is_deleted', false)] as const;

/** Whether the balances can be read. Otherwise the movements are added up. */
export function fetchInventoryProjectionReadiness(
  database: Database,
  tenantId: string,
): { readonly useProjectionTable: boolean } {
  const spec = PROJECTION_SPECS.inventory;
  return { useProjectionTable: isProjectionMetaReady(spec, fetchProjectionMeta(database, spec, tenantId)) };
}

/** The stock of a shop, with an entry for every SKU asked for. */
export function queryInventoryBySkuBusinessIds(
  database: Database,
  tenantId: string,
  shopId: string,
  skuBusinessIds: readonly string[],
): Map<string, number> {
  const quantities = new Map(skuBusinessIds.map((id) => [id, 0]));
  if (!tenantId || !shopId || quantities.size === 0) return quantities;
  if (!fetchInventoryProjectionReadiness(database, tenantId).useProjectionTable) {
    return fetchSkuQuantitiesFromMovements(database, tenantId, shopId, skuBusinessIds);
  }
  for (const balance of fetchSkuBalancesByIds(database, tenantId, shopId, skuBusinessIds)) {
    quantities.set(balance.sku_business_id, balance.quantity);
  }
  return quantities;
}

export function fetchSkuQuantitiesFromMovements(
  database: Database,
  tenantId: string,
  shopId: string,
  skuBusinessIds: readonly string[],
): Map<string, number> {
  if (!tenantId || !shopId) return new Map();
  const quantities = new Map(skuBusinessIds.map((id) => [id, 0]));
  for (const stock of sumMovements(database, tenantId, { shopId, skuBusinessIds })) {
    quantities.set(stock.skuBusinessId, stock.quantity);
  }
  return quantities;
}

/**
 * The stock by shop and then by SKU, for decisions that must not rest on balances which are behind. Shops that never
 * held any of the SKUs are left out, and so are SKUs that a shop never held.
 */
export function queryMutationAuthoritativeSkuBalancesGroupedByShop(
  database: Database,
  tenantId: string,
  skuBusinessIds: readonly string[],
): Map<string, Map<string, number>> {
  if (!tenantId) return new Map();
  const byShop = Map.groupBy(sumMovements(database, tenantId, { skuBusinessIds }), ({ shopId }) => shopId);
  return new Map(
    Array.from(byShop, ([shopId, stocks]) => [
      shopId,
      new Map(stocks.map(({ skuBusinessId, quantity }) => [skuBusinessId, quantity])),
    ]),
  );
}

/** All goods in stock or oversold, in one shop or in all. */
export function queryNonZeroSkuInventoryBalances(
  database: Database,
  tenantId: string,
  shopId?: string,
): SkuStock[] {
  if (!tenantId) return [];
  if (!fetchInventoryProjectionReadiness(database, tenantId).useProjectionTable) {
    return queryNonZeroFromMovements(database, tenantId, shopId);
  }
  const ofShop = shopId ? [eq('shop_id', shopId)] : [];
  const balances = database
    .collection(SkuInventoryBalance)
    .query(eq('tenant_id', tenantId), notEq('quantity', 0), ...ofShop)
    .rows();
  return balances.map((balance) => ({
    tenantId,
    shopId: balance.shop_id,
    skuBusinessId: balance.sku_business_id,
    quantity: balance.quantity,
  }));
}

/** Lists SKUs that were deleted too, which have no balance. */
export function queryNonZeroFromMovements(database: Database, tenantId: string, shopId?: string): SkuStock[] {
  if (!tenantId) return [];
  return sumMovements(database, tenantId, { shopId }).filter(({ quantity }) => quantity !== 0);
}

function sumMovements(
  { storage }: Database,
  tenantId: string,
  scope: { readonly shopId?: string | undefined; readonly skuBusinessIds?: readonly string[] },
): SkuStock[] {
  const conditions = ['tenant_id = ?', '+is_deleted = 0'];
  const params = [tenantId];
  if (scope.skuBusinessIds) {
    conditions.push('sku_business_id in (select value from json_each(?))');
    params.push(JSON.stringify(scope.skuBusinessIds));
  }
  if (scope.shopId) {
    conditions.push('shop_id = ?');
    params.push(scope.shopId);
  }
  const sums = storage.all<{ shopId: string; skuBusinessId: string; ticks: number }>(
    `select shop_id as shopId, sku_business_id as skuBusinessId, sum(${sqlRoundHalfUpQuantityTicks('quantity')}) as ticks
    from stock_movements where ${conditions.join(' and ')} group by sku_business_id, shop_id`,
    params,
  );
  return sums.map(({ ticks, ...sku }) => ({ tenantId, ...sku, quantity: quantityFromTicks(ticks) }));
}

export function fetchSkuBalancesByIds(
  database: Database,
  tenantId: string,
  shopId: string,
  skuBusinessIds: readonly string[],
): RowOf<SkuInventoryBalance>[] {
  return fetchByTenantAndFieldChunks(
    database,
    SkuInventoryBalance,
    tenantId,
    'sku_business_id',
    skuBusinessIds,
    [eq('shop_id', shopId)],
  );
}

/** The products that are not deleted. */
export function fetchProductsByBusinessIds(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly (string | null | undefined)[],
): RowOf<Product>[] {
  return fetchByTenantAndFieldChunks(database, Product, tenantId, 'business_id', productBusinessIds, LIVE);
}

/** The SKUs of some products that are not deleted. */
export function fetchSkusByProductBusinessIds(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly (string | null | undefined)[],
): RowOf<ProductSku>[] {
  return fetchByTenantAndFieldChunks(
    database,
    ProductSku,
    tenantId,
    'product_business_id',
    productBusinessIds,
    LIVE,
  );
}

/** The products that carry one of the scanned barcodes. */
export function fetchProductsByBarcodes(
  database: Database,
  tenantId: string,
  barcodes: readonly OptionalText[],
): RowOf<Product>[] {
  const identities = canonicalBarcodeIdentitiesForLookup(barcodes);
  return fetchByTenantAndFieldChunks(database, Product, tenantId, 'barcode', identities, LIVE);
}

/** The SKUs that carry one of the scanned barcodes, for tags that each colour and size has for itself. */
export function fetchSkusByBarcodes(
  database: Database,
  tenantId: string,
  barcodes: readonly OptionalText[],
): RowOf<ProductSku>[] {
  const identities = canonicalBarcodeIdentitiesForLookup(barcodes);
  return fetchByTenantAndFieldChunks(database, ProductSku, tenantId, 'barcode', identities, LIVE);
}

/** The identity of a product on documents, in lists and in balances. */
export function resolveStoredProductIdentity({ code }: { readonly code: string }): { readonly code: string } {
  return { code };
}
