/*
 * Holds the rules for a cart line's prices and quantities when a quote arrives, the partner
 * changes, stock is counted or the bill is submitted. The functions are pure: they take the line's
 * values and return a price, a difference or a message, and leave applying it to the caller.
 * Prices may be per piece or per display unit, and the pack ratio converts between them. The
 * submit validation combines the small predicates above it and stops at its first failure.
 */
import { normalizeZero } from '../money/decimal.ts';
import { roundUnitPrice, subtractQuantities, unitPricesEqual } from '../money/quantity.ts';
import {
  isExplicitFiniteUnitPrice,
  resolveSkuDefaultUnitPrice,
  unitPriceValue,
} from '../pricing/unit-price.ts';
import { displayUnitPrice, isValidPackRatio, toBaseQty } from '../units/pack.ts';

type MaybeNumber = number | null | undefined;

/** `quotedCustomerId` of a line is the customer on sales screens and the supplier on purchase screens. */
export type CartQuoteStatus = 'idle' | 'loading' | 'loaded' | 'failed';

/** A cart line as the submit checks read it; quantities and prices are those that the line shows. */
export interface MatrixCartSubmitLine {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly totalQty: number;
  readonly quoteStatus: CartQuoteStatus;
  readonly quotedCustomerId: string | null;
  readonly skus: readonly { readonly skuBusinessId: string; readonly defaultPrice: number | null }[];
  readonly qtyBySku: Readonly<Record<string, number>>;
  readonly priceBySku: Readonly<Record<string, MaybeNumber>>;
  /**
   * Tells a price typed by hand from one that was filled in; only the former can replace a missing
   * quote.
   */
  readonly priceEditedBySku?: Readonly<Record<string, boolean>>;
}

export interface MatrixCartSubmitOptions {
  readonly emptyMessage?: string;
  readonly checkDuplicateProduct?: boolean;
  /** The partner whose quote the bill needs. */
  readonly requiredCustomerId?: string;
  /** The word for the partner in messages, when the partner is no customer. */
  readonly partnerNoun?: string;
  /**
   * Asks for a price on each SKU with a quantity, where 0 counts as a price.
   */
  readonly requirePrice?: boolean;
}

/**
 * Null means that neither the SKU nor the product has a price of the chosen kind, which callers
 * can tell apart from a price of 0.
 */
export function resolveCatalogDefaultPiecePrice(params: {
  /** "cost"; every other mode prices at retail. */
  readonly priceMode: string;
  readonly skuBusinessId?: string;
  readonly skuRetailPrice?: MaybeNumber;
  readonly skuCostPrice?: MaybeNumber;
  readonly productRetailPrice?: MaybeNumber;
  readonly productCostPrice?: MaybeNumber;
}): number | null {
  const price = unitPriceValue(
    resolveSkuDefaultUnitPrice({
      kind: params.priceMode === 'cost' ? 'cost' : 'retail',
      sku: { retailPrice: params.skuRetailPrice, costPrice: params.skuCostPrice },
      productRetailPrice: params.productRetailPrice,
      productCostPrice: params.productCostPrice,
    }),
  );
  return price === undefined ? null : roundUnitPrice(price);
}

/** The display price of one SKU when a partner's quote arrives. */
export function resolveHydratedSkuDisplayPrice(params: {
  readonly allowPreserveEdits: boolean;
  readonly wasPriceEdited: boolean;
  readonly previousDisplayPrice?: MaybeNumber;
  readonly activePiecePrice?: MaybeNumber;
  /**
   * Taken as it is, before any price worked out from the piece price, and only when selling by
   * pack.
   */
  readonly activePackPrice?: MaybeNumber;
  readonly sellByPack: boolean;
  readonly packRatio?: MaybeNumber;
}): {
  readonly displayPrice: number;
  readonly defaultDisplayPrice: number;
  readonly preservedManualEdit: boolean;
} {
  const { previousDisplayPrice, activePiecePrice, activePackPrice, sellByPack, packRatio } = params;
  // A quote without a piece price gives 0 here, not null, since the result has to be a number.
  const piecePrice = activePiecePrice ?? 0;
  const defaultDisplayPrice = roundUnitPrice(
    sellByPack ? (activePackPrice ?? displayUnitPrice(piecePrice, packRatio)) : piecePrice,
  );
  // All three conditions are needed to keep an edit: the caller allows it, the price was edited,
  // and there is an earlier price. An earlier price of 0 is kept, as only null and undefined fail
  // the test.
  if (!params.allowPreserveEdits || !params.wasPriceEdited || previousDisplayPrice == null) {
    return { displayPrice: defaultDisplayPrice, defaultDisplayPrice, preservedManualEdit: false };
  }
  // The new default is returned beside the kept price, so the caller still learns what the quote
  // would have given.
  return {
    displayPrice: roundUnitPrice(previousDisplayPrice),
    defaultDisplayPrice,
    preservedManualEdit: true,
  };
}

