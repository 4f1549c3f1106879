import { describe, expect, it } from 'vitest';
import { compareReopenedPayment, describeMethodChange, limitReopenedPayment } from './reopened-money.ts';
import { toVoidedMoney } from './voided-money.ts';

const before = (...money: Parameters<typeof toVoidedMoney>) => ({
  ...toVoidedMoney(...money),
  partnerId: 'chen',
});

const PAID = before('customer', 204, 204, 'wechat');
const PAID_LATER = before('customer', 50, 200, 'cash');
const STORED = before('customer', 204, 204, 'balance');
const BOUGHT = before('supplier', -500, -500, 'cash');

describe('a bill in place of a paid one', () => {
  it.each([
    ['dearer', PAID, [264, 264, 'wechat'], { now: 60, nowLabel: '再收', unpaid: 0 }],
    ['cheaper', PAID, [136, 136, 'wechat'], { now: -68, nowLabel: '退还', unpaid: 0 }],
    ['with its rest on credit', PAID, [264, 204, 'wechat'], { now: 0, unpaid: 60 }],
    ['that a receipt has paid', PAID_LATER, [264, 50, 'cash'], { now: 0, unpaid: 64 }],
    ['of somebody else', PAID_LATER, [264, 50, 'cash', 'wang'], { now: 0, unpaid: 214 }],
    ['that owes nothing more', PAID_LATER, [120, 50, 'cash'], { now: 0, unpaid: 0 }],
    ['from stored value once more', STORED, [264, 264, 'balance'], { now: 60, unpaid: 0 }],
    [
      'from the stored value of somebody else',
      STORED,
      [264, 264, 'balance', 'wang'],
      { now: 264, unpaid: 0 },
    ],
    ['no longer from stored value', STORED, [264, 264, 'cash'], { now: 264, unpaid: 0 }],
    ['of a supplier', BOUGHT, [450, 450, 'cash'], { now: -50, nowLabel: '收回', unpaid: 0 }],
  ] as const)('%s', (_, money, [amount, paid, paymentMethod, partnerId = 'chen'], expected) => {
    expect(compareReopenedPayment(money, { partnerId, amount, paid, paymentMethod })).toMatchObject(expected);
  });

  it('takes no more of a payment than it costs, whatever is typed', () => {
    expect([204, 150].map((entered) => limitReopenedPayment(PAID, entered, 136))).toEqual([136, 150]);
    expect(limitReopenedPayment(null, 204, 136)).toBe(204);
  });

  it('tells what becomes of the money before when it is paid in another way', () => {
    const told = [
      [PAID, 'wechat'],
      [PAID, 'cash'],
      [PAID, 'balance'],
      [STORED, 'balance'],
      [STORED, 'balance', 'wang'],
      [STORED, 'cash'],
      [before('customer', 0, 80, 'cash'), 'wechat'],
    ] as const;
    const tell = ([money, paymentMethod, partnerId]: (typeof told)[number]) =>
      describeMethodChange(money, { partnerId: partnerId ?? 'chen', paymentMethod });
    expect(told.map(tell)).toEqual([
      '',
      '原单的 ¥204.00 由微信改记现金',
      '原单的 ¥204.00（微信）要退给顾客',
      '',
      '原单的 ¥204.00 已退回储值',
      '原单的 ¥204.00 已退回储值',
      '',
    ]);
  });
});
