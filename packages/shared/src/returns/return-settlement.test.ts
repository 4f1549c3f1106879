import { expect, it } from 'vitest';
import { type ReturnedGoods, settleReturn } from './return-settlement.ts';

const WHOLESALE = { retailEnabled: false, retailEverEnabled: false, walkIn: false, owed: 0 };
const RETAIL = { ...WHOLESALE, retailEnabled: true, retailEverEnabled: true };
const ONCE_RETAIL = { ...WHOLESALE, retailEverEnabled: true };
const PAID = { method: 'wechat', unpaid: 0, received: 100 };
const PAID_LATER = { unpaid: 0, received: 100 };
const HALF_PAID = { unpaid: 50, received: 50 };

/** Goods for 100 come back. */
it.each<[string, Omit<ReturnedGoods, 'netAmount'>, number, string]>([
  ['by somebody who owes nothing', WHOLESALE, -100, 'cash'],
  ['by somebody whose money the shop holds', { ...WHOLESALE, owed: -500 }, -100, 'cash'],
  ['by somebody who owes a part', { ...WHOLESALE, owed: 69.5 }, -30.5, 'cash'],
  ['by somebody who owes more', { ...WHOLESALE, owed: 300 }, 0, 'cash'],
  ['of a paid sale', { ...WHOLESALE, sale: PAID }, -100, 'cash'],
  ['of a paid sale, when he owes for another', { ...WHOLESALE, owed: 69.5, sale: PAID }, -30.5, 'cash'],
  ['of a half paid sale', { ...WHOLESALE, owed: 50, sale: HALF_PAID }, -50, 'cash'],
  ['of a half paid sale, when his deposit covers it', { ...WHOLESALE, sale: HALF_PAID }, -50, 'cash'],
  ['of a sale that other goods have paid', { ...WHOLESALE, sale: { unpaid: 0, received: 20 } }, -20, 'cash'],
  ['by a walk-in, whatever others left open', { ...WHOLESALE, walkIn: true, owed: 9 }, -100, 'cash'],
  ['as they were paid, once retail was on', { ...ONCE_RETAIL, sale: PAID }, -100, 'wechat'],
  ['so too, less what he owes', { ...ONCE_RETAIL, owed: 69.5, sale: PAID }, -30.5, 'wechat'],
  [
    'into stored value that has paid them',
    { ...ONCE_RETAIL, owed: 9, sale: { ...PAID, method: 'balance' } },
    -100,
    'balance',
  ],
  ['as they were paid, while debts rest', { ...RETAIL, owed: 69.5, sale: PAID }, -100, 'wechat'],
  ['into stored value, of any sale', RETAIL, -100, 'balance'],
  ['into stored value, paid later', { ...RETAIL, owed: 69.5, sale: PAID_LATER }, -100, 'balance'],
])('goods come back %s', (_, account, paidAmount, paymentMethod) => {
  const refund = settleReturn({ ...account, netAmount: -100 });
  expect(refund).toEqual({ ok: true, paidAmount, paymentMethod });
});

it.each<[string, Omit<ReturnedGoods, 'netAmount'>, string]>([
  ['that nobody has paid for, into stored value', { ...RETAIL, owed: 69.5 }, '客户还有欠款'],
  ['of a half paid sale, into stored value', { ...RETAIL, owed: 50, sale: HALF_PAID }, '原单尚未付清'],
  ['of a walk-in, into stored value', { ...RETAIL, walkIn: true }, '散户退款需要可核实的原单'],
  ['of a half paid sale of a walk-in', { ...WHOLESALE, walkIn: true, sale: HALF_PAID }, '散户的原单尚未付清'],
])('no goods come back %s', (_, account, message) => {
  expect(settleReturn({ ...account, netAmount: -100 })).toMatchObject({
    message: expect.stringContaining(message),
  });
  expect(settleReturn({ ...account, netAmount: 0 })).toMatchObject({ paidAmount: 0 });
});
