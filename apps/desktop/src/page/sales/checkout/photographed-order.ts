import { type CartLines, mayGiveWay } from '../../bills/index.ts';
import type { Confirm } from '../../controls/index.ts';
import { REPLACE_BILL } from '../../photo-import/index.ts';
import type { SalesDesk } from '../desk/desk.ts';
import type { Checkout } from './checkout.ts';

/** Starts a bill with the lines of a photographed order. Answers whether they are on it. */
export async function fillCheckout(
  desk: SalesDesk,
  checkout: Checkout,
  lines: CartLines,
  confirm: Confirm | null,
): Promise<boolean> {
  desk.clearMessages();
  if (checkout.store.get().preorder) {
    desk.setError('请先完成或清空当前取单，再填入识别结果');
    return false;
  }
  if (!(await mayGiveWay(checkout, REPLACE_BILL, confirm))) return false;
  if (!(await checkout.clearCompletedAttemptForNewBill())) return false;
  const { customer, remark, paymentMethod } = checkout.store.get();
  checkout.open({ lines, customer, remark });
  checkout.change({ paymentMethod });
  // Lines without a price on the photo get the customer's usual price.
  checkout.bill.quoteLines('idle');
  return true;
}
