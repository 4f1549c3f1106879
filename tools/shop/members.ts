/*
 * Makes the two events that add to what a retail customer holds in the shop: money paid in ahead,
 * and points given for free. Both need a customer with an account, so a walk-in or a business that
 * is not retail yields no event, and the caller tries another step.
 */
import { compilePointsAdjustLedger, compileTopUpLedger } from '@marwinto/shared/ledger';
import type { Business, ShopEvent } from './business.ts';
import { COUNTER_METHODS } from './sales.ts';
import { bookReceipt } from './settlements.ts';

const TOP_UPS = [200, 500, 1000, 2000] as const;

export function topUp(business: Business): ShopEvent | undefined {
  const { random } = business;
  const customer = random.pickEarly(business.customers);
  if (!business.isRetail || customer.isWalkIn) return undefined;

  const bill = business.bill('RC');
  const ledger = compileTopUpLedger({
    ...bill,
    customerId: customer.id,
    customerName: customer.name,
    paymentMethod: random.pick(COUNTER_METHODS),
    amount: random.pick(TOP_UPS),
    walkIn: false,
  });
  return { kind: 'topUp', rows: bookReceipt(business, bill, ledger) };
}

export function giveAwayPoints(business: Business): ShopEvent | undefined {
  const { random, write, books } = business;
  const customer = random.pickEarly(business.customers);
  if (!business.isRetail || customer.isWalkIn) return undefined;

  const bill = business.bill('PTS');
  // The gift is 10 to 100 points in tens: a draw of 3 gives 30. The balance is looked up in the
  // shop of the bill, because the bill was made without naming a shop.
  const ledger = compilePointsAdjustLedger({
    ...bill,
    customerId: customer.id,
    pointsEnabled: true,
    walkIn: false,
    delta: random.between(1, 10) * 10,
    currentBalance: books.assetBalance('points', bill.shopId, customer.id),
    reason: '生日赠送',
    referenceNo: bill.billNo,
    occurredAt: bill.billDate,
  });
  return { kind: 'pointsAdjustment', rows: write.ledger(bill, ledger) };
}
