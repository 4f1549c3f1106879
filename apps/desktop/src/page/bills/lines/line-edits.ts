import { addQuantities } from '@marwinto/shared/money';
import { packQuantityFromBase } from '@marwinto/shared/units';
import {
  type BillScene,
  type CartLine,
  type CartLines,
  createCartLine,
  isMatrixCartLine,
  isPriced,
  numbersBySku,
  packRatioInUse,
  shownPrice,
} from './cart-line.ts';
import type { PickerProduct } from './picker-product.ts';

export interface QuantityOptions {
  readonly allowNegative?: boolean;
}

export interface SingleQuantityOptions extends QuantityOptions {
  /** A line of 0 stays on the bill. */
  readonly keepZero?: boolean;
}

/** The list with one line changed; the others stay the same objects, so that only one row is drawn again. */
export function changeLine(
  lines: CartLines,
  productId: string,
  change: (line: CartLine) => CartLine,
): CartLines {
  const index = lines.findIndex((line) => line.productId === productId);
  const line = lines[index];
  if (!line) return lines;
  const changed = change(line);
  return changed === line ? lines : lines.with(index, changed);
}

export function removeLine(lines: CartLines, productId: string): CartLines {
  return lines.filter((line) => line.productId !== productId);
}

export function addOrFocusCartProduct(lines: CartLines, product: PickerProduct, scene: BillScene): CartLines {
  const { businessId, scannedSkuId } = product;
  const isOnBill = lines.some((line) => line.productId === businessId);
  const isOneSize = scannedSkuId !== undefined && scene !== 'check';
  if (!isOnBill) {
    const line = createCartLine(product, scene);
    const isTagged = isOneSize && isMatrixCartLine(line);
    return [isTagged ? takeScanned({ ...line, expanded: false }, product, scannedSkuId) : line, ...lines];
  }
  return changeLine(lines, businessId, (line) => {
    if (isOneSize && line.specMode === 'multi') return takeScanned(line, product, scannedSkuId);
    if (isMatrixCartLine(line) || scene === 'check') {
      const whole = withNewSkus(line, product);
      return whole.expanded ? whole : { ...whole, expanded: true };
    }
    const [sku] = line.skus;
    return sku ? takeOneMore(line, sku.skuBusinessId) : line;
  });
}

/**
 * Adds the colours and sizes that came after the line. Where goods have a price, its quote brings them. A stock that fills
 * no whole packs couldn't be shown in packs.
 */
function withNewSkus(line: CartLine, { skus }: PickerProduct): CartLine {
  const isCount = line.scene === 'check';
  if (!isMatrixCartLine(line) || isPriced(line.scene) || (isCount && line.sellByPack)) return line;
  const added = skus.filter(({ skuBusinessId }) => !hasSku(line, skuBusinessId));
  if (added.length === 0) return line;
  const quantities = numbersBySku(added, ({ stock }) => (isCount ? stock : 0));
  return withQuantities({ ...line, skus: [...line.skus, ...added] }, quantities);
}

/** Adds one piece of the scanned SKU, which may have been created after the line. */
function takeScanned(line: CartLine, { skus }: PickerProduct, skuId: string): CartLine {
  const scanned = hasSku(line, skuId) ? undefined : skus.find((sku) => sku.skuBusinessId === skuId);
  const defaultPrice = scanned ? shownPrice(scanned.defaultPrice, packRatioInUse(line)) : null;
  const rows = scanned ? [...line.skus, { ...scanned, defaultPrice }] : line.skus;
  return takeOneMore({ ...line, skus: rows }, skuId);
}

function takeOneMore(line: CartLine, skuId: string): CartLine {
  return withQuantities(line, { [skuId]: addQuantities(line.qtyBySku[skuId] ?? 0, 1) });
}

export function setSingleProductQty(
  lines: CartLines,
  productId: string,
  nextQty: number,
  { allowNegative = false, keepZero = false }: SingleQuantityOptions = {},
): CartLines {
  if (!allowNegative && !keepZero && !(nextQty > 0)) return removeLine(lines, productId);
  return changeLine(lines, productId, (line) => {
    const [sku] = line.skus;
    if (!sku) return line;
    return typed(line, { [sku.skuBusinessId]: normalizeQuantity(nextQty, allowNegative) });
  });
}

export function updateCartLineSkuQty(
  lines: CartLines,
  productId: string,
  skuBusinessId: string,
  nextQty: number,
  { allowNegative = false }: QuantityOptions = {},
): CartLines {
  return updateCartLineQuantities(lines, productId, { [skuBusinessId]: nextQty }, { allowNegative });
}

