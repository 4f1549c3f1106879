/*
 * Books an exchange of goods with a customer, and cancels one. Booking gathers customer, sale,
 * debt and goods into one value, plans the points, compiles a ledger from both, checks it and
 * saves its rows; the stored exchange is then read back and judged against the books. Cancelling
 * works from the stored document and its lines, compiles the opposite ledger, and voids the
 * document before the ledger's rows are saved. Calls into the shared rules that may refuse run
 * inside `byTheRules`, which turns their errors into refusals for the user.
 */
import { isDocumentTerminalCancelled, pickOpeningHeaderRow } from '@marwinto/shared/documents';
import { type ExchangePointsPlan, getAllocatableSalesExchangeReturnCredit } from '@marwinto/shared/finance';
import {
  compileCancelExchangeLedger,
  compileExchangeLedger,
  type LedgerLineItem,
} from '@marwinto/shared/ledger';
import { safeAdd, safeSubtract, sumLineAmounts } from '@marwinto/shared/money';
import { expandMultiLineSkuReturnItems, type ReturnDebt } from '@marwinto/shared/returns';
import type { TradeLine, V2EndpointInput, V2EndpointOutput } from '@marwinto/shared/server-api';
import { assertSalesExchangeForPersistence } from '@marwinto/shared/validation';
import { type Bill, exchangeRows } from '../books/index.ts';
import { businessRefusal } from '../http/refusal.ts';
import { readAssetBalance } from './assets.ts';
import type { Counter, TradingCustomer } from './counter.ts';
import { planExchangePoints } from './exchange-points.ts';
import { evaluateExchange } from './linked-exchanges.ts';
import { evaluateRefund, readReturnDebt } from './refunds.ts';
import { allocateReturnCredit, readAllocations } from './return-credit.ts';
import { byTheRules } from './rules.ts';
import { movedLineOf, outcomeOf } from './sales.ts';
import { readSoldGoods, type SoldGoods } from './sold-goods.ts';

type ExchangeInput = V2EndpointInput<'retail.createExchange'>;

/**
 * Taken from the compiler's own result, so a change to the shared ledger shows up here as a type
 * error.
 */
type ExchangeLedger = ReturnType<typeof compileExchangeLedger>;

/**
 * What one exchange is about, read once and shared by the later steps. `returnedLines` and
 * `returnItems` are the same goods in two forms: the lines of the request after they were assigned
 * to the sale, and the ledger items made from those lines.
 */
interface ExchangedGoods {
  readonly customer: TradingCustomer;
  /** The sale that the returned goods come from, where it is known. */
  readonly sold: SoldGoods | undefined;
  /**
   * Read before anything of this exchange is booked, so it needs no correction for the exchange's
   * own entries.
   */
  readonly debt: ReturnDebt;
  readonly returnedLines: readonly TradeLine[];
  /**
   * These carry the original cost where the line of the sale was found; the others stay as
   * `counter.goods` gave them.
   */
  readonly returnItems: readonly LedgerLineItem[];
  readonly outItems: readonly LedgerLineItem[];
}

export function createExchange(
  counter: Counter,
  input: ExchangeInput,
): V2EndpointOutput<'retail.createExchange'> {
  const goods = readExchangedGoods(counter, input);
  const { customer, sold } = goods;
  const bill = counter.bill('EX', 'sales_exchanges', input.businessDate);
  // The points come before the ledger, because the ledger takes the refunded, clawed back and
  // earned points as given figures. The answer returns the same plan.
  const points = planExchangePoints(counter.policy, {
    sold,
    returnedLines: goods.returnedLines,
    walkIn: customer.walkIn,
    outTotalAmount: sumLineAmounts(goods.outItems),
    discountAmount: input.discount,
  });
  const ledger = compileExchange(counter, { bill, input, goods, points });
  // Runs before any row is made, so an unsound ledger is refused with nothing saved.
  requireSoundExchange(bill, goods, ledger);

  const { remark } = input;
  // The id comes from the sale that was looked up by its bill number, which needn't be the version
  // that the request named. Without a sale the exchange is stored unlinked.
  const originalOrderId = sold ? String(sold.sale.id) : null;
  const { header, rows } = exchangeRows(counter.write, bill, { customer, ledger, originalOrderId, remark });
  counter.save(rows);
  // Has to follow the save: it reads the exchange, its lines and its allocations back from the
  // books, together with those of earlier exchanges.
  requireAllowedExchange(counter, bill.billNo);

  const { totals } = ledger;
  return {
    exchangeId: header.id,
    billNo: bill.billNo,
    netAmount: totals.netAmount,
    paidAmount: totals.paidAmount,
    ...points,
    status: header.status,
    printSnapshot: {
      billDate: bill.billDate.toISOString(),
      customerName: customer.name,
      paymentMethod: ledger.paymentMethod,
      remark: remark ?? null,
      returnAmount: totals.totalReturnAmount,
      outAmount: totals.totalOutAmount,
      discount: totals.discountAmount,
    },
  };
}

