import { type Refusal, refuse } from '../errors/refusal.ts';
import { DEFAULT_PAYMENT_METHOD } from '../finance/checkout-methods.ts';
import { toCents } from '../money/amount.ts';
import { normalizeZero } from '../money/decimal.ts';
import { STORED_VALUE_METHOD } from '../retail/settlement.ts';
import {
  evaluateRetailReturnRefundMethod,
  refundAfterDebt,
  shouldEnforceRetailReturnRefundPolicy,
} from './return-refund.ts';

/** The sale that returned goods come from. */
export interface ReturnedSaleAccount {
  /** The payment method, when the sale was paid in full at once. */
  readonly method?: string | undefined;
  /** The unpaid amount of the sale and of the exchanges made on it. */
  readonly unpaid: number;
  /** The money received for the sale and not yet refunded. */
  readonly received: number;
}

export interface ReturnedGoods {
  /** The price of the outgoing goods less that of the returned ones: negative when the shop owes the difference. */
  readonly netAmount: number;
  readonly retailEnabled: boolean;
  readonly retailEverEnabled: boolean;
  readonly walkIn: boolean;
  /** The customer's whole debt to the shop. */
  readonly owed: number;
  /** Absent when the original sale is unknown. */
  readonly sale?: ReturnedSaleAccount | undefined;
}

export interface ReturnRefund {
  readonly ok: true;
  /** Negative: the shop pays out. What it doesn't pay out settles what the customer owes. */
  readonly paidAmount: number;
  readonly paymentMethod: string;
}

/** The money for goods that come back: they first pay what the customer owes. */
export function settleReturn(goods: ReturnedGoods): ReturnRefund | Refusal {
  const { netAmount, walkIn, sale } = goods;
  if (toCents(netAmount) >= 0) return refundBy(DEFAULT_PAYMENT_METHOD, 0);

  // All walk-ins share one account, and none of them owes what is on it.
  const owed = walkIn ? 0 : goods.owed;
  const originalOrderMethod = sale?.method;
  if (shouldEnforceRetailReturnRefundPolicy({ ...goods, originalOrderMethod })) {
    const paymentMethod = originalOrderMethod || STORED_VALUE_METHOD;
    const refund = { ...goods, owed, unpaidOfSale: sale?.unpaid, originalOrderMethod, paymentMethod };
    const paidAmount = refundAfterDebt(refund);
    const verdict = evaluateRetailReturnRefundMethod({ ...refund, paidAmount });
    return verdict.ok ? refundBy(paymentMethod, paidAmount) : verdict;
  }
  const due = refundAfterDebt({ ...goods, owed: Math.max(owed, sale?.unpaid ?? 0) });
  const paidAmount = sale ? Math.max(due, -Math.max(0, sale.received)) : due;
  // A walk-in customer can't be found later to settle the rest.
  if (walkIn && paidAmount > netAmount) return refuse('散户的原单尚未付清，不能退货，请作废原单');
  return refundBy(DEFAULT_PAYMENT_METHOD, paidAmount);
}

function refundBy(paymentMethod: string, paidAmount: number): ReturnRefund {
  return { ok: true, paidAmount: normalizeZero(paidAmount), paymentMethod };
}