/** Several SKUs of a line at once. */
export function updateCartLineQuantities(
  lines: CartLines,
  productId: string,
  updates: Readonly<Record<string, number>>,
  { allowNegative = false }: QuantityOptions = {},
): CartLines {
  return changeLine(lines, productId, (line) => {
    const known = Object.entries(updates).filter(([id]) => hasSku(line, id));
    if (known.length === 0) return line;
    return typed(
      line,
      Object.fromEntries(known.map(([id, quantity]) => [id, normalizeQuantity(quantity, allowNegative)])),
    );
  });
}

/**
 * Takes back the count of a SKU: its field shows the book stock again, or stays empty where that isn't known. A stock
 * that fills no whole packs can't be shown in packs.
 */
export function uncountCartLineSku(line: CartLine, skuBusinessId: string): CartLine {
  const sku = line.skus.find((each) => each.skuBusinessId === skuBusinessId);
  if (!sku) return line;
  if (sku.stock === null) {
    const { [skuBusinessId]: _, ...others } = line.qtyBySku;
    return { ...line, qtyBySku: others };
  }
  const quantity = line.sellByPack ? packQuantityFromBase(sku.stock, line.pack?.ratio) : sku.stock;
  return quantity === undefined ? line : recounted(line, { [skuBusinessId]: quantity });
}

export function updateCartLineSkuPrice(
  lines: CartLines,
  productId: string,
  skuBusinessId: string,
  nextPrice: number,
): CartLines {
  return batchUpdateCartLinePrice(lines, productId, { [skuBusinessId]: Math.max(0, nextPrice) });
}

export function batchUpdateCartLinePrice(
  lines: CartLines,
  productId: string,
  updates: Readonly<Record<string, number>>,
): CartLines {
  return changeLine(lines, productId, (line) => {
    const known = Object.entries(updates).filter(([id]) => hasSku(line, id));
    if (known.length === 0) return line;
    const { droppedPrice: _, formerPrice: __, isBoughtAgain: ___, ...rest } = line;
    return {
      ...rest,
      priceBySku: { ...line.priceBySku, ...Object.fromEntries(known) },
      priceEditedBySku: {
        ...line.priceEditedBySku,
        ...Object.fromEntries(known.map(([id]) => [id, true as const])),
      },
    };
  });
}

/** Sets one price for the SKUs of a line. Null leaves them without one, as `isPriceEmptied` tells: 0 would be a price too. */
export function setCartLinePrice(
  lines: CartLines,
  productId: string,
  price: number | null,
  skuIds?: readonly string[],
): CartLines {
  const line = lines.find((each) => each.productId === productId);
  const ids = new Set(skuIds ?? line?.skus.map(({ skuBusinessId }) => skuBusinessId));
  if (price !== null) {
    return batchUpdateCartLinePrice(lines, productId, Object.fromEntries([...ids].map((id) => [id, price])));
  }
  return changeLine(lines, productId, (each) => ({
    ...each,
    skus: each.skus.map((sku) => (ids.has(sku.skuBusinessId) ? { ...sku, defaultPrice: null } : sku)),
    priceBySku: Object.fromEntries(Object.entries(each.priceBySku).filter(([id]) => !ids.has(id))),
    priceEditedBySku: {
      ...each.priceEditedBySku,
      ...Object.fromEntries([...ids].map((id) => [id, true as const])),
    },
  }));
}

function hasSku(line: CartLine, skuBusinessId: string): boolean {
  return line.skus.some((sku) => sku.skuBusinessId === skuBusinessId);
}

function typed(line: CartLine, quantities: Readonly<Record<string, number>>): CartLine {
  return { ...recounted(line, quantities), quantityEdited: true };
}

function recounted(line: CartLine, quantities: Readonly<Record<string, number>>): CartLine {
  const { recountBySku = {}, ...rest } = line;
  const left = Object.entries(recountBySku).filter(([id]) => !(id in quantities));
  return withQuantities(
    left.length > 0 ? { ...rest, recountBySku: Object.fromEntries(left) } : rest,
    quantities,
  );
}

function withQuantities(line: CartLine, quantities: Readonly<Record<string, number>>): CartLine {
  return { ...line, qtyBySku: { ...line.qtyBySku, ...quantities } };
}

function normalizeQuantity(quantity: number, allowNegative: boolean): number {
  if (!Number.isFinite(quantity)) return 0;
  return allowNegative ? quantity : Math.max(0, quantity);
}
