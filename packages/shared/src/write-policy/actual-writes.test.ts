/*
 * Runs pushed rows through `resolveActualWrite` and then through
 * `getSyncWriteRequiredPermissions`, so that each case states which permissions the row needs in
 * the end. The expected lists are compared in order.
 */
import { expect, it } from 'vitest';
import { resolveActualWrite } from './actual-writes.ts';
import { CUSTOMER_CREATE_FLOW_RESTORE_ACTION } from './master-data-writes.ts';
import { getSyncWriteRequiredPermissions } from './sync-writes.ts';

// Purchases and manual payments are no causes of customer debt, so those rows are judged as
// opening balance adjustments and need `customer.edit`. The supplier's row keeps its cause.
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

// `A1~A` counts as the product's own code `A1` with letters added, so the row is judged as a SKU
// write. Another code or price leaves it a product write. The last case never clears `isDeleted`
// and is therefore judged as a deletion.
it.each([
  [{ isDeleted: false, code: 'A1~A' }, ['goods.product.edit', 'goods.purchase.create', 'sales.create']],
  [{ isDeleted: false, code: 'B1' }, ['goods.product.edit', 'goods.purchase.create']],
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

it.each([
  [{ phone: '13900000000' }, ['customer.create', 'sales.create', 'sales.return', 'customer.edit']],
  [{ creditLimit: 9 }, ['customer.edit']],
])(
  'whoever sells gives the walk-in customer his number, and changes him no more: %j',
  (change, permissions) => {
    // With the number already stored, the row doesn't bring it back, so its `syncWriteAction` is
    // dropped and only `customer.edit` remains.
    const isKnown = 'creditLimit' in change;
    const stored = { name: '散户', phone: isKnown ? '13900000000' : '1', isDeleted: false };
    const record = { ...stored, ...change, syncWriteAction: CUSTOMER_CREATE_FLOW_RESTORE_ACTION };
    const write = { table: 'customers', operation: 'update', record } as const;
    const actual = resolveActualWrite(write, { stored, isOfNewPartner: false });
    expect(getSyncWriteRequiredPermissions(actual)).toEqual(permissions);
  },
);
