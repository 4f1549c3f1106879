import { convertCartDisplayUnitPrice } from '@marwinto/shared/sku';
import { type CartLine, isPurchase, packRatioInUse, shownPrice, shownPriceOf } from './cart-line.ts';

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

/** What was typed for a line's prices, for its next partner to miss. */
export function typedPriceOf(line: CartLine): Pick<CartLine, 'droppedPrice'> {
  const typed = line.skus.filter(({ skuBusinessId: id }) => line.priceEditedBySku?.[id]);
  const prices = new Set(typed.map((sku) => shownPriceOf(line, sku)));
  const [price = null, another] = prices;
  if (prices.size === 0) return {};
  if (price === null || another !== undefined) return { droppedPrice: null };
  const ratio = packRatioInUse(line);
  return { droppedPrice: ratio === null ? price : convertCartDisplayUnitPrice(price, false, ratio) };
}

/** A price that was agreed on and no longer holds, for the unit shown; null for several, undefined for none. */
export function droppedPriceOf(line: CartLine): number | null | undefined {
  const { droppedPrice, quoteStatus } = line;
  if (droppedPrice === undefined || quoteStatus === 'loading') return undefined;
  const dropped = shownPrice(droppedPrice, packRatioInUse(line));
  const prices = pricesOf(line);
  return dropped !== null && prices.size === 1 && prices.has(dropped) ? undefined : dropped;
}
