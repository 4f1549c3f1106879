import { roundUnitPrice } from '@marwinto/shared/money';
import {
  convertCartDisplayUnitPrice,
  convertCartPackQuantity,
  validateWholePackCheckQuantities,
} from '@marwinto/shared/sku';
import { toBaseQty } from '@marwinto/shared/units';
import { type CartLine, type CartLines, type CartPack, numbersBySku, shownPriceOf } from './cart-line.ts';
import { changeLine } from './line-edits.ts';

export interface CheckLineSwitch {
  readonly line: CartLine;
  readonly error?: string;
}

function switchablePack({ pack }: CartLine): CartPack | undefined {
  return pack && pack.ratio > 1 ? pack : undefined;
}

/** Pieces that don't fill whole packs become one pack, for the user to correct. */
export function toggleCartLinePackUnit(line: CartLine): CartLine {
  const pack = switchablePack(line);
  if (!pack) return line;
  const toPack = !line.sellByPack;
  const quantities = numbersBySku(line.skus, ({ skuBusinessId }) =>
    convertCartPackQuantity(
      Math.max(0, line.qtyBySku[skuBusinessId] ?? 0),
      line.sellByPack,
      toPack,
      pack.ratio,
    ),
  );
  return switchUnit(line, pack, quantities);
}

/** A count may be negative, and none of its pieces may get lost: only whole packs are switched. */
export function toggleCheckLinePackUnit(line: CartLine): CheckLineSwitch {
  const pack = switchablePack(line);
  if (!pack) return { line };
  // A row that nobody has counted yet stays so.
  const counted = line.skus.flatMap(({ skuBusinessId }) => {
    const quantity = line.qtyBySku[skuBusinessId];
    return quantity === undefined ? [] : [{ skuBusinessId, quantity }];
  });
  if (line.sellByPack) {
    const pieces = counted.map(({ skuBusinessId, quantity }) => [
      skuBusinessId,
      toBaseQty(quantity, pack.ratio),
    ]);
    return { line: switchUnit(line, pack, Object.fromEntries(pieces)) };
  }
  const packs = validateWholePackCheckQuantities({
    quantities: counted.map(({ quantity }) => quantity),
    ratio: pack.ratio,
    baseUnitName: line.baseUnitName,
    packUnitName: pack.unitName,
  });
  if (!packs.ok) return { line, error: packs.error };
  const quantities = counted.map(({ skuBusinessId }, index) => [skuBusinessId, packs.packQuantities[index]]);
  return { line: switchUnit(line, pack, Object.fromEntries(quantities)) };
}

export function toggleCheckCartLinePack(
  lines: CartLines,
  productId: string,
): { readonly lines: CartLines; readonly error?: string } {
  let error: string | undefined;
  const switched = changeLine(lines, productId, (line) => {
    const result = toggleCheckLinePackUnit(line);
    error = result.error;
    return result.line;
  });
  return error === undefined ? { lines: switched } : { lines: switched, error };
}

function switchUnit(line: CartLine, pack: CartPack, qtyBySku: Readonly<Record<string, number>>): CartLine {
  const toPack = !line.sellByPack;
  const convert = (price: number | null): number | null =>
    price === null ? null : convertCartDisplayUnitPrice(price, toPack, pack.ratio);
  const skus = line.skus.map((sku) => {
    const historyPrice = convert(sku.historyPrice);
    return {
      ...sku,
      defaultPrice: convert(shownPriceOf(line, sku)),
      historyPrice: historyPrice === null ? null : roundUnitPrice(historyPrice),
    };
  });
  return {
    ...line,
    sellByPack: toPack,
    packEdited: true,
    quantityEdited: true,
    skus,
    qtyBySku,
    priceBySku: numbersBySku(skus, ({ defaultPrice }) => defaultPrice),
  };
}