function readExchangedGoods(counter: Counter, input: ExchangeInput): ExchangedGoods {
  const customer = counter.customer(input.customerId);
  // Without an order id the exchange is unlinked: the returned lines stay as they were sent, and
  // no original cost or refund method is known.
  const sold = input.originalOrderId ? findSoldGoods(counter, input.originalOrderId, customer) : undefined;
  const returnedLines = sold ? assignToSoldLines(counter, sold, input) : input.returnItems;
  return {
    customer,
    sold,
    debt: readReturnDebt(counter, customer, sold?.sale),
    returnedLines,
    returnItems: counter.goods(returnedLines).map((item) => withOriginalCost(item, sold)),
    outItems: counter.goods(input.outItems),
  };
}

/**
 * Puts the figures for the ledger together. The balance of stored value and the open bills are
 * read inside the callback, so a refusal raised while planning the credit reaches the user like
 * one from the ledger itself.
 */
function compileExchange(
  counter: Counter,
  exchange: {
    readonly bill: Bill;
    readonly input: ExchangeInput;
    readonly goods: ExchangedGoods;
    readonly points: ExchangePointsPlan;
  },
): ExchangeLedger {
  const { backend, policy } = counter;
  const { bill, points } = exchange;
  const { discount, paidAmount, paymentMethod, remark } = exchange.input;
  const { customer, sold, debt, returnItems, outItems } = exchange.goods;
  // Positive when the customer has to pay, negative when goods worth more come back. With 100
  // going out, 130 coming back and a discount of 10 it is 100 - (130 + 10) = -40. A returned
  // item's own amount goes before one worked out from its line. The figure is needed here already,
  // because the credit to allocate depends on it and the ledger's totals don't exist yet.
  const netAmount = safeSubtract(
    sumLineAmounts(outItems),
    safeAdd(...returnItems.map((item) => item.amount ?? sumLineAmounts([item])), discount),
  );
  // `hasOriginalOrder` is passed beside the refund method, so that a linked sale is told apart
  // from none by more than the method.
  return byTheRules(() =>
    compileExchangeLedger({
      ...bill,
      ...debt,
      operatedAt: new Date(backend.now()),
      customerId: customer.id,
      customerName: customer.name,
      walkIn: customer.walkIn,
      paymentMethod,
      paidAmount,
      discountAmount: discount,
      remark,
      returnItems,
      outItems,
      retailEnabled: policy.retailEnabled,
      storedValueEverEnabled: policy.retailEverEnabled,
      storedValueBalance: readAssetBalance(backend, counter.holder(customer.id), 'stored_value'),
      originalOrderMethod: sold?.refundMethod,
      hasOriginalOrder: sold !== undefined,
      pointsRefunded: points.pointsRefunded,
      pointsClawback: points.pointsClawedBack,
      pointsEarned: points.pointsEarned,
      returnCreditAllocations: allocateReturnCredit(counter, {
        amount: getAllocatableSalesExchangeReturnCredit({ isCancelled: false, netAmount, paidAmount }),
        customerId: customer.id,
        preferredBillNo: sold && String(sold.sale.billNo),
      }),
    }),
  );
}

/**
 * Checks the compiled ledger against the goods that it was made from, so totals and lines are
 * compared before they are stored.
 */
function requireSoundExchange(
  bill: Bill,
  { customer, returnItems, outItems }: ExchangedGoods,
  ledger: ExchangeLedger,
): void {
  // The check knows these two totals by other names, so they are taken out and passed by hand; the
  // remaining totals go through under their own names.
  const { totalReturnAmount, totalOutAmount, ...totals } = ledger.totals;
  byTheRules(() =>
    assertSalesExchangeForPersistence({
      ...bill,
      ...totals,
      customerId: customer.id,
      paymentMethod: ledger.paymentMethod,
      returnTotalAmount: totalReturnAmount,
      outTotalAmount: totalOutAmount,
      returnItems,
      exchangeItems: outItems,
    }),
  );
}

/**
 * Takes an exchange back. The readings and the ledger come first and the writes last, so a refusal
 * by the rules leaves the document as it was.
 */
