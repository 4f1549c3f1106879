import { expect, it } from 'vitest';
import {
  findPaymentAllocationFrozenFieldChange,
  requiresPaymentAllocationFieldScope,
} from './payment-fields.ts';

it.each([
  ['sales_orders', { eventType: 'modified', paidAmount: 1 }, ['sales.final_payment'], true],
  ['sales_orders', { eventType: '', status: 'modified', paidAmount: 1 }, [], true],
  ['sales_orders', { eventType: 'modified', paidAmount: 1 }, ['sales.create'], false],
  ['sales_orders', { eventType: 'modified', paidAmount: 1 }, ['*'], false],
  ['sales_orders', { eventType: 'modified' }, [], false],
  ['sales_orders', { eventType: 'cancelled', paidAmount: 1 }, [], false],
  ['purchase_returns', { eventType: 'modified', paidAmount: 1 }, [], false],
])('%s %o by %o is held to the payment: %s', (table, record, permissions, expected) => {
  expect(requiresPaymentAllocationFieldScope({ table, record, permissions })).toBe(expected);
});

it('finds what a payment may not change, however the values are written', () => {
  const head = {
    billNo: 'SO-1',
    customerId: 'c1',
    billDate: Date.parse('2024-05-01T10:00:00Z'),
    totalAmount: 128.5,
    isDeleted: false,
    paidAmount: 0,
  };
  const changeOf = (incoming: object) =>
    findPaymentAllocationFrozenFieldChange({ table: 'sales_orders', incoming: { ...incoming }, head });
  expect(changeOf({ paidAmount: 100, remark: '付清' })).toBeUndefined();
  expect(
    changeOf({ ...head, totalAmount: '128.50', billDate: '2024-05-01T10:00:00Z', customerName: ' ' }),
  ).toBeUndefined();
  expect(
    changeOf({ totalAmount: { toNumber: () => 128.5 }, billDate: new Date(head.billDate) }),
  ).toBeUndefined();
  expect(changeOf({ totalAmount: '128.51' })).toBe('totalAmount');
  expect(changeOf({ isDeleted: true })).toBe('isDeleted');
  expect(changeOf({ customerName: '散客' })).toBe('customerName');
  expect(changeOf({ customerId: 'c2', billNo: 'SO-2' })).toBe('billNo');
});
