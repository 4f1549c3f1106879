/*
 * Finds the permission that a user needs to store a row of the operation log. The action of the
 * row is looked up first; without an entry for it, the resource and the operation type decide. A
 * row that neither table covers gets NO_POLICY, so a new kind of log row needs an entry here
 * before it can be written.
 */
import { openingBalanceLogAction, openingBalancePermission } from '../finance/opening-balance.ts';
import { allow, NO_POLICY, readText, type SyncWrite, type SyncWriteDecision } from './decision.ts';
import {
  CUSTOMER_CREATE_PERMISSIONS,
  CUSTOMER_EDIT_PERMISSION,
  SUPPLIER_PERMISSION,
} from './master-data-writes.ts';

/**
 * One permission of a list is enough, as the permission check of a local write shows.
 */
const CHANGE_PRODUCT = ['goods.product.edit', 'goods.purchase.create', 'goods.product.disable'] as const;

/** A log row is written together with its change, so it needs no more than the change does. */
export const OPERATION_LOG_ACTION_PERMISSIONS: ReadonlyMap<string, string | readonly string[]> = new Map<
  string,
  string | readonly string[]
>([
  ['create_spu', 'goods.product.create'],
  ['create_product', 'goods.product.create'],
  ['update_spu', CHANGE_PRODUCT],
  ['update_product', CHANGE_PRODUCT],
  ['rename_product_code', CHANGE_PRODUCT],
  ['delete_spu', 'goods.product.delete'],
  ['delete_product', 'goods.product.delete'],
  ['create_customer', CUSTOMER_CREATE_PERMISSIONS],
  ['restore_customer_for_create', CUSTOMER_CREATE_PERMISSIONS],
  ['delete_customer', CUSTOMER_EDIT_PERMISSION],
  ['delete_supplier', SUPPLIER_PERMISSION],
  [openingBalanceLogAction('customer'), openingBalancePermission('customer')],
  [openingBalanceLogAction('supplier'), openingBalancePermission('supplier')],
]);

/** The permission by resource and operation type, for actions without an entry of their own. */
export const OPERATION_LOG_RESOURCE_PERMISSIONS: ReadonlyMap<string, ReadonlyMap<string, string>> = new Map([
  [
    'product',
    new Map([
      ['create', 'goods.product.create'],
      ['update', 'goods.product.edit'],
      ['delete', 'goods.product.delete'],
    ]),
  ],
  [
    'customers',
    new Map([
      ['create', 'customer.create'],
      ['update', CUSTOMER_EDIT_PERMISSION],
      ['delete', CUSTOMER_EDIT_PERMISSION],
    ]),
  ],
  [
    'suppliers',
    new Map([
      ['create', SUPPLIER_PERMISSION],
      ['update', SUPPLIER_PERMISSION],
      ['delete', SUPPLIER_PERMISSION],
    ]),
  ],
]);

export function resolveOperationLogPermission({ record }: SyncWrite): SyncWriteDecision {
  const action = readText(record, 'action') ?? '';
  const ofAction = OPERATION_LOG_ACTION_PERMISSIONS.get(action);
  // An entry for the action wins over the resource. A row with update_spu, product and update
  // accepts goods.purchase.create, which the resource table alone would not.
  if (ofAction !== undefined) return allow(ofAction, action);

  // The module is read only when there is no resourceType; a resourceType without an entry does
  // not lead to a second try with the module.
  const resource = readText(record, 'resourceType') ?? readText(record, 'module') ?? '';
  const operationType = readText(record, 'operationType') ?? '';
  // Both keys must match exactly. For example, customers with delete gives the permission to edit
  // customers, while an operation type outside the inner map gives undefined.
  const permission = OPERATION_LOG_RESOURCE_PERMISSIONS.get(resource)?.get(operationType);
  return permission === undefined ? NO_POLICY : allow(permission, permission);
}
