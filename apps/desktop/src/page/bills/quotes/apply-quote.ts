import type { PartnerProductQuote, QuotedSku } from '@marwinto/shared/bridge';
import { amountsEqual, roundUnitPrice } from '@marwinto/shared/money';
import { resolveHydratedSkuDisplayPrice } from '@marwinto/shared/pricing';
import { convertCartDisplayUnitPrice, convertCartPackQuantity, fillsWholePacks } from '@marwinto/shared/sku';
import { displayUnitPrice, toBaseQty } from '@marwinto/shared/units';
import {
  type BillScene,
  type CartLine,
  type CartSku,
  isPriceEmptied,
  isPurchase,
  onePiecePriceOf,
  packRatioInUse,
  resolveProductDisplayUnit,
  specNamesOf,
} from '../lines/index.ts';

/** One SKU of a line, with its price. */
interface PricedRow {
  readonly sku: CartSku;
  readonly quantity: number;
  readonly price: number | null;
  readonly isEdited: boolean;
  readonly catalogPrice: number | null;
}

/** How the line changes its unit on the way: the pieces in a pack, or null for the piece itself. */
interface UnitChange {
  readonly from: number | null;
  readonly to: number | null;
}

/** The line priced for the partner that the quote was asked for. What was typed stays as long as the partner does. */
export function applyQuoteToCartLine(
  line: CartLine,
  quote: PartnerProductQuote,
  preservePriceEdits = true,
  customerId?: string,
): CartLine {
  const [onlySku] = quote.skus;
  if (!line.registeredSingle || !onlySku) return priceLine(line, quote, preservePriceEdits, customerId);

  // Every colour and size that was registered on the bill sells the one real SKU, at its price and from its stock.
  const rows = line.skus.map(({ skuBusinessId, colorName, sizeName }) => ({
    ...onlySku,
    skuBusinessId,
    colorName,
    sizeName,
  }));
  const { registeredSingle, ...unregistered } = line;
  const matrix: PartnerProductQuote = { ...quote, specMode: 'multi', skus: rows };
  const hasRealSku = line.baseSkuBusinessId !== undefined && line.baseSkuBusinessId !== line.productId;
  return {
    ...priceLine(unregistered, matrix, preservePriceEdits, customerId),
    specMode: 'single',
    registeredSingle,
    baseSkuBusinessId: hasRealSku ? line.baseSkuBusinessId : onlySku.skuBusinessId,
  };
}

function priceLine(
  line: CartLine,
  quote: PartnerProductQuote,
  preservePriceEdits: boolean,
  customerId: string | undefined,
): CartLine {
  const isSamePartner = !customerId || !line.quotedCustomerId || line.quotedCustomerId === customerId;
  const preserves = preservePriceEdits && isSamePartner;
  const sellByPack = sellsByPack(line, quote, preserves);
  const unit = { from: packRatioInUse(line), to: sellByPack ? (quote.pack?.ratio ?? null) : null };

  const registered = line.skus.filter((sku) => line.registration?.[sku.skuBusinessId]);
  const rows = quote.skus.map((sku) => priceRow(line, quote, sku, registered, unit, preserves));
  // A size that the catalogue no longer has stays for the user to see: the bill must not lose goods in silence.
  const isGone = ({ skuBusinessId: id }: CartSku) => quote.specMode === 'multi' && Boolean(line.qtyBySku[id]);
  const unknown = line.skus.filter(
    (row) =>
      (registered.includes(row) || isGone(row)) &&
      !quote.skus.some((sku) => sku.skuBusinessId === row.skuBusinessId || isSameSpec(row, sku)),
  );
  rows.push(...unknown.map((sku) => unchangedRow(line, sku, unit)));
  const edited = rows.filter(({ isEdited }) => isEdited);
  const { priceEditedBySku: _, ...rest } = line;

  return {
    // Stands before the line's own fields, so that the first price stays, however often the shop changes it.
    ...(isSamePartner && isRepriced(line, rows, unit) && { formerPrice: onePiecePriceOf(line) }),
    ...rest,
    isOffSale: quote.isOffSale,
    specMode: quote.specMode,
    measureUnit: quote.measureUnit ?? line.measureUnit,
    baseUnitName: resolveProductDisplayUnit({
      measureUnit: quote.measureUnit ?? line.measureUnit,
      baseUnitName: quote.baseUnitName || line.baseUnitName,
    }),
    pack: quote.pack,
    sellByPack,
    packEdited: preserves && line.packEdited === true,
    hasCustomerHistory: quote.hasCustomerHistory,
    skus: rows.map(({ sku }) => sku),
    qtyBySku: Object.fromEntries(rows.map(({ sku, quantity }) => [sku.skuBusinessId, quantity])),
    priceBySku: Object.fromEntries(
      rows.flatMap(({ sku, price }) => (price === null ? [] : [[sku.skuBusinessId, price]])),
    ),
    ...(edited.length > 0 && {
      priceEditedBySku: Object.fromEntries(edited.map(({ sku }) => [sku.skuBusinessId, true as const])),
    }),
    catalogDefaultPriceBySku: Object.fromEntries(
      rows.map(({ sku, catalogPrice }) => [sku.skuBusinessId, catalogPrice]),
    ),
    quoteLoaded: true,
    quoteStatus: 'loaded',
    quotedCustomerId: customerId ?? line.quotedCustomerId,
    quoteError: null,
  };
}

