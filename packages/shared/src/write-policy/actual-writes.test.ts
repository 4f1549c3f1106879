import { expect, it } from 'vitest';
import { resolveActualWrite } from './actual-writes.ts';
import { getSyncWriteRequiredPermissions } from './sync-writes.ts';

it.each([
  ['customer', 'purchase', ['customer.edit']],
  ['customer', 'manual_payment', ['customer.edit']],
  ['customer', 'sales', ['sales.create']],
  ['supplier', 'purchase', ['goods.purchase.create']],
])('what a %s owes changes by a row of type %s with %j', (partnerType, referenceType, permissions) => {
  const record = { partnerType, referenceType };
  const write = { table: 'partner_ar_flows', operation: 'create', record } as const;
  const actual = resolveActualWrite(write, { stored: undefined, result: undefined, isOfNewPartner: false });
  expect(getSyncWriteRequiredPermissions(actual)).toEqual(permissions);
});
