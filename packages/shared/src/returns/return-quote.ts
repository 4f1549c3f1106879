/*
 * Works out which lines of the original sale returned items come from and how much money the parts
 * carry. A quote takes pieces off working copies of the lines, in their given order, and books
 * quantity and amount on the copy before it goes on. A negotiated total is instead spread over the
 * parts by quantity. Expanding items joins both ways: it books linked items first, quotes the rest
 * where a SKU has several lines, and keeps either the quoted or the negotiated amounts.
 */
import { type Refusal, refuse } from '../errors/refusal.ts';
import {
  calculateReturnPointsPlan,
  type ReturnPointsInput,
  type ReturnPointsPlan,
} from '../finance/points-returns.ts';
import { lineAmount, safeAdd, safeDivide, safeSubtract, toCents } from '../money/amount.ts';
import { addQuantities, quantityFromTicks, subtractQuantities, toQuantityTicks } from '../money/quantity.ts';
import { centsToUnit } from '../money/sql-amounts.ts';
import { refundableLineAmount } from '../retail/settlement.ts';
import { shouldEnforceRetailReturnRefundPolicy } from './return-refund.ts';

type Text = string | null | undefined;

/** The first version of a line of the original sale. */
export interface OriginalSaleRow {
  readonly id: string;
  readonly skuBusinessId: string;
  readonly productBusinessId?: Text;
  readonly colorName?: Text;
  readonly sizeName?: Text;
  readonly quantity: number;
}

export interface RetailReturnQuoteLine<Row extends OriginalSaleRow = OriginalSaleRow> {
  readonly original: Row;
  /** The line's amount less its share of the sale's discount. */
  readonly net: number;
  readonly usedQty: number;
  readonly usedAmount: number;
}

export interface RetailReturnSource<Row extends OriginalSaleRow = OriginalSaleRow> {
  /**
   * Leads from the id of a line's version to the id of its first version, which is what
   * `original.id` holds.
   */
  readonly openingIdByEventId: ReadonlyMap<string, string>;
  /** In the order in which returns consume them. */
  readonly lines: readonly RetailReturnQuoteLine<Row>[];
  readonly originalPointsUsed: number;
  readonly originalPointsEarned: number;
  readonly originalLinesForPoints: ReturnPointsInput['originalLines'];
  readonly priorActiveExchanges: ReturnPointsInput['priorActiveExchanges'];
  readonly priorActiveQtyByLine: ReturnPointsInput['priorActiveQtyByLine'];
}

export interface RetailReturnItem {
  readonly originalDetailId?: Text;
  readonly skuBusinessId?: Text;
  readonly productBusinessId?: Text;
  readonly colorName?: Text;
  readonly sizeName?: Text;
  readonly quantity: number;
}

/** The part of a returned item that one original line covers. */
export interface RetailReturnQuotePart<Item = RetailReturnItem, Row = OriginalSaleRow> {
  readonly item: Item;
  readonly original: Row;
  readonly quantity: number;
  readonly amount: number;
}

type QuoteSource<Row extends OriginalSaleRow> = Pick<RetailReturnSource<Row>, 'openingIdByEventId' | 'lines'>;

/** A line while it is being consumed. */
type WorkingLine<Row extends OriginalSaleRow> = {
  -readonly [Field in keyof RetailReturnQuoteLine<Row>]: RetailReturnQuoteLine<Row>[Field];
};

/** Throws when the original lines can't cover an item. */
export function quoteRetailReturn<Item extends RetailReturnItem, Row extends OriginalSaleRow>(
  source: QuoteSource<Row>,
  items: readonly Item[],
): RetailReturnQuotePart<Item, Row>[] {
  // Copies, because quoting books usage on the lines and the caller's source must stay as it was,
  // even when an item throws halfway.
  const lines = source.lines.map((line) => ({ ...line }));
  const quotes = items.map((item) => ({ item, parts: [] as RetailReturnQuotePart<Item, Row>[] }));
  // An item that names its line must find it before the others have used it up.
  const linked = quotes.filter(({ item }) => item.originalDetailId);
  const free = quotes.filter(({ item }) => !item.originalDetailId);
  for (const quote of [...linked, ...free]) {
    quote.parts = quoteItem(quote.item, lines, source.openingIdByEventId);
  }
  // Parts were stored with their item, so the result follows the order of the items although
  // linked ones were served first.
  return quotes.flatMap(({ parts }) => parts);
}

