/*
 * Fills in the product id and product code of cart lines that lack them. Ids come first, from the
 * SKU records or freshly generated for new products, and then the codes are read from the products
 * with those ids. The input lines are not changed: copies come back in the same order.
 */
import { type Database, generateId } from '@marwinto/object-store';
import { Product } from '../database/index.ts';
import { fetchLatestSkuRecordsByBusinessIds } from '../documents/index.ts';
import { fetchProductsByBusinessIds, resolveStoredProductIdentity } from '../reads/index.ts';
import type { CartItem } from './cart-item.ts';
import { NEW_ID_PREFIX } from './requirements.ts';
import type { SkuRow } from './sku-registry.ts';

/** The lines with their products' ids and codes, where the page knew only the SKU. */
export function identifyProducts(
  database: Database,
  tenantId: string,
  items: readonly CartItem[],
): CartItem[] {
  // Has to run before the codes are looked up, since a line that knew only its SKU gets here the
  // product id by which its code is found.
  const identified = identifyBySkus(database, tenantId, items);
  const withoutCode = identified.filter((item) => !item.productCode).map((item) => item.productBusinessId);
  const codes = new Map(
    fetchProductsByBusinessIds(database, tenantId, withoutCode).map((product) => [
      product.business_id,
      resolveStoredProductIdentity(product).code,
    ]),
  );
  // A code that the line already has is kept. A line whose product is not found, such as one with
  // a newly generated id, stays without a code.
  return identified.map((item) => ({
    ...item,
    productCode: item.productCode || codes.get(item.productBusinessId ?? ''),
  }));
}

function identifyBySkus(database: Database, tenantId: string, items: readonly CartItem[]): CartItem[] {
  // Lines that know their product need no lookup, and SKU ids with the prefix for new ones are
  // left out of it.
  const skuIds = items
    .filter((item) => !item.productBusinessId && !item.skuBusinessId?.startsWith(NEW_ID_PREFIX))
    .map((item) => item.skuBusinessId ?? '');
  const productIds = new Map(
    fetchLatestSkuRecordsByBusinessIds(database, tenantId, skuIds).map((sku) => [
      sku.business_id,
      productIdOf(database, sku),
    ]),
  );
  // The line's own id wins, then the product of its SKU. An id is generated only for a line marked
  // as a new product, once per line, so two such lines get different ids. The remaining lines keep
  // undefined.
  return items.map((item) => ({
    ...item,
    productBusinessId:
      item.productBusinessId ||
      productIds.get(item.skuBusinessId ?? '') ||
      (item.isNewProduct ? generateId() : undefined),
  }));
}

/** The product of a SKU. Old rows name it only by the id of its row. */
function productIdOf(database: Database, sku: SkuRow): string | undefined {
  // The row is looked up only if the SKU has no business id for its product. If that row is
  // missing, the result is undefined.
  return sku.product_business_id || database.collection(Product).findRow(sku.product_id)?.business_id;
}
