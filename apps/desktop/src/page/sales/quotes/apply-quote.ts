import type { PartnerProductQuote, QuotedSku } from '@marwinto/shared/bridge';
import { roundUnitPrice } from '@marwinto/shared/money';
import { resolveHydratedSkuDisplayPrice } from '@marwinto/shared/pricing';
import { convertCartDisplayUnitPrice, convertCartPackQuantity, fillsWholePacks } from '@marwinto/shared/sku';
import { displayUnitPrice } from '@marwinto/shared/units';
import { type CartLine, type CartSku, resolveProductDisplayUnit, specNamesOf } from '../bill-lines/index.ts';

/** What one SKU row of a priced line consists of. */
interface PricedRow {
  readonly sku: CartSku;
  readonly quantity: number;
  readonly price: number | null;
  readonly isEdited: boolean;
  readonly catalogPrice: number | null;
}

/** How the line changes its unit on the way. */
interface UnitChange {
  readonly fromPack: boolean;
  readonly toPack: boolean;
  /** Of the packs that the line has counted so far, or else of those it will count. */
  readonly ratio: number | null;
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
  const ratio = line.sellByPack ? line.pack?.ratio : quote.pack?.ratio;
  const unit = { fromPack: line.sellByPack, toPack: sellByPack, ratio: ratio ?? null };

  const registered = line.skus.filter((sku) => line.registration?.[sku.skuBusinessId]);
  const rows = quote.skus.map((sku) => priceRow(line, quote, sku, registered, unit, preserves));
  const unknown = registered.filter(
    (row) => !quote.skus.some((sku) => sku.skuBusinessId === row.skuBusinessId || isSameSpec(row, sku)),
  );
  rows.push(...unknown.map((sku) => unchangedRow(line, sku, unit)));
  const edited = rows.filter(({ isEdited }) => isEdited);
  const { priceEditedBySku: _, ...rest } = line;

  return {
    ...rest,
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

function sellsByPack(line: CartLine, quote: PartnerProductQuote, preserves: boolean): boolean {
  if (preserves && (line.quoteLoaded || line.packEdited)) return line.sellByPack && quote.pack !== null;
  if (!quote.pack || !quote.defaultSellByPack) return false;
  if (line.sellByPack || !line.quantityEdited) return true;
  return fillsWholePacks(Object.values(line.qtyBySku), quote.pack.ratio);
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
  const packRatio = unit.toPack ? quote.pack?.ratio : null;
  const priced = resolveHydratedSkuDisplayPrice({
    allowPreserveEdits: preserves,
    wasPriceEdited: wasEdited,
    previousDisplayPrice: previousPrice === undefined ? undefined : convertPrice(previousPrice, unit),
    activePiecePrice: sku.activePiecePrice,
    activePackPrice: sku.activePackPrice,
    sellByPack: unit.toPack,
    packRatio,
  });
  const catalogEntry = line.catalogDefaultPriceBySku[skuBusinessId];
  return {
    sku: {
      skuBusinessId,
      ...specNamesOf(sku),
      stock: sku.stock,
      defaultPrice: priced.defaultDisplayPrice,
      historyPrice: historyPriceOf(sku, packRatio ?? null),
    },
    quantity: convertQuantity(line, previous(line.qtyBySku) ?? (isSingle ? 1 : 0), unit),
    price: priced.displayPrice,
    isEdited: priced.preservedManualEdit,
    catalogPrice: catalogEntry === undefined ? rounded(sku.catalogPiecePrice) : catalogEntry,
  };
}

/** A registered row that the catalogue still doesn't know. */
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

function convertQuantity(line: CartLine, quantity: number, { fromPack, toPack, ratio }: UnitChange): number {
  // Nobody has typed the quantity: it counts how often the product was taken, whatever its unit is.
  if (!fromPack && !line.quantityEdited) return quantity;
  return convertCartPackQuantity(quantity, fromPack, toPack, ratio);
}

function convertPrice(price: number, { fromPack, toPack, ratio }: UnitChange): number {
  return fromPack === toPack ? price : convertCartDisplayUnitPrice(price, toPack, ratio);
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
