import { safeAdd, safeSubtract, toCents } from '../money/amount.ts';
import { yuanText } from '../money/display.ts';
import { formatSalesSettlementMethod, STORED_VALUE_METHOD } from '../retail/settlement.ts';
import type { VoidedMoney } from './voided-money.ts';

/** The money that was paid for a voided bill, with the partner it belongs to. */
export interface PaidBefore extends VoidedMoney {
  readonly partnerId: string | null;
}

interface Payer {
  readonly partnerId: string | undefined;
  readonly paymentMethod: string;
}

/** The payment of a bill, as it is about to be booked. */
interface Payment extends Payer {
  readonly amount: number;
  readonly paid: number;
}

export interface ReopenedPayment {
  /** The amount to pay now, negative when money goes back; `nowLabel` says which. */
  readonly now: number;
  readonly nowLabel: string;
  readonly unpaid: number;
}

/** The money of a voided bill pays for the one in its place: only the difference changes hands. */
export function compareReopenedPayment(money: PaidBefore, payment: Payment): ReopenedPayment {
  const { partnerId, amount, paid } = payment;
  const now = safeSubtract(paid, isTakenOver(money, payment) ? paidAtOnce(money) : 0);
  // Money that came for the voided bill later is the partner's credit, and only pays bills of the same partner.
  const later = partnerId === money.partnerId ? paidLater(money) : 0;
  const [more, back] = money.partnerType === 'customer' ? ['再收', '退还'] : ['再付', '收回'];
  return {
    now,
    nowLabel: now < 0 ? back : more,
    unpaid: Math.max(0, safeSubtract(amount, safeAdd(paid, later))),
  };
}

/** A payment that was taken over from the voided bill pays no more than the new one costs. */
export function limitReopenedPayment(money: VoidedMoney | null, entered: number, amount: number): number {
  return money && entered === paidAtOnce(money) ? Math.min(entered, amount) : entered;
}

/** Tells what happens to the money already paid when the payment method or the partner changes. */
export function describeMethodChange(money: PaidBefore | null, payer: Payer): string {
  if (!money || toCents(paidAtOnce(money)) === 0) return '';
  const before = money.atOnce.paymentMethod;
  const isKept = isTakenOver(money, payer);
  if (isKept && before === payer.paymentMethod) return '';
  const sum = `原单的 ${yuanText(paidAtOnce(money))}`;
  if (before === STORED_VALUE_METHOD) return `${sum} 已退回储值`;
  const [was, is] = [before, payer.paymentMethod].map(formatSalesSettlementMethod);
  return isKept ? `${sum} 由${was}改记${is}` : `${sum}（${was}）要退给顾客`;
}

/** The void returned stored value to its owner's account, so only the same owner's stored value can pay again. */
function isTakenOver(money: PaidBefore, { partnerId, paymentMethod }: Payer): boolean {
  if (money.atOnce.paymentMethod !== STORED_VALUE_METHOD) return paymentMethod !== STORED_VALUE_METHOD;
  return paymentMethod === STORED_VALUE_METHOD && partnerId === money.partnerId;
}

const paidAtOnce = ({ atOnce }: VoidedMoney): number => Math.abs(atOnce.amount);

const paidLater = ({ later }: VoidedMoney): number => Math.abs(safeAdd(...later.map(({ amount }) => amount)));
