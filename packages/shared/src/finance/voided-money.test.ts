import { expect, it } from 'vitest';
import {
  describeReopenedMoney,
  describeVoidedMoney,
  toVoidedMoney,
  type VoidedMoney,
} from './voided-money.ts';

const SALE: VoidedMoney = {
  partnerType: 'customer',
  atOnce: { amount: 30, paymentMethod: 'cash' },
  later: [
    { billNo: 'R1', amount: 50, paymentMethod: 'wechat', fate: 'voided' },
    { billNo: 'R2', amount: 20, paymentMethod: 'cash', fate: 'voided' },
    { billNo: 'R3', amount: 7, paymentMethod: 'cash', fate: 'kept' },
    { billNo: 'R4', amount: 5, paymentMethod: 'cash', fate: 'failed' },
  ],
};

it.each([
  [
    SALE,
    '应退 ¥50.00（现金）、¥50.00（微信）。收款单 R1、R2 一并作废。收款单 R3 的 ¥7.00 留作客户预收款。' +
      '收款单 R4 的 ¥5.00 作废失败，暂时留作客户预收款，请单独作废。',
    '原单已收 ¥112.00，重开后接着算。',
  ],
  [
    toVoidedMoney('supplier', -20_000, -42_000, 'other'),
    '应收回 ¥20,000.00（其他）。后来结的 ¥22,000.00 留作预付款。',
    '原单已付 ¥42,000.00，重开后接着算。',
  ],
  [toVoidedMoney('customer', 0, 0, 'cash'), '', ''],
  [null, '', ''],
])('a void tells who gets what back, and what becomes of the rest: %#', (money, voided, reopened) => {
  expect([describeVoidedMoney(money), describeReopenedMoney(money)]).toEqual([voided, reopened]);
});
