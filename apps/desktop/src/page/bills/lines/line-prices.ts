import { type CartLine, isPurchase, shownPriceOf } from './cart-line.ts';

/** What the sizes that are taken cost; of an empty line the first one. */
export function pricesOf(line: CartLine): ReadonlySet<number | null> {
  const taken = line.skus.filter(({ skuBusinessId }) => line.qtyBySku[skuBusinessId]);
  const rows = taken.length > 0 ? taken : line.skus.slice(0, 1);
  return new Set(rows.map((sku) => shownPriceOf(line, sku)));
}

/** Nobody knows yet what the goods of a purchase cost. */
export function isUnpriced(line: CartLine): boolean {
  return isPurchase(line.scene) && line.quoteStatus !== 'loading' && pricesOf(line).has(null);
}