/** The display price that a SKU falls back to when the bill's partner changes; null leaves it without one. */
export function resolvePartnerSwitchFallbackDisplayPrice(params: {
  readonly hasCatalogEntry: boolean;
  readonly catalogPiecePrice?: MaybeNumber;
  readonly currentDefaultDisplayPrice?: MaybeNumber;
  readonly currentHistoryDisplayPrice?: MaybeNumber;
  readonly hadPartnerHistory: boolean;
  readonly sellByPack: boolean;
  readonly packRatio?: MaybeNumber;
}): number | null {
  const { currentDefaultDisplayPrice: current, currentHistoryDisplayPrice: history, packRatio } = params;
  // A default equal to the partner's history price is taken to come from that partner and must not
  // carry over to the next one. With default 28 and history 28 it is dropped; with history 26 it
  // stays.
  const cameFromPartner =
    params.hadPartnerHistory && current != null && history != null && unitPricesEqual(current, history);
  const withoutCatalog = cameFromPartner ? null : current;
  // The catalogue entry decides by being there, not by having a price: an entry priced null gives
  // null and does not fall back to the current default.
  const fallback = params.hasCatalogEntry ? params.catalogPiecePrice : withoutCatalog;
  if (fallback == null) return null;
  return params.sellByPack && isValidPackRatio(packRatio)
    ? displayUnitPrice(fallback, packRatio)
    : roundUnitPrice(fallback);
}

/** The counted quantity of an inventory check and its difference; null for a blind count without book quantity. */
export function resolveCheckSkuBaseDiff(params: {
  readonly actualDisplayQty: number;
  readonly bookBaseQty?: MaybeNumber;
  readonly sellByPack: boolean;
  readonly packRatio?: MaybeNumber;
}): { readonly actualBaseQty: number; readonly diffBaseQty: number | null } {
  const { actualDisplayQty, bookBaseQty, sellByPack, packRatio } = params;
  // The ratio is passed only when selling by pack, so 2 counts as 24 with a ratio of 12 by pack,
  // and as 2 otherwise. A zero loses its minus sign before it is returned or compared.
  const actualBaseQty = normalizeZero(toBaseQty(actualDisplayQty, sellByPack ? packRatio : null));
  return {
    actualBaseQty,
    diffBaseQty: bookBaseQty == null ? null : subtractQuantities(actualBaseQty, bookBaseQty),
  };
}

/**
 * Returns the later of two lines with the same product, not the first. Lines that allow duplicates
 * are skipped before the set is read or written, so they neither match nor cause a match.
 */
export function findDuplicateProductLine<
  T extends { readonly productBusinessId: string; readonly allowDuplicate?: boolean },
>(items: readonly T[]): T | null {
  const seen = new Set<string>();
  for (const item of items) {
    if (item.allowDuplicate === true) continue;
    if (seen.has(item.productBusinessId)) return item;
    seen.add(item.productBusinessId);
  }
  return null;
}

/**
 * SKUs with a missing, zero or negative quantity are left out, so their prices cannot block a
 * submit.
 */
function skusWithQuantity(line: MatrixCartSubmitLine): MatrixCartSubmitLine['skus'] {
  return line.skus.filter((sku) => (line.qtyBySku[sku.skuBusinessId] ?? 0) > 0);
}

function isFullyPricedByHand(line: MatrixCartSubmitLine): boolean {
  const skus = skusWithQuantity(line);
  // `every` is true for an empty list, so without the length test a line with no SKU quantities
  // would pass as priced by hand.
  return (
    skus.length > 0 &&
    skus.every(
      ({ skuBusinessId }) =>
        line.priceEditedBySku?.[skuBusinessId] === true &&
        isExplicitFiniteUnitPrice(line.priceBySku[skuBusinessId]),
    )
  );
}

/**
 * A quote that failed does not count even if the line still carries the right partner's id.
 */
function hasQuoteOf(line: MatrixCartSubmitLine, customerId: string): boolean {
  return line.quoteStatus !== 'failed' && line.quotedCustomerId === customerId;
}

/**
 * A shown price of 0 is kept by `??`; only null or undefined moves on to the default price.
 */
function lacksPrice(line: MatrixCartSubmitLine): boolean {
  return skusWithQuantity(line).some(
    (sku) => !isExplicitFiniteUnitPrice(line.priceBySku[sku.skuBusinessId] ?? sku.defaultPrice),
  );
}

/** The message of the first failed check, or null. A check looks at every line before the next one runs. */
export function validateMatrixCartSubmitLines(
  lines: readonly MatrixCartSubmitLine[],
  options: MatrixCartSubmitOptions = {},
): string | null {
  const { requiredCustomerId, partnerNoun = '客户' } = options;
  if (lines.length === 0) return options.emptyMessage ?? '请至少选择一个商品并填写数量';

  const duplicate = options.checkDuplicateProduct ? findDuplicateProductLine(lines) : null;
  if (duplicate) return `商品「${duplicate.productCode}」在列表中出现多次，请合并后再提交`;

  // Written as a negation so that NaN is caught along with zero and negative totals.
  const empty = lines.find((line) => !(line.totalQty > 0));
  if (empty) return `款号 ${empty.productCode} 数量为 0，请填写大于 0 的数量或移除该行`;

  if (requiredCustomerId) {
    // Loading is tested first, so a quote still on its way asks the user to wait and is not
    // reported as missing. This holds even for lines priced by hand.
    if (lines.some((line) => line.quoteStatus === 'loading')) return '报价加载中，请稍候再提交';
    const unquoted = lines.find(
      (line) => !hasQuoteOf(line, requiredCustomerId) && !isFullyPricedByHand(line),
    );
    if (unquoted) {
      return `款号 ${unquoted.productCode} 尚未获取当前${partnerNoun}报价，请重试报价或手动录入单价`;
    }
  }

  // Runs last and without regard to the partner, so a line with a valid quote can still fail for
  // lack of a price.
  const unpriced = options.requirePrice ? lines.find(lacksPrice) : undefined;
  if (unpriced) return `款号 ${unpriced.productCode} 缺少单价，请明确录入后再提交`;
  return null;
}
