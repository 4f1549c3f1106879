import {
  allow,
  isDelete,
  NO_POLICY,
  type SyncWrite,
  type SyncWriteDecision,
  type SyncWriteRule,
} from './decision.ts';

/** Marks a customer whom a create brought back or repaired, so that the update needs no right to edit customers. */
export const CUSTOMER_CREATE_FLOW_RESTORE_ACTION = 'customer_create_flow_restore';

/** A sale or an exchange creates the walk-in customer when the shop has none yet. */
export const CUSTOMER_CREATE_PERMISSIONS = ['customer.create', 'sales.create', 'sales.return'] as const;
export const CUSTOMER_EDIT_PERMISSION = 'customer.edit';
export const SUPPLIER_PERMISSION = 'goods.purchase.manage_supplier';

interface MasterDataWrites {
  readonly delete: SyncWriteDecision;
  readonly create: SyncWriteDecision;
  readonly update: SyncWriteDecision;
}

function ruleOf(writes: MasterDataWrites): SyncWriteRule {
  return (write) => {
    if (isDelete(write)) return writes.delete;
    return write.operation === 'create' ? writes.create : writes.update;
  };
}

/** Colours and sizes can be created while buying or selling, so these permissions are enough. */
export const resolveSpecMasterPermission = ruleOf({
  delete: allow('goods.spec_master.delete', 'goods.spec_master.delete'),
  create: allow(
    ['goods.spec_master.create', 'goods.purchase.create', 'sales.create'],
    'goods.spec_master.create_for_business',
  ),
  update: allow('goods.spec_master.edit', 'goods.spec_master.edit'),
});

export const resolveProductMasterPermission = ruleOf({
  delete: allow('goods.product.delete', 'goods.product.delete'),
  create: allow('goods.product.create', 'goods.product.create'),
  update: allow('goods.product.edit', 'goods.product.edit'),
});

/** A product gets, changes and loses its pack conversion while it is edited. */
const resolvePackConversionPermission = ruleOf({
  delete: allow(
    ['goods.product.edit', 'goods.purchase.create', 'goods.product.delete'],
    'goods.pack_conversion.delete',
  ),
  create: allow(
    ['goods.product.create', 'goods.product.edit', 'goods.purchase.create'],
    'goods.pack_conversion.create',
  ),
  update: allow(['goods.product.edit', 'goods.purchase.create'], 'goods.pack_conversion.update'),
});

const CREATE_CUSTOMER = allow(CUSTOMER_CREATE_PERMISSIONS, 'customer.create');
const EDIT_CUSTOMER = allow(CUSTOMER_EDIT_PERMISSION, 'customer.edit');
/** Every update of the walk-in customer carries the restore mark, so the right to edit customers is enough too. */
const RESTORE_CUSTOMER = allow([...CUSTOMER_CREATE_PERMISSIONS, CUSTOMER_EDIT_PERMISSION], 'customer.create');

function resolveCustomerPermission(write: SyncWrite): SyncWriteDecision {
  if (isDelete(write)) return EDIT_CUSTOMER;
  if (write.operation === 'create') return CREATE_CUSTOMER;
  const isRestored = write.record.syncWriteAction === CUSTOMER_CREATE_FLOW_RESTORE_ACTION;
  return isRestored ? RESTORE_CUSTOMER : EDIT_CUSTOMER;
}

/** A tag is defined as soon as a customer is given it. */
const resolveCustomerTagPermission = ruleOf({
  delete: EDIT_CUSTOMER,
  create: allow([CUSTOMER_EDIT_PERMISSION, ...CUSTOMER_CREATE_PERMISSIONS], 'customer_tags.create'),
  update: EDIT_CUSTOMER,
});

const EDIT_SUPPLIER = allow(SUPPLIER_PERMISSION, SUPPLIER_PERMISSION);

const MASTER_DATA_RULES: ReadonlyMap<string, SyncWriteRule> = new Map<string, SyncWriteRule>([
  ['colors', resolveSpecMasterPermission],
  ['sizes', resolveSpecMasterPermission],
  ['product_categories', resolveProductMasterPermission],
  ['brands', resolveProductMasterPermission],
  ['product_unit_conversions', resolvePackConversionPermission],
  ['customers', resolveCustomerPermission],
  ['customer_tags', resolveCustomerTagPermission],
  ['suppliers', () => EDIT_SUPPLIER],
]);

export function resolveMasterDataWritePermission(write: SyncWrite): SyncWriteDecision {
  return MASTER_DATA_RULES.get(write.table)?.(write) ?? NO_POLICY;
}