function quoteItem<Item extends RetailReturnItem, Row extends OriginalSaleRow>(
  item: Item,
  lines: readonly WorkingLine<Row>[],
  openingIdByEventId: ReadonlyMap<string, string>,
): RetailReturnQuotePart<Item, Row>[] {
  const parts: RetailReturnQuotePart<Item, Row>[] = [];
  // Counted in whole ticks, so that the subtraction below ends at exactly zero when the item is
  // covered.
  let remaining = toQuantityTicks(item.quantity);
  for (const line of lines) {
    if (!isCandidate(line.original, item, openingIdByEventId)) continue;
    const taken = Math.min(remaining, availableTicks(line));
    if (taken <= 0) continue;
    const quantity = quantityFromTicks(taken);
    const usedQty = addQuantities(line.usedQty, quantity);
    // The line must still hold its usage from before this part: the share covers everything
    // returned including the part, less the earlier refunds. A net of 10 over 3 pieces, returned
    // one at a time, gives 3.33, then 6.67 - 3.33 = 3.34, then 10 - 6.67 = 3.33.
    const amount = refundableLineAmount(line.net, line.original.quantity, usedQty, line.usedAmount);
    use(line, quantity, amount);
    parts.push({ item, original: line.original, quantity, amount });
    remaining -= taken;
  }
  // Also catches a negative quantity, which no line can take; a zero quantity passes and yields no
  // parts.
  if (remaining !== 0) throw new Error('商品或数量超出原单可退范围');
  return parts;
}

function isCandidate(
  original: OriginalSaleRow,
  item: RetailReturnItem,
  openingIdByEventId: ReadonlyMap<string, string>,
): boolean {
  // An id that the map doesn't know matches no line; the item is not matched by its SKU instead.
  if (item.originalDetailId && openingIdByEventId.get(item.originalDetailId) !== original.id) return false;
  if (item.skuBusinessId) return original.skuBusinessId === item.skuBusinessId;
  return (
    original.productBusinessId === item.productBusinessId &&
    (!item.colorName || original.colorName === item.colorName) &&
    (!item.sizeName || original.sizeName === item.sizeName)
  );
}

/**
 * Falls below zero when more was booked than the line holds; callers treat that as nothing left.
 */
function availableTicks({ original, usedQty }: RetailReturnQuoteLine): number {
  return toQuantityTicks(subtractQuantities(original.quantity, usedQty));
}

function use(line: WorkingLine<OriginalSaleRow>, quantity: number, amount: number): void {
  line.usedQty = addQuantities(line.usedQty, quantity);
  line.usedAmount = safeAdd(line.usedAmount, amount);
}

export function quoteRetailReturnPoints(
  source: RetailReturnSource,
  currentReturnQtyByLine: ReadonlyMap<string, number>,
): ReturnPointsPlan {
  return calculateReturnPointsPlan({
    originalOrder: { pointsUsed: source.originalPointsUsed, pointsEarned: source.originalPointsEarned },
    originalLines: source.originalLinesForPoints,
    priorActiveExchanges: source.priorActiveExchanges,
    priorActiveQtyByLine: source.priorActiveQtyByLine,
    currentReturnQtyByLine,
  });
}

/** Splits an amount by quantity. The last part takes what rounding leaves, so that nothing is lost. */
export function allocateNegotiatedReturnPartAmounts(
  totalAmount: number,
  partQuantities: readonly number[],
): number[] {
  const ticks = partQuantities.map(toQuantityTicks);
  const totalTicks = ticks.reduce((sum, part) => sum + part, 0);
  if (totalTicks <= 0) return ticks.map(() => 0);

  const totalCents = toCents(totalAmount);
  let remaining: number = totalCents;
  return ticks.map((part, index) => {
    const rounded = Math.round((totalCents * part) / totalTicks);
    // Many parts of half a cent round up to more than there is.
    const exceeds = Math.abs(rounded) > Math.abs(remaining);
    // With 0.02 over four equal parts, each half cent rounds up to one: the first two parts take
    // both cents and the others get 0. Absolute values make the check work for negative totals
    // too.
    const share = exceeds || index === ticks.length - 1 ? remaining : rounded;
    remaining -= share;
    return centsToUnit(share);
  });
}

export interface NegotiatedReturnPart<Row> {
  readonly original: Row;
  readonly quantity: number;
  readonly unitPrice: number;
  readonly amount: number;
}

export function splitNegotiatedReturnItemByParts<Row>(
  totalAmount: number,
  parts: readonly { readonly original: Row; readonly quantity: number }[],
): NegotiatedReturnPart<Row>[] {
  const amounts = allocateNegotiatedReturnPartAmounts(
    totalAmount,
    parts.map(({ quantity }) => Math.max(0, quantity)),
  );
  return parts.map(({ original, quantity }, index) => pricedPart(original, quantity, amounts[index] ?? 0));
}

/**
 * The unit price is rounded to 8 places, so price times quantity may miss the amount; that is why
 * the amount is carried along.
 */
