import {
  compileCancelReceiptLedger,
  compilePointsAdjustLedger,
  compileTopUpLedger,
} from '@marwinto/shared/ledger';
import { STORED_VALUE_TOP_UP } from '@marwinto/shared/retail';
import type { Business, ShopEvent } from './business.ts';
import { COUNTER_METHODS } from './sales.ts';

const TOP_UPS = [200, 500, 1000, 2000] as const;

export function topUp(business: Business): ShopEvent | undefined {
  const { random, write, books } = business;
  const customer = random.pickEarly(business.customers);
  if (!business.isRetail || customer.isWalkIn) return undefined;

  const bill = business.bill('RC');
  const payment = {
    customerId: customer.id,
    customerName: customer.name,
    paymentMethod: random.pick(COUNTER_METHODS),
    amount: random.pick(TOP_UPS),
  };
  const rows = write.ledger(bill, compileTopUpLedger({ ...bill, ...payment, walkIn: false }));
  business.remember({
    bill,
    rows,
    reverse: (cancellation) =>
      write.ledger(
        cancellation,
        compileCancelReceiptLedger({
          ...cancellation,
          ...payment,
          sourceBillNo: bill.billNo,
          receiptKind: STORED_VALUE_TOP_UP,
          storedValueBalance: books.assetBalance('stored_value', bill.shopId, customer.id),
          deallocations: [],
        }),
      ),
  });
  return { kind: 'topUp', rows };
}

export function giveAwayPoints(business: Business): ShopEvent | undefined {
  const { random, write, books } = business;
  const customer = random.pickEarly(business.customers);
  if (!business.isRetail || customer.isWalkIn) return undefined;

  const bill = business.bill('PTS');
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
