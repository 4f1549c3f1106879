/*
 * Checks the push guards for permission, tenant and shop by changing one valid push a little at a
 * time. Each test builds a local guard helper that spreads the changes over its base push, so a
 * case shows just what differs from it. Expected refusals list code, field and message, which also
 * pins the order in which the guards make their checks.
 */
import { expect, it } from 'vitest';
import {
  evaluateDocumentShopPushGuard,
  evaluateShopPushGuard,
  evaluateSyncWritePermissionGuard,
  evaluateTenantPushGuard,
  type SyncGuardResult,
} from './push-guards.ts';
import { CUSTOMER, movementOf, newId, OTHER_SHOP, SHOP, TENANT, USER, versionOf } from './testing/rows.ts';

const outcome = (result: SyncGuardResult) => (result.ok ? 'ok' : [result.code, result.field, result.message]);

it('permission and principal', () => {
  const push = {
    table: 'sales_orders',
    operation: 'create',
    permissions: ['sales.create'],
    userId: USER,
  } as const;
  const guard = (changes: object) => outcome(evaluateSyncWritePermissionGuard({ ...push, ...changes }));
  // The user id is found under its column name and with spaces around it, and the number in userId
  // doesn't count as another user.
  expect(guard({ record: { operated_by: ` ${USER} `, userId: 5 } })).toBe('ok');
  expect(guard({ record: { operatedBy: CUSTOMER } })).toEqual([
    'PERMISSION_DENIED',
    'operatedBy',
    'Permission denied for sales_orders: operatedBy must match authenticated user',
  ]);
  // Both the permission and the principal are wrong here. The missing field shows that the
  // permission is judged first.
  expect(guard({ record: { operatedBy: CUSTOMER }, permissions: [] })).toEqual([
    'PERMISSION_DENIED',
    undefined,
    'Permission denied for sales_orders: requires ["sales.create"]',
  ]);
  expect(guard({ operation: 'delete' })).toEqual([
    'PERMISSION_DENIED',
    undefined,
    'Push denied for sales_orders: no_policy',
  ]);
  // A delete by id has no record, so there is no principal to compare.
  expect(guard({ table: 'colors', operation: 'delete', permissions: ['goods.spec_master.delete'] })).toBe(
    'ok',
  );
});

// The permission in each row isn't enough once event_type or is_deleted has been understood, so
// these cases fail if column names stop being translated for the policy.
it.each([
  ['purchase_orders', { event_type: 'cancelled' }, 'goods.purchase.create'],
  ['colors', { is_deleted: true }, 'goods.spec_master.edit'],
])('%s in column names %j takes more than %s', (table, record, permission) => {
  const push = { table, operation: 'update', record, userId: USER } as const;
  expect(evaluateSyncWritePermissionGuard({ ...push, permissions: [permission] }).ok).toBe(false);
  // The wildcard passes, which proves that the refusal above came from the permission and not from
  // a missing policy.
  expect(evaluateSyncWritePermissionGuard({ ...push, permissions: ['*'] }).ok).toBe(true);
});

it('tenant', () => {
  const guard = (changes: object) =>
    outcome(
      evaluateTenantPushGuard({
        table: 'colors',
        record: { tenantId: TENANT },
        tenantId: TENANT,
        ...changes,
      }),
    );
  const mismatch = (table: string, field: string) => [
    'TENANT_MISMATCH',
    field,
    `Tenant mismatch in ${table}`,
  ];
  expect(guard({})).toBe('ok');
  expect(guard({ record: { tenant_id: SHOP } })).toEqual(mismatch('colors', 'tenantId'));
  // The record names the right tenant, but the row that it would replace belongs to another.
  expect(guard({ existingRowTenantId: SHOP })).toEqual(mismatch('colors', 'tenantId'));
  expect(guard({ table: 'tenants', record: { id: SHOP } })).toEqual(mismatch('tenants', 'id'));
});

it('shop', () => {
  // A movement that brings stock into the other shop, pushed from SHOP.
  const arrival = movementOf('TR-1', {
    type: 'transfer_in',
    referenceType: 'inventory_transfer',
    shopId: OTHER_SHOP,
  });
  const guard = (changes: object) =>
    outcome(
      evaluateShopPushGuard({ table: 'stock_movements', record: arrival, requestShopId: SHOP, ...changes }),
    );
  expect(guard({ allowCrossShopTransfer: true })).toBe('ok');
  // The same movement without the caller's consent is an ordinary mismatch.
  expect(guard({})).toEqual(['SHOP_MISMATCH', 'shopId', 'Shop mismatch in stock_movements']);
  expect(guard({ record: {} })).toEqual(['SHOP_MISMATCH', 'shopId', 'Missing shopId in stock_movements']);
  expect(guard({ record: { shop_id: SHOP } })).toBe('ok');
  // This table isn't bound to a shop, so a missing shopId doesn't matter.
  expect(guard({ table: 'colors', record: {} })).toBe('ok');
});

it('shop of a document', () => {
  const check = versionOf('CHK-1', { shopId: OTHER_SHOP });
  const push = {
    table: 'inventory_checks',
    record: check,
    requestShopId: SHOP,
    hasBillNo: true,
    isDetailTable: false,
  };
  const guard = (changes: object) => outcome(evaluateDocumentShopPushGuard({ ...push, ...changes }));
  // Evidence that the push deletes a product and contains the check CHK-1, with full rights in
  // both shops.
  const deleteInduced = {
    batchEvidence: {
      softDeletedProductBusinessIds: new Set([newId()]),
      skuToProductBusinessId: new Map(),
      inventoryCheckBillNos: new Set(['CHK-1']),
    },
    permissionsByShop: { [SHOP]: ['*'], [OTHER_SHOP]: ['*'] },
  };
  expect(guard({})).toEqual(['SHOP_MISMATCH', 'shopId', 'Shop mismatch in inventory_checks']);
  expect(guard({ deleteInduced })).toBe('ok');
  // The refusal of the bypass comes through unchanged in place of the shop mismatch.
  expect(guard({ deleteInduced: { ...deleteInduced, permissionsByShop: {} } })).toEqual([
    'PERMISSION_DENIED',
    'shopId',
    'Permission denied for delete-induced zeroing: requires goods.product.delete on acting shop',
  ]);
  // A header may leave its shop out, but a detail row may not.
  expect(guard({ record: {} })).toBe('ok');
  expect(guard({ record: {}, isDetailTable: true })).toEqual([
    'SHOP_MISMATCH',
    'shopId',
    'Missing shopId in inventory_checks',
  ]);
  // Without a bill number the foreign shop isn't judged by this guard at all.
  expect(guard({ hasBillNo: false })).toBe('ok');
});
