/*
 * Sells goods from one shop to one customer, either over the counter or on account. The sale first
 * picks shop, customer and stock, then settles how much is paid and how, and hands all of it to
 * the ledger compiler, whose result becomes the rows. Its totals, not the settlement's, go into
 * the receivables and into the record remembered for later returns and cancellation. Stored value
 * and points are read from the books, so sales have to be booked in order.
 */
import { saleRows } from '@marwinto/local-server/books';
import { calculateMaxRedeemablePoints } from '@marwinto/shared/finance';
import { compileCancelSaleLedger, compileSaleLedger, type LedgerLineItem } from '@marwinto/shared/ledger';
import { lineAmount, safeSubtract, sumLineAmounts } from '@marwinto/shared/money';
import { DEFAULT_RETAIL_POINTS_RULES } from '@marwinto/shared/tenant';
import type { Business, ShopEvent } from './business.ts';
import { itemsToSell, pickStock } from './lines.ts';
import type { Customer } from './partners.ts';
import { SALE_REMARKS } from './words.ts';

/**
 * The repeated entry gives wechat half of the draws at the counter, and two in five on account,
 * where a fifth method joins.
 */
export const COUNTER_METHODS = ['wechat', 'wechat', 'alipay', 'cash'] as const;

interface Settlement {
  readonly paymentMethod: string;
  readonly discountAmount: number;
  readonly paidAmount: number;
  /**
   * Absent where no points are redeemed, which the ledger compiler sees as a missing property.
   */
  readonly requestedPointsUsed?: number;
}

export function sell(business: Business): ShopEvent | undefined {
  const { random, write, books, isRetail } = business;
  const shopId = business.pickShop();
  const customer = pickCustomer(business);
  const skus = isRetail
    ? pickStock(business, shopId, [1, 3], [1, 2])
    : pickStock(business, shopId, [1, 4], [1, 6]);
  // Without stock there is no sale, and no bill has been opened yet.
  if (skus.length === 0) return undefined;

  const items = itemsToSell(business, shopId, skus, isRetail ? [1, 2] : [1, 6]);
  const bill = business.bill('SO', shopId);
  const settlement = isRetail
    ? settleAtOnce(business, shopId, customer, items)
    : settleOnAccount(business, customer, items);
  const remark = random.chance(0.1) ? random.pick(SALE_REMARKS) : undefined;
  // Both asset balances are those from before this sale, since nothing of it has been booked at
  // this point.
  const ledger = compileSaleLedger({
    ...bill,
    ...settlement,
    customerId: customer.id,
    customerName: customer.name,
    walkIn: customer.isWalkIn,
    remark,
    items,
    retailEnabled: isRetail,
    storedValueBalance: books.assetBalance('stored_value', shopId, customer.id),
    effectivePointsEnabled: isRetail,
    pointsSettings: DEFAULT_RETAIL_POINTS_RULES,
    availablePointsBefore: books.assetBalance('points', shopId, customer.id),
  });

  const { totals } = ledger;
  const { paymentMethod } = settlement;
  const { header, lines, rows } = saleRows(write, bill, { customer, ledger, paymentMethod, remark });
  // Retail sales are entered too, although their settlement leaves nothing to pay.
  books.receivables.add(bill, {
    id: header.id,
    orderTable: 'sales_orders',
    partner: customer,
    finalAmount: totals.finalAmount,
    paidAmount: totals.paidAmount,
  });
  // Keeps the ids of the lines along with the order's, so that a later document can refer to the
  // very lines sold.
  business.remember({
    bill,
    rows,
    sale: {
      customer,
      isRetail,
      paymentMethod,
      orderId: header.id,
      totals,
      lines: lines.map(({ detail, columns }) => ({
        detail,
        id: columns.id,
        lineBusinessId: columns.line_business_id,
      })),
    },
    // Compiled only when called, from the original bill and the totals as booked; the cancellation
    // supplies who and when, and the bill the rows are written under.
    reverse: (cancellation) =>
      write.ledger(
        cancellation,
        compileCancelSaleLedger({
          ...bill,
          customerId: customer.id,
          customerName: customer.name,
          cancelledBy: cancellation.operatedBy,
          cancelledAt: cancellation.billDate,
          finalAmount: totals.finalAmount,
          embeddedPaidAmount: totals.paidAmount,
          paymentMethod,
          details: ledger.details,
        }),
      ),
  });
  return { kind: 'sale', rows };
}

/** Consumers often stay unknown, wholesale customers seldom do. */
function pickCustomer({ random, customers, isRetail }: Business): Customer {
  const [walkIn] = customers;
  // The walk-in customer has to come first in the list. It can also turn up in the second draw,
  // which prefers the first entries, so its real share lies above 0.4 or 0.1. An empty list makes
  // pickEarly throw.
  return walkIn && random.chance(isRetail ? 0.4 : 0.1) ? walkIn : random.pickEarly(customers);
}

/** A retail sale is paid in full, from stored value where there is enough, with points where they count. */
function settleAtOnce(
  { random, books }: Business,
  shopId: string,
  customer: Customer,
  items: readonly LedgerLineItem[],
): Settlement {
  const totalAmount = sumLineAmounts(items);
  // Walk-in customers have no points to spend, and about half of the others don't use theirs.
  const redeemable =
    customer.isWalkIn || random.chance(0.5)
      ? undefined
      : calculateMaxRedeemablePoints({
          postManualDiscountAmount: totalAmount,
          availablePoints: books.assetBalance('points', shopId, customer.id),
          rules: DEFAULT_RETAIL_POINTS_RULES,
        });
  // A total of 200 with at most 15 off through points leaves 185 to pay.
  const paidAmount = safeSubtract(totalAmount, redeemable?.maxDiscountAmount ?? 0);
  // Compared with the amount after points, and all or nothing: a balance that falls short is left
  // alone, one that matches exactly is used up.
  const paysFromStoredValue =
    !customer.isWalkIn && books.assetBalance('stored_value', shopId, customer.id) >= paidAmount;
  // The discount stays 0 because it stands for manual reductions; points travel separately as
  // requestedPointsUsed.
  return {
    paymentMethod: paysFromStoredValue ? 'balance' : random.pick(COUNTER_METHODS),
    discountAmount: 0,
    paidAmount,
    ...(redeemable && { requestedPointsUsed: redeemable.maxPoints }),
  };
}

/** Wholesale totals are often rounded down to tens, and paid in part or later. */
function settleOnAccount(
  { random }: Business,
  customer: Customer,
  items: readonly LedgerLineItem[],
): Settlement {
  const totalAmount = sumLineAmounts(items);
  const roundedDown = Math.floor(totalAmount / 10) * 10;
  // 1287.5 becomes 1280, with 7.5 as the discount. A total below 10 would round down to nothing
  // and is left as it is.
  const finalAmount = random.chance(0.3) && roundedDown > 0 ? roundedDown : totalAmount;
  // Of the known customers 60% pay in full, 12% pay between a tenth and nine tenths, and 28% pay
  // nothing yet.
  const paysInFull = customer.isWalkIn || random.chance(0.6);
  const paidShare = random.chance(0.3) ? random.between(1, 9) / 10 : 0;
  return {
    paymentMethod: random.pick([...COUNTER_METHODS, 'other']),
    discountAmount: safeSubtract(totalAmount, finalAmount),
    paidAmount: paysInFull ? finalAmount : lineAmount(finalAmount, paidShare),
  };
}