export function cancelExchange(
  counter: Counter,
  { billNo, remark }: { readonly billNo: string; readonly remark?: string | undefined },
): V2EndpointOutput<'retail.cancelExchange'> {
  const exchange = counter.document('sales_exchanges', billNo, `未找到退换货单 ${billNo}`);
  // A repeated cancellation gets the outcome that already stands and writes nothing, so a client
  // may send the same request again.
  if (isDocumentTerminalCancelled(exchange)) {
    return { exchangeId: String(exchange.id), ...outcomeOf(exchange) };
  }
  // Selects by bill number alone, without asking for the latest version, because the opening
  // version is needed for the amount paid.
  const versions = counter.backend.rows.select('sales_exchanges', counter.tenantId, { bill_no: billNo });
  const customerId = String(exchange.customerId);
  const returned = counter.lines('sales_exchange_return_details', billNo).map(movedLineOf);
  const out = counter.lines('sales_exchange_out_details', billNo).map(movedLineOf);
  // One entry supplies the time and the user of the cancellation, and later writes the ledger, so
  // these agree.
  const entry = counter.entry(billNo);
  const ledger = byTheRules(() =>
    compileCancelExchangeLedger({
      ...entry,
      customerId,
      customerName: String(exchange.customerName ?? ''),
      cancelledBy: entry.operatedBy,
      cancelledAt: entry.billDate,
      netAmount: Number(exchange.netAmount),
      // Later payments have receipts of their own, so only what the first version says was paid is taken back.
      paidAmount: Number(pickOpeningHeaderRow(versions, exchange).paidAmount),
      paymentMethod: String(exchange.paymentMethod ?? ''),
      storedValueBalance: readAssetBalance(counter.backend, counter.holder(customerId), 'stored_value'),
      returnDetails: returned,
      outDetails: out,
      returnCreditDeallocations: readAllocations(counter, billNo),
    }),
  );
  const voided = counter.void('sales_exchanges', exchange, remark);
  counter.save(counter.write.ledger(entry, ledger));
  return { exchangeId: String(voided.id), ...outcomeOf(voided) };
}

/**
 * Finds the sale from the id of a version: the id gives the bill number, and the number gives the
 * document. Both steps refuse with the same words, so the user can't tell an unknown id from a
 * document that isn't available.
 */
function findSoldGoods(counter: Counter, orderId: string, customer: TradingCustomer): SoldGoods {
  const version = counter.backend.rows.get('sales_orders', counter.tenantId, orderId);
  const message = '原销售单不可用，不能办理关联退换货';
  if (!version) throw businessRefusal(message);
  const sale = counter.document('sales_orders', String(version.billNo), message);
  return readSoldGoods(counter, sale, customer.id);
}

/** Assigns the returned goods to lines of the sale. An item that comes from several lines becomes as many. */
function assignToSoldLines(
  { policy }: Counter,
  { source, openings, refundMethod, latestLines }: SoldGoods,
  input: ExchangeInput,
): TradeLine[] {
  // The rules can refuse in two ways here: by throwing, which `byTheRules` handles, or by a result
  // that isn't ok, which the next step turns into a refusal.
  const expanded = byTheRules(() =>
    expandMultiLineSkuReturnItems({
      outItems: input.outItems,
      returnItems: input.returnItems,
      discount: input.discount,
      retailEnabled: policy.retailEnabled,
      retailEverEnabled: policy.retailEverEnabled,
      originalOrderMethod: refundMethod,
      paymentMethod: input.paymentMethod,
      quoteLines: source.lines,
      openingIdByEventId: source.openingIdByEventId,
      openingsBySku: Map.groupBy(openings, ({ skuBusinessId }) => skuBusinessId),
    }),
  );
  if (!expanded.ok) throw businessRefusal(expanded.message);
  return expanded.items.map((item) => {
    // An item that names no line of the sale falls back on the first opening of its SKU. If
    // openings A and B both have the SKU, such an item goes to A.
    const [opening] = openings.filter(({ skuBusinessId }) => skuBusinessId === item.skuBusinessId);
    const openingId = item.originalDetailId
      ? source.openingIdByEventId.get(item.originalDetailId)
      : opening?.id;
    const line = latestLines.get(openingId ?? '');
    // The item now names the latest version of the sold line, whichever version the request named.
    // An item without a match is kept unchanged, and it is left to later checks to judge it.
    return line ? { ...item, originalDetailId: String(line.id) } : item;
  });
}

/** Goods come back into the stock at the cost at which they left. */
function withOriginalCost(item: LedgerLineItem, sold: SoldGoods | undefined): LedgerLineItem {
  // Follows the id that `assignToSoldLines` has set: from the line to its opening, and from there
  // to the latest line, which has the cost.
  const openingId = sold?.source.openingIdByEventId.get(item.originalDetailId ?? '');
  const line = sold?.latestLines.get(openingId ?? '');
  if (!line) return item;
  // The sign of the stored cost is dropped, so -30 for a quantity of 2 becomes a cost of 30 for 2.
  // A missing cost counts as 0.
  const originalLineCost = {
    totalCost: Math.abs(Number(line.totalCost ?? 0)),
    baseQty: Number(line.quantity),
  };
  return { ...item, originalLineCost };
}

/** Judges the exchange as it now stands in the books. */
function requireAllowedExchange(counter: Counter, billNo: string): void {
  const { backend, tenantId, policy } = counter;
  const stored = counter.document('sales_exchanges', billNo, '');
  const exchange = evaluateExchange(backend, tenantId, stored);
  // The refund is judged only if the exchange itself passes, so the user sees one problem at a
  // time, the more basic one first.
  const problem = exchange.ok ? evaluateRefund(counter, stored, policy) : exchange.message;
  if (problem) throw businessRefusal(problem);
}
