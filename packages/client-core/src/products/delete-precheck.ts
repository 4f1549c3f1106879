import { type Database, eq } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import { addQuantities } from '@marwinto/shared/money';
import { formatQuantityNumber, resolveProductMeasureUnit } from '@marwinto/shared/units';
import { Shop } from '../database/index.ts';
import {
  fetchProductsByBusinessIds,
  fetchSkusByProductBusinessIds,
  queryMutationAuthoritativeSkuBalancesGroupedByShop,
} from '../reads/index.ts';

/** The stock of a SKU in a shop. */
export interface NonZeroSkuShopBalance {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly skuBusinessId: string;
  readonly shopId: string;
  /** The quantity in base units. Negative when more was sold than booked in. */
  readonly quantity: number;
}

export interface ShopBalance {
  readonly shopId: string;
  readonly shopName: string;
  readonly balance: number;
}

/** A product that can't be deleted because shops still have it. */
export interface DeleteBlockedProduct {
  readonly productBusinessId: string;
  readonly productCode: string;
  /** Set on goods sold by weight, length or area. */
  readonly measureUnit: string | null;
  readonly nonZeroShops: readonly ShopBalance[];
}

export interface DeletePrecheck {
  readonly deletable: readonly string[];
  readonly blocked: readonly DeleteBlockedProduct[];
}

/** All stock that would have no product any more after the deletion. */
export function collectNonZeroSkuShopBalancesForProducts(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly string[],
): NonZeroSkuShopBalance[] {
  const codes = new Map(
    fetchProductsByBusinessIds(database, tenantId, productBusinessIds).map(({ business_id, code }) => [
      business_id,
      code,
    ]),
  );
  const skus = fetchSkusByProductBusinessIds(database, tenantId, [...codes.keys()]);
  const skuIds = skus.map((sku) => sku.business_id);
  const shops = [...queryMutationAuthoritativeSkuBalancesGroupedByShop(database, tenantId, skuIds)];
  return skus.flatMap((sku) =>
    shops.flatMap(([shopId, balances]) => {
      const quantity = balances.get(sku.business_id) ?? 0;
      if (quantity === 0) return [];
      const productBusinessId = sku.product_business_id;
      const productCode = codes.get(productBusinessId) ?? '';
      return [{ productBusinessId, productCode, skuBusinessId: sku.business_id, shopId, quantity }];
    }),
  );
}

/** Products that aren't there count as deletable. */
export function deletePrecheck(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly string[],
): DeletePrecheck {
  const ids = [...new Set(productBusinessIds)];
  const balances = collectNonZeroSkuShopBalancesForProducts(database, tenantId, ids);
  if (balances.length === 0) return { deletable: ids, blocked: [] };

  const shopsByProduct = aggregateSkuBalancesToNonZeroShopsByProduct(
    balances,
    readShopNames(database, tenantId),
  );
  const blocked = fetchProductsByBusinessIds(database, tenantId, [...shopsByProduct.keys()]).map(
    (product) => ({
      productBusinessId: product.business_id,
      productCode: product.code,
      measureUnit: resolveProductMeasureUnit({ measureUnit: product.measure_unit })?.id ?? null,
      nonZeroShops: shopsByProduct.get(product.business_id) ?? [],
    }),
  );
  const order = new Map(ids.map((id, index) => [id, index]));
  blocked.sort((a, b) => (order.get(a.productBusinessId) ?? 0) - (order.get(b.productBusinessId) ?? 0));
  return { deletable: ids.filter((id) => !shopsByProduct.has(id)), blocked };
}

/** Names the shops that still have a product: the user may work in none of them. */
export function describeStockLeft(
  { measureUnit, nonZeroShops }: DeleteBlockedProduct,
  { permissions }: { readonly permissions: readonly string[] },
): string {
  const seesStock = matchesPermission(permissions, 'sensitive.inventory.view');
  const unit = resolveProductMeasureUnit({ measureUnit });
  const shops = nonZeroShops.map(({ shopName, balance }) => {
    const quantity = formatQuantityNumber(balance, { decimals: unit?.decimals ?? 0 });
    return seesStock ? `${shopName} ${quantity}${unit?.symbol ?? ''}` : shopName;
  });
  return shops.join('、');
}

export function readShopNames(database: Database, tenantId: string): Map<string, string> {
  const shops = database.collection(Shop).query(eq('tenant_id', tenantId), eq('is_deleted', false)).rows();
  return new Map(shops.map(({ id, name }) => [id, name]));
}

/** The stock of each product by shop. Where its SKUs cancel each other out, the largest of them is shown. */
function aggregateSkuBalancesToNonZeroShopsByProduct(
  balances: readonly NonZeroSkuShopBalance[],
  shopNameById: ReadonlyMap<string, string>,
): Map<string, ShopBalance[]> {
  const byProduct = Map.groupBy(balances, ({ productBusinessId }) => productBusinessId);
  return new Map(
    Array.from(byProduct, ([productBusinessId, ofProduct]) => {
      const byShop = Map.groupBy(ofProduct, ({ shopId }) => shopId);
      const shops = Array.from(byShop, ([shopId, ofShop]) => ({
        shopId,
        shopName: shopNameById.get(shopId) || shopId,
        balance: shownBalance(ofShop.map(({ quantity }) => quantity)),
      }));
      return [productBusinessId, shops.sort((left, right) => (left.shopId < right.shopId ? -1 : 1))];
    }),
  );
}

function shownBalance(quantities: readonly number[]): number {
  const largest = quantities.reduce((found, next) => (Math.abs(next) > Math.abs(found) ? next : found), 0);
  return addQuantities(...quantities) || largest;
}
