/*
 * Checks that the search names a frozen field that a payment would change, and that other
 * spellings of the same value do not count as a change.
 */
import { expect, it } from 'vitest';
import { findPaymentAllocationFrozenFieldChange } from './payment-fields.ts';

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
  // Fields missing from the incoming row are not changes, and paidAmount and remark may differ.
  expect(changeOf({ paidAmount: 100, remark: '付清' })).toBeUndefined();
  // The head has no customerName, so a blank one counts as equal to a missing one.
  expect(
    changeOf({ ...head, totalAmount: '128.50', billDate: '2024-05-01T10:00:00Z', customerName: ' ' }),
  ).toBeUndefined();
  expect(
    changeOf({ totalAmount: { toNumber: () => 128.5 }, billDate: new Date(head.billDate) }),
  ).toBeUndefined();
  expect(changeOf({ totalAmount: '128.51' })).toBe('totalAmount');
  expect(changeOf({ isDeleted: true })).toBe('isDeleted');
  expect(changeOf({ customerName: '散客' })).toBe('customerName');
  // Both fields differ, and billNo is reported although customerId is written first.
  expect(changeOf({ customerId: 'c2', billNo: 'SO-2' })).toBe('billNo');
});
