/*
 * Chooses goods from the stock of a shop and turns them into ledger lines. Quantities are counted
 * in steps, the smallest amount in which a SKU is handled, and converted to the stock unit at the
 * end. Callers pick SKUs with `pickStock`, then size them with `takeFromStock`, which reads the
 * stock but does not reduce it; that changes when the event is posted.
 */
import type { LedgerLineItem } from '@marwinto/shared/ledger';
import type { Business } from './business.ts';
import { type Sku, stockOf } from './catalogue.ts';
import type { Random } from './random.ts';

/** The lowest and highest number of something. */
export type Range = readonly [lowest: number, highest: number];

/**
 * Limits the search, which could otherwise go on without end in a shop where too few styles are in
 * stock.
 */
const STYLES_TRIED = 20;
const METRES_PER_STEP = 0.5;

/** Different SKUs that lie in the shop: some of each style, as customers buy them. */
export function pickStock(business: Business, shopId: string, styles: Range, skusPerStyle: Range): Sku[] {
  const { random, catalogue } = business;
  const wanted = random.between(...styles);
  // Keyed by style, so drawing a style twice replaces its SKUs and does not list them again.
  const picked = new Map<string, readonly Sku[]>();
  for (let attempt = 0; picked.size < wanted && attempt < STYLES_TRIED; attempt++) {
    const product = random.pickLate(catalogue.products);
    const stocked = product.skus.filter((sku) => isInStock(sku, shopId));
    if (stocked.length > 0) {
      picked.set(product.businessId, random.sample(stocked, random.between(...skusPerStyle)));
    }
  }
  // There may be fewer styles than wanted, or none, so callers have to expect an empty list.
  return [...picked.values()].flat();
}

export function isInStock(sku: Sku, shopId: string): boolean {
  return stepsInStock(sku, shopId) > 0;
}

/** A quantity in pieces, packs or half metres. */
export function quantityOf(sku: Sku, steps: number): number {
  return steps * stepOf(sku);
}

/** A quantity that the shop has. */
export function takeFromStock(random: Random, sku: Sku, shopId: string, steps: Range): number {
  // The result is 0 if less than one step is left.
  return quantityOf(sku, Math.min(random.between(...steps), stepsInStock(sku, shopId)));
}

/** Lines with some of each SKU, at the price that customers pay now. */
export function itemsToSell(
  { random, isRetail }: Business,
  shopId: string,
  skus: readonly Sku[],
  steps: Range,
): LedgerLineItem[] {
  return skus.map((sku) => {
    const { retailPrice, wholesalePrice } = sku.product;
    const quantity = takeFromStock(random, sku, shopId, steps);
    return lineItem(sku, shopId, quantity, isRetail ? retailPrice : wholesalePrice);
  });
}

export function lineItem(sku: Sku, shopId: string, quantity: number, unitPrice: number): LedgerLineItem {
  const { product } = sku;
  return {
    productBusinessId: product.businessId,
    productCode: product.code,
    skuBusinessId: sku.businessId,
    sku: sku.code,
    colorName: sku.colorName,
    sizeName: sku.sizeName,
    quantity,
    unitPrice,
    costPrice: product.cost,
    preciseCost: stockOf(sku, shopId),
    measureUnit: product.measureUnit,
    ...product.pack,
  };
}

function stepsInStock(sku: Sku, shopId: string): number {
  // A started step does not count: 12 pieces in packs of 5 are 2 steps, and 1.7 metres are 3.
  return Math.floor(stockOf(sku, shopId).inventoryQty / stepOf(sku));
}

/**
 * A measure unit takes precedence over a pack. Goods with neither go by single pieces.
 */
function stepOf({ product }: Sku): number {
  return product.measureUnit ? METRES_PER_STEP : (product.pack?.packRatio ?? 1);
}
