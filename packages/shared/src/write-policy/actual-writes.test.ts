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
  const actual = resolveActualWrite(write, { stored: undefined, isOfNewPartner: false });
  expect(getSyncWriteRequiredPermissions(actual)).toEqual(permissions);
});

it.each([
  [{ isDeleted: false, code: 'A1~A' }, ['goods.product.edit', 'goods.purchase.create', 'sales.create']],
  [{ isDeleted: false, retailPrice: 1 }, ['goods.product.edit', 'goods.purchase.create']],
  [{ code: 'A1~A' }, ['goods.product.delete']],
])(
  'whoever takes goods back brings their deleted product back, and changes no more of it: %j',
  (change, permissions) => {
    const stored = { code: 'A1', retailPrice: 9, eventType: 'deleted', isDeleted: true };
    const record = { ...stored, eventType: 'updated', ...change };
    const write = { table: 'products', operation: 'update', record } as const;
    const actual = resolveActualWrite(write, { stored, isOfNewPartner: false });
    expect(getSyncWriteRequiredPermissions(actual)).toEqual(permissions);
  },
);
