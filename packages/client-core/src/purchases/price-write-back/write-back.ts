/*
 * Compares the prices of a purchase with the catalogue and prepares new versions of the products
 * and SKUs that differ. The context is read first, with the goods as they stand before the
 * purchase, and then handed to the function that prepares the changes. That one plans the prices
 * of each product from its own lines and lets only real differences through, so a purchase at
 * unchanged prices yields an empty list.
 */
import type { Database, Model, RowOf } from '@marwinto/object-store';
import { isFiniteNumber } from '@marwinto/shared/money';
import { areCatalogPricesEqual, deriveProductPriceShape, type MaybePrice } from '@marwinto/shared/pricing';
import type { PurchasePricingConfig } from '@marwinto/shared/server-api';
import type { Product } from '../../database/index.ts';
import { type ProductAggregate, prepareNextSkuVersion } from '../../products/index.ts';
import { fetchProductsByBusinessIds, fetchSkusByProductBusinessIds } from '../../reads/index.ts';
import type { SkuRow } from '../../sku-materialisation/index.ts';
import {
  resolveLineRetailWritebackTarget,
  shouldRecalculatePurchaseRetailPrice,
  type WritebackLine,
} from './retail-targets.ts';

/** The goods of a purchase as they were before it. Goods that the purchase creates have their prices already. */
export interface PurchaseMasterDataWritebackContext {
  readonly products: readonly RowOf<Product>[];
  /**
   * Keyed by the product's business id. A product without SKUs has no entry.
   */
  readonly skusByProduct: ReadonlyMap<string, readonly SkuRow[]>;
  readonly lines: readonly WritebackLine[];
  readonly pricing: PurchasePricingConfig;
}

/**
 * A price that is undefined means that the stored one stays.
 */
interface Prices {
  readonly costPrice?: number | undefined;
  readonly retailPrice?: number | undefined;
}

export function readPurchaseMasterDataWritebackContext(
  database: Database,
  tenantId: string,
  lines: readonly WritebackLine[],
  pricing: PurchasePricingConfig,
): PurchaseMasterDataWritebackContext {
  // An id is repeated when several lines are on the same product.
  const ids = lines.map(({ productBusinessId }) => productBusinessId);
  const skus = fetchSkusByProductBusinessIds(database, tenantId, ids);
  return {
    products: fetchProductsByBusinessIds(database, tenantId, ids),
    skusByProduct: Map.groupBy(skus, (sku) => sku.product_business_id),
    lines,
    pricing,
  };
}

/** The changes that bring the catalogue's prices to those of the purchase. */
export function preparePurchaseMasterDataWritebackOps(
  database: Database,
  productAggregate: Pick<ProductAggregate, 'prepareSpuUpdate'>,
  userId: string,
  { products, skusByProduct, lines, pricing }: PurchaseMasterDataWritebackContext,
): Model[] {
  // The loop below goes over the products that were read, so lines on a product that is not among
  // them change nothing.
  const linesByProduct = Map.groupBy(lines, ({ productBusinessId }) => productBusinessId);
  const planned = products.map((product) => {
    const skus = skusByProduct.get(product.business_id) ?? [];
    const plan = planPrices(product, skus, linesByProduct.get(product.business_id) ?? [], pricing);
    return { product, skus, plan };
  });
  const productOps = planned.flatMap(({ product, plan }) => {
    const updates = changedPrices(product, plan.product);
    return updates ? productAggregate.prepareSpuUpdate(product, updates, userId) : [];
  });
  const skuOps = planned.flatMap(({ skus, plan }) =>
    skus.flatMap((sku) => {
      // A SKU that is not on the purchase has no cost here and keeps its own, but it may still get
      // a retail price when the product is priced uniformly.
      const updates = changedPrices(sku, plan.skuPrices(sku.business_id));
      return updates ? prepareNextSkuVersion(database, sku, { eventType: 'updated', updates }) : [];
    }),
  );
  return [...productOps, ...skuOps];
}

/**
 * Cost and retail price follow different rules. With M bought at 10 and then at 12, M costs 12 and
 * so does the product. With M at 10 and XL at 11, each SKU gets its own cost and the product's
 * stays.
 */
function planPrices(
  product: RowOf<Product>,
  skus: readonly SkuRow[],
  lines: readonly WritebackLine[],
  pricing: PurchasePricingConfig,
) {
  // The last line of a SKU says what it costs. SKUs at different prices leave the product its own.
  const costs = new Map(
    lines
      .filter(({ unitPrice }) => isFiniteNumber(unitPrice))
      .map(({ skuBusinessId, unitPrice }) => [skuBusinessId, unitPrice]),
  );
  const distinctCosts = new Set(costs.values());
  // With no priced line, or with several costs, this is undefined, which changedPrices takes as no
  // change.
  const [costPrice] = distinctCosts.size === 1 ? distinctCosts : [];

  const targets = new Map<string, number>();
  for (const line of lines) {
    // The test is on the product's retail price, not the SKU's: a known product that has one is
    // not repriced, whatever its lines show.
    if (!shouldRecalculatePurchaseRetailPrice(line, product.retail_price)) continue;
    const target = resolveLineRetailWritebackTarget(line, pricing);
    // Where a SKU is on several lines the highest target wins, whatever their order. Targets of 0
    // are dropped, so they can't wipe out a price.
    if (target > 0) targets.set(line.skuBusinessId, Math.max(target, targets.get(line.skuBusinessId) ?? 0));
  }
  // Math.max of nothing is -Infinity, hence the check for an empty map.
  const retailPrice = targets.size > 0 ? Math.max(...targets.values()) : undefined;
  // Uniform goods stay uniform: if M and L had the same price and only M is bought, with a target
  // of 50, both get 50. With targets of 50 for M and 60 for L, each gets its own and the product
  // gets 60.
  const isUniform = isPricedUniformly(product, skus) && new Set(targets.values()).size === 1;
  return {
    product: { costPrice, retailPrice },
    skuPrices: (skuBusinessId: string): Prices => ({
      costPrice: costs.get(skuBusinessId),
      retailPrice: isUniform ? retailPrice : targets.get(skuBusinessId),
    }),
  };
}

/**
 * Judges the stored prices, before the purchase changes them. A single SKU has no other to differ
 * from.
 */
function isPricedUniformly(product: RowOf<Product>, skus: readonly SkuRow[]): boolean {
  if (skus.length < 2) return true;
  const { shape } = deriveProductPriceShape({
    skus: skus.map((sku) => ({
      skuBusinessId: sku.business_id,
      costPrice: sku.cost_price,
      retailPrice: sku.retail_price,
    })),
    defaultCostPrice: product.cost_price,
    defaultRetailPrice: product.retail_price,
  });
  return shape === 'uniform';
}

function changedPrices(
  row: { readonly cost_price: MaybePrice; readonly retail_price: MaybePrice },
  { costPrice, retailPrice }: Prices,
): Prices | undefined {
  // Spreading false adds no key, so only prices that are given and differ end up in the object.
  const changes = {
    ...(costPrice !== undefined && !areCatalogPricesEqual(row.cost_price, costPrice) && { costPrice }),
    ...(retailPrice !== undefined &&
      !areCatalogPricesEqual(row.retail_price, retailPrice) && { retailPrice }),
  };
  return Object.keys(changes).length > 0 ? changes : undefined;
}
