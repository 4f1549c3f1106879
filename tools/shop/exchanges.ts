/*
 * Builds a return or an exchange against a remembered sale and hands its rows back as one event.
 * The goods on both sides are chosen and priced first, then the customer's balance and points are
 * checked, and a bill is asked for once these checks have passed. The compiled ledger then feeds
 * the rows, the entry in the receivables and the cancellation that is remembered for a later void.
 * The rows are posted by the caller, so the balances read here are those from before the exchange.
 */
import { type Bill, exchangeRows } from '@marwinto/local-server/books';
import {
  calculateExchangePointsPlan,
  calculateReturnPointsPlan,
  type ExchangePointsPlan,
  getAllocatableSalesExchangeReturnCredit,
  planReturnCreditAllocation,
} from '@marwinto/shared/finance';
import {
  compileCancelExchangeLedger,
  compileExchangeLedger,
  type LedgerDetailRow,
  type LedgerLineItem,
} from '@marwinto/shared/ledger';
import { safeSubtract, sumLineAmounts } from '@marwinto/shared/money';
import { DEFAULT_RETAIL_POINTS_RULES } from '@marwinto/shared/tenant';
import type { Business, Sale, ShopEvent } from './business.ts';
import { itemsToSell, pickStock } from './lines.ts';
import { toCandidate } from './open-documents.ts';
import type { Random } from './random.ts';
import { RETURN_REASONS } from './words.ts';

const STORED_VALUE = 'balance';

/** Takes back some goods of a recent sale, and often gives others in their place. */
export function exchange(business: Business): ShopEvent | undefined {
  // An early return makes no event: the caller then picks another step and the clock stays where
  // it is.
  const { random, write, books, isRetail } = business;
  // A discount would have to be split over the goods that come back.
  const original = business.recall(
    ({ sale }) => sale?.isRetail === isRetail && sale.totals.discountAmount === 0,
  );
  if (!original?.sale) return undefined;
  const { sale } = original;
  const { customer } = sale;
  const { shopId, billNo: originalBillNo } = original.bill;

  const returned = random.sample(sale.lines, random.between(1, 3));
  // Each returned line keeps the details of the sold one but drops its amount, because the
  // quantity may be smaller now. The cost and the quantity of the whole sold line go along, so a
  // part of it can still be costed against the full line.
  const returnItems = returned.map(({ id, detail }) => ({
    ...detail,
    quantity: returnedQuantity(random, detail),
    amount: undefined,
    measureUnit: undefined,
    originalDetailId: id,
    originalLineCost: { totalCost: detail.totalCost, baseQty: detail.quantity },
    reason: random.pick(RETURN_REASONS),
  }));
  // In about four of ten cases nothing goes out, which makes this a plain return.
  const outItems = random.chance(0.6)
    ? itemsToSell(business, shopId, pickStock(business, shopId, [1, 1], [1, 2]), [1, 3])
    : [];
  // The amount is negative when more value comes back than goes out: goods for 300 against returns
  // of 500 give -200.
  const netAmount = safeSubtract(sumLineAmounts(outItems), sumLineAmounts(returnItems));
  const storedValueBalance = books.assetBalance('stored_value', shopId, customer.id);
  // What was paid from the balance is settled there again, so the balance has to cover any amount
  // the customer still owes.
  if (sale.paymentMethod === STORED_VALUE && storedValueBalance < netAmount) return undefined;

  const points = planPoints(sale, returnItems, outItems, isRetail);
  // Points that were already spent cannot be taken back, so such an exchange is dropped before it
  // has a bill.
  if (books.assetBalance('points', shopId, customer.id) < points.pointsClawedBack) return undefined;

  const bill = business.bill('EX', shopId);
  // Retail and walk-in exchanges are settled at once. Other customers settle in about six of ten
  // cases; otherwise 0 is paid and the whole net amount, owed or credited, stays open.
  const paidAmount = isRetail || customer.isWalkIn || random.chance(0.6) ? netAmount : 0;
  const credit = planReturnCreditAllocation({
    creditAmount: getAllocatableSalesExchangeReturnCredit({ isCancelled: false, netAmount, paidAmount }),
    preferredOrderBillNo: originalBillNo,
    candidates: books.receivables.of(shopId, customer.id).map(toCandidate),
  });
  const returnCreditAllocations = credit.allocations.map(({ orderTable, billNo, allocatedAmount }) => ({
    orderTable,
    orderBillNo: billNo,
    allocatedAmount,
  }));
  const ledger = compileExchangeLedger({
    ...bill,
    customerId: customer.id,
    customerName: customer.name,
    walkIn: customer.isWalkIn,
    paymentMethod: sale.paymentMethod,
    paidAmount,
    discountAmount: 0,
    returnItems,
    outItems,
    retailEnabled: isRetail,
    storedValueEverEnabled: isRetail,
    storedValueBalance,
    hasOriginalOrder: true,
    originalOrderMethod: isRetail ? sale.paymentMethod : undefined,
    pointsRefunded: points.pointsRefunded,
    pointsClawback: points.pointsClawedBack,
    pointsEarned: points.pointsEarned,
    returnCreditAllocations,
  });

  const { totals } = ledger;
  const { header, rows } = exchangeRows(write, bill, { customer, ledger, originalOrderId: sale.orderId });
  // An exchange that was paid in full, or whose net amount is below zero with nothing paid, is
  // ignored by `add`, which keeps a document when its final amount exceeds the paid one.
  books.receivables.add(bill, {
    id: header.id,
    orderTable: 'sales_exchanges',
    partner: customer,
    finalAmount: totals.netAmount,
    paidAmount: totals.paidAmount,
  });
  // This runs when the exchange is voided. The balance is read at that moment, since other events
  // may have changed it, while the amounts, details and allocations are those of the exchange
  // itself.
  const reverse = (cancellation: Bill) =>
    write.ledger(
      cancellation,
      compileCancelExchangeLedger({
        ...bill,
        customerId: customer.id,
        customerName: customer.name,
        cancelledBy: cancellation.operatedBy,
        cancelledAt: cancellation.billDate,
        netAmount: totals.netAmount,
        paidAmount: totals.paidAmount,
        paymentMethod: ledger.paymentMethod,
        storedValueBalance: books.assetBalance('stored_value', shopId, customer.id),
        returnDetails: ledger.returnDetails,
        outDetails: ledger.outDetails,
        returnCreditDeallocations: returnCreditAllocations,
      }),
    );
  business.remember({ bill, rows, reverse });
  return { kind: 'exchange', rows };
}