function pricedPart<Row>(original: Row, quantity: number, amount: number): NegotiatedReturnPart<Row> {
  return { original, quantity, unitPrice: quantity > 0 ? safeDivide(amount, quantity, 8) : 0, amount };
}

interface PricedItem {
  readonly unitPrice: number;
  readonly quantity: number;
  readonly amount?: number | null | undefined;
}

export type PricedReturnItem = RetailReturnItem & PricedItem;

/**
 * Turns each item whose SKU stands on several original lines into one item per line. Under the refund policy the
 * lines set the amounts; without it the negotiated amount stands and is only spread.
 */
export function expandMultiLineSkuReturnItems<
  Item extends PricedReturnItem,
  Row extends OriginalSaleRow,
>(input: {
  readonly outItems: readonly PricedItem[];
  readonly returnItems: readonly Item[];
  readonly discount?: number | null | undefined;
  readonly retailEnabled: boolean;
  readonly retailEverEnabled: boolean;
  readonly originalOrderMethod?: Text;
  readonly paymentMethod?: Text;
  readonly quoteLines: readonly RetailReturnQuoteLine<Row>[];
  readonly openingIdByEventId: ReadonlyMap<string, string>;
  readonly openingsBySku: ReadonlyMap<string, readonly { readonly id: string }[]>;
}): { readonly ok: true; readonly items: readonly Item[] } | Refusal {
  const { returnItems, openingIdByEventId, openingsBySku } = input;
  // What the customer takes, less what comes back and the discount: goods for 30 against a return
  // of 100 give -70, a refund. The sign matters, because a negative net can bring the refund
  // policy into force after retail mode is off.
  const netAmount = safeSubtract(
    safeAdd(...input.outItems.map(amountOf)),
    safeAdd(...returnItems.map(amountOf), input.discount ?? 0),
  );
  const enforced = shouldEnforceRetailReturnRefundPolicy({ ...input, netAmount });

  const lines = input.quoteLines.map((line) => ({ ...line }));
  // Holds the same objects as `lines`, so usage booked through the map is seen by `isCovered` and
  // the next quote.
  const lineById = new Map(lines.map((line) => [line.original.id, line]));
  // Items that name their line are booked first, wherever they stand in the list; otherwise an
  // unlinked item could be given pieces that they claim.
  for (const item of returnItems) {
    if (!item.originalDetailId) continue;
    const openingId = openingIdByEventId.get(item.originalDetailId) ?? item.originalDetailId;
    const line = lineById.get(openingId);
    if (line) use(line, item.quantity, amountOf(item));
  }

  const items: Item[] = [];
  for (const item of returnItems) {
    const openings = (item.skuBusinessId && openingsBySku.get(item.skuBusinessId)) || [];
    // An item passes unchanged when it is linked, has at most one line to go to, or asks for more
    // than is left; the last test also keeps the quote below from throwing for lack of pieces.
    if (item.originalDetailId || openings.length <= 1 || !isCovered(item, lines)) {
      items.push(item);
      continue;
    }
    // Quotes on copies, so nothing is used up yet; the loop over the parts books the final
    // amounts.
    const quoted = quoteRetailReturn({ openingIdByEventId, lines }, [item]);
    const quotedAmount = safeAdd(...quoted.map(({ amount }) => amount));
    // Say the lines allow 90. Under the policy 95 is refused, while 80 is replaced by the quoted
    // 90; without it both 95 and 80 stand and are spread by quantity.
    const excess = safeSubtract(amountOf(item), quotedAmount);
    if (enforced && excess > 0) return refuse('退货金额超出原单可退上限');

    const parts =
      enforced || excess === 0
        ? quoted.map(({ original, quantity, amount }) => pricedPart(original, quantity, amount))
        : splitNegotiatedReturnItemByParts(amountOf(item), quoted);
    for (const { original, quantity, unitPrice, amount } of parts) {
      const line = lineById.get(original.id);
      if (line) use(line, quantity, amount);
      items.push({ ...item, originalDetailId: original.id, quantity, unitPrice, amount });
    }
  }
  return { ok: true, items };
}

function amountOf({ amount, unitPrice, quantity }: PricedItem): number {
  return amount ?? lineAmount(unitPrice, quantity);
}

/**
 * An overdrawn line counts as zero and takes nothing from the others: lines with -1 and 2 pieces
 * left cover an item of 2.
 */
function isCovered(item: RetailReturnItem, lines: readonly RetailReturnQuoteLine[]): boolean {
  const available = lines
    .filter(({ original }) => original.skuBusinessId === item.skuBusinessId)
    .reduce((sum, line) => sum + Math.max(0, availableTicks(line)), 0);
  return available >= toQuantityTicks(item.quantity);
}
