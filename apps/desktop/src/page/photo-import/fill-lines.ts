import { buildCatalogUnavailableMessage } from '@marwinto/shared/documents';
import { isWritableUnitPrice } from '@marwinto/shared/pricing';
import { isValidProductQuantity } from '@marwinto/shared/units';
import { type CartLine, type CartLines, createCartLine } from '../bills/index.ts';
import { type ImportScene, isGoods, type MatchedGoods, nameOf, type OcrImportRow } from './import-row.ts';

/** The lines for a blank bill, or the row that can't be one yet. */
export type FilledLines =
  { readonly lines: CartLines } | { readonly problem: string; readonly place: number };

const INCOMPLETE = '请逐行核对规格、基础数量和基础单价';
const TWICE = '同一规格有多行，请手动合并后填入';

/** Makes one line for each product, in the order of the paper. */
export function fillLines(
  rows: readonly OcrImportRow[],
  goods: ReadonlyMap<string, MatchedGoods>,
  scene: ImportScene,
): FilledLines {
  const lines = new Map<string, CartLine>();
  const placeOf = new Map<string, number>();
  for (const row of rows.toSorted((a, b) => a.place - b.place)) {
    const { place, sku, quantity, price, source } = row;
    if (!isGoods(row)) continue;
    const product = goods.get(sku)?.product;
    if (sku && !product) {
      return { problem: buildCatalogUnavailableMessage({ kind: 'sku', productCode: nameOf(source) }), place };
    }
    const isPriced = price === null ? scene === 'sales' : isWritableUnitPrice(price);
    if (!product || !quantity || !isValidProductQuantity(quantity, product) || !isPriced) {
      return { problem: INCOMPLETE, place };
    }
    // The paper's prices are those of a piece.
    const line =
      lines.get(product.businessId) ?? createCartLine({ ...product, isPackPrice: false }, scene, 0);
    const earlier = placeOf.get(sku);
    if (earlier) return { problem: `${TWICE}：单上第 ${earlier} 行和第 ${place} 行`, place };
    placeOf.set(sku, place);
    lines.set(product.businessId, withRow(line, sku, quantity, price));
  }
  return { lines: [...lines.values()].map(markWritten) };
}

/** Marks the prices that the paper gives, so that quotes are only asked for where it gives none. */
function markWritten(line: CartLine): CartLine {
  const { qtyBySku, priceEditedBySku = {} } = line;
  const taken = Object.keys(qtyBySku).filter((sku) => qtyBySku[sku]);
  const written = taken.filter((sku) => priceEditedBySku[sku]);
  if (written.length === 0) return line;
  const isComplete = written.length === taken.length;
  return { ...line, pricedByDocument: true, ...(isComplete && { quoteLoaded: true, quoteStatus: 'loaded' }) };
}

function withRow(line: CartLine, sku: string, quantity: number, price: number | null): CartLine {
  const qtyBySku = { ...line.qtyBySku, [sku]: quantity };
  if (price === null) return { ...line, qtyBySku };
  return {
    ...line,
    qtyBySku,
    priceBySku: { ...line.priceBySku, [sku]: price },
    priceEditedBySku: { ...line.priceEditedBySku, [sku]: true },
  };
}