/** Packs and lengths come back whole. */
function returnedQuantity(random: Random, { quantity, isPackPrice, packUnitName }: LedgerDetailRow): number {
  return isPackPrice || packUnitName ? quantity : random.between(1, quantity);
}

/** The points that an exchange moves, as long as no other goods of the sale have come back before. */
function planPoints(
  { customer, totals, lines }: Sale,
  returnItems: readonly LedgerLineItem[],
  outItems: readonly LedgerLineItem[],
  isRetail: boolean,
): ExchangePointsPlan {
  // The returned quantities are keyed by the id of the sold line, the same id that `originalLines`
  // carries, so that both can be matched.
  return calculateExchangePointsPlan({
    rules: DEFAULT_RETAIL_POINTS_RULES,
    hasOriginalOrder: true,
    walkIn: customer.isWalkIn,
    effectivePointsEnabled: isRetail,
    outTotalAmount: sumLineAmounts(outItems),
    exchangeDiscountAmount: 0,
    returnPointsPlan: calculateReturnPointsPlan({
      originalOrder: totals,
      originalLines: lines.map(({ id, lineBusinessId, detail }) => ({
        id,
        lineBusinessId,
        quantity: detail.quantity,
        netAmount: detail.amount,
      })),
      priorActiveExchanges: [],
      priorActiveQtyByLine: new Map(),
      currentReturnQtyByLine: new Map(
        returnItems.map(({ originalDetailId, quantity }) => [originalDetailId ?? '', quantity]),
      ),
    }),
  });
}
