import { expect, it } from 'vitest';
import { requiresPaymentAllocationFieldScope } from './payment-scope.ts';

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