/** Whether goods that were taken at one price cost another one now. Nobody misses a part of a cent. */
function isRepriced(line: CartLine, rows: readonly PricedRow[], unit: UnitChange): boolean {
  const isChanged = ({ sku: { skuBusinessId: id }, price, isEdited }: PricedRow): boolean => {
    const before = line.priceBySku[id];
    if (isEdited || !line.qtyBySku[id] || before === undefined || price === null) return false;
    return !amountsEqual(convertPrice(before, unit), price);
  };
  return line.quoteLoaded && rows.some(isChanged);
}

/** Pieces that somebody has entered stay as many: they become packs only where they fill them. */
function sellsByPack(line: CartLine, { pack, defaultSellByPack }: PartnerProductQuote, preserves: boolean) {
  if (!pack) return false;
  const isChosen = preserves && (line.quoteLoaded || line.packEdited);
  const byPack = isChosen ? line.sellByPack : defaultSellByPack;
  const ratio = packRatioInUse(line);
  if (!byPack || !line.quantityEdited || ratio === pack.ratio) return byPack;
  return fillsWholePacks(
    Object.values(line.qtyBySku).map((quantity) => toBaseQty(quantity, ratio)),
    pack.ratio,
  );
}

function priceRow(
  line: CartLine,
  quote: PartnerProductQuote,
  sku: QuotedSku,
  registered: readonly CartSku[],
  unit: UnitChange,
  preserves: boolean,
): PricedRow {
  const { skuBusinessId } = sku;
  // The catalogue may have got a SKU that was registered here, and a quick row stands under the product's own id.
  const previousId = registered.find((row) => isSameSpec(row, sku))?.skuBusinessId ?? skuBusinessId;
  const isSingle = quote.specMode === 'single';
  const previous = <Value>(values: Readonly<Record<string, Value>> | undefined): Value | undefined =>
    values?.[previousId] ?? (isSingle ? values?.[line.productId] : undefined);

  const wasEdited = preserves && previous(line.priceEditedBySku) === true;
  const previousPrice = previous(line.priceBySku);
  const priced = resolveHydratedSkuDisplayPrice({
    allowPreserveEdits: preserves,
    wasPriceEdited: wasEdited,
    previousDisplayPrice: previousPrice === undefined ? undefined : convertPrice(previousPrice, unit),
    activePiecePrice: sku.activePiecePrice,
    activePackPrice: sku.activePackPrice,
    sellByPack: unit.to !== null,
    packRatio: unit.to,
  });
  // A price of 0 means that none is set yet. Taken as it is, the goods would be traded for nothing.
  const isUnpriced = !hasPrice(line.scene, sku);
  const isEmptied = preserves && isPriceEmptied(line, previousId);
  const catalogEntry = line.catalogDefaultPriceBySku[skuBusinessId];
  return {
    sku: {
      skuBusinessId,
      ...specNamesOf(sku),
      stock: sku.stock,
      defaultPrice: isUnpriced || isEmptied ? null : priced.defaultDisplayPrice,
      historyPrice: historyPriceOf(sku, unit.to),
    },
    quantity: convertQuantity(line, previous(line.qtyBySku) ?? (isSingle ? 1 : 0), unit),
    price: isEmptied || (isUnpriced && !priced.preservedManualEdit) ? null : priced.displayPrice,
    isEdited: isEmptied || priced.preservedManualEdit,
    catalogPrice: catalogEntry === undefined ? rounded(sku.catalogPiecePrice) : catalogEntry,
  };
}

/** A row that the catalogue doesn't know: not yet, or no longer. */
function unchangedRow(line: CartLine, sku: CartSku, unit: UnitChange): PricedRow {
  const { skuBusinessId } = sku;
  const price = line.priceBySku[skuBusinessId] ?? null;
  return {
    sku: {
      ...sku,
      defaultPrice: sku.defaultPrice === null ? null : convertPrice(sku.defaultPrice, unit),
    },
    quantity: convertQuantity(line, line.qtyBySku[skuBusinessId] ?? 0, unit),
    price: price === null ? null : convertPrice(price, unit),
    isEdited: line.priceEditedBySku?.[skuBusinessId] === true,
    catalogPrice: line.catalogDefaultPriceBySku[skuBusinessId] ?? null,
  };
}

/** A supplier's last price of 0 holds for the next purchase too, but a gift to a customer isn't free the next time. */
function hasPrice(scene: BillScene, { activePiecePrice, historyPiecePrice }: QuotedSku): boolean {
  return Boolean(activePiecePrice) || (isPurchase(scene) && historyPiecePrice !== null);
}

function convertQuantity(line: CartLine, quantity: number, { from, to }: UnitChange): number {
  // A quantity that wasn't typed counts how often the product was taken, whatever its unit is.
  if (from === to || (to !== null && !line.quantityEdited)) return quantity;
  return convertCartPackQuantity(toBaseQty(quantity, from), false, to !== null, to);
}

function convertPrice(price: number, { from, to }: UnitChange): number {
  if (from === to) return price;
  const piecePrice = from === null ? price : convertCartDisplayUnitPrice(price, false, from);
  return to === null ? piecePrice : convertCartDisplayUnitPrice(piecePrice, true, to);
}

function historyPriceOf(sku: QuotedSku, packRatio: number | null): number | null {
  const { historyPiecePrice, historyPackPrice } = sku;
  if (packRatio === null) return rounded(historyPiecePrice);
  if (historyPackPrice !== null) return rounded(historyPackPrice);
  return historyPiecePrice === null ? null : displayUnitPrice(historyPiecePrice, packRatio);
}

function rounded(price: number | null): number | null {
  return price === null ? null : roundUnitPrice(price);
}

function isSameSpec(row: CartSku, sku: { readonly colorName: string; readonly sizeName: string }): boolean {
  const { colorName, sizeName } = specNamesOf(sku);
  return row.colorName === colorName && row.sizeName === sizeName;
}
