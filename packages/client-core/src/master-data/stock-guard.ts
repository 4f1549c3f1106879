/*
 * Adds up what one shop has of each product over all its SKUs and returns the products whose total
 * isn't zero. It only reads and leaves the decision to the caller. SKUs are fetched first, then
 * their quantities, and finally just the products that remain.
 */
import type { Database } from '@marwinto/object-store';
import { addQuantities } from '@marwinto/shared/money';
import { type ContinuousUnitId, resolveProductMeasureUnit } from '@marwinto/shared/units';
import {
  fetchProductsByBusinessIds,
  fetchSkusByProductBusinessIds,
  queryInventoryBySkuBusinessIds,
} from '../reads/index.ts';

/** A product that a shop still has. */
export interface StockedProduct {
  readonly businessId: string;
  /** The stock in base units. */
  readonly inventory: number;
  readonly measureUnit: ContinuousUnitId | undefined;
  readonly baseUnitName: string | undefined;
}

/** The products with stock among those that shall go off sale, in the order of the request. */
export function checkInventoryBeforeDeactivate(
  database: Database,
  productBusinessIds: readonly string[],
  tenantId: string,
  shopId: string,
): StockedProduct[] {
  const skus = fetchSkusByProductBusinessIds(database, tenantId, productBusinessIds);
  const skuIds = skus.map((sku) => sku.business_id);
  const quantities = queryInventoryBySkuBusinessIds(database, tenantId, shopId, skuIds);
  const totals = new Map<string, number>();
  for (const { product_business_id, business_id } of skus) {
    // A SKU without a quantity in this shop counts as 0.
    const quantity = quantities.get(business_id) ?? 0;
    totals.set(product_business_id, addQuantities(totals.get(product_business_id) ?? 0, quantity));
  }
  // Drops totals of 0 and products without SKUs, but keeps negative ones: -1.5 stays, while 2 and
  // -2 cancel out. Filtering the requested ids preserves their order.
  const stocked = productBusinessIds.filter((id) => totals.get(id));
  const products = new Map(
    fetchProductsByBusinessIds(database, tenantId, stocked).map((product) => [product.business_id, product]),
  );
  // A product that wasn't found is still listed with its stock, only without a unit name.
  return stocked.map((businessId) => {
    const product = products.get(businessId);
    return {
      businessId,
      inventory: totals.get(businessId) ?? 0,
      measureUnit: resolveProductMeasureUnit({ measureUnit: product?.measure_unit })?.id,
      baseUnitName: product?.base_unit_name ?? undefined,
    };
  });
}
