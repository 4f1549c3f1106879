/*
 * Picks the decision for a write to a product table from the operation and the record's event type
 * or status. The decisions are built once when the module loads, and the rules only choose among
 * them. Tables outside the map get NO_POLICY.
 */
import {
  allow,
  isDelete,
  NO_POLICY,
  type SyncWrite,
  type SyncWriteDecision,
  type SyncWriteRule,
} from './decision.ts';

/**
 * These are alternatives: the push guard is satisfied by any one permission of a decision.
 */
const EDIT = ['goods.product.edit', 'goods.purchase.create'] as const;
const CREATE_CHILD = ['goods.product.create', 'goods.purchase.create'] as const;

const HEAD_WRITES = {
  delete: allow('goods.product.delete', 'goods.product.delete'),
  create: allow('goods.product.create', 'goods.product.create'),
  disable: allow('goods.product.disable', 'goods.product.disable'),
  update: allow(EDIT, 'goods.product.update'),
};

function resolveProductHeadWritePermission(write: SyncWrite): SyncWriteDecision {
  // Deletion is tested first, so a row sent as a create or update but marked as deleted still
  // takes the delete permission.
  if (isProductDelete(write)) return HEAD_WRITES.delete;
  if (write.operation === 'create') return HEAD_WRITES.create;
  // The rule sees only the incoming record, so any update that carries status inactive takes the
  // disable permission, whatever else it changes. A product created inactive has already been
  // settled as a create.
  return write.record.status === 'inactive' ? HEAD_WRITES.disable : HEAD_WRITES.update;
}

const REMOVE_CHILD = allow([...EDIT, 'goods.product.delete'], 'goods.product_table.edit_or_delete');

/** Sellers complete the SKUs of the lines that they sell, but never link suppliers. */
function resolveProductChildWritePermission({ withSales }: { readonly withSales: boolean }): SyncWriteRule {
  const sellers = withSales ? ['sales.create'] : [];
  const create = allow([...CREATE_CHILD, ...sellers], 'goods.product_table.create');
  const update = allow([...EDIT, ...sellers], 'goods.product_table.update');
  return (write) => {
    // Archiving counts as removal for child rows but not for heads. The sales permission isn't in
    // REMOVE_CHILD, so sellers can't remove SKUs.
    if (isProductDelete(write) || write.record.eventType === 'archived') return REMOVE_CHILD;
    return write.operation === 'create' ? create : update;
  };
}

/** Rows may be judged before they are marked as deleted, so the event type counts too. */
function isProductDelete(write: SyncWrite): boolean {
  return isDelete(write) || write.record.eventType === 'deleted';
}

export const PRODUCT_WRITE_POLICIES: ReadonlyMap<string, SyncWriteRule> = new Map([
  ['products', resolveProductHeadWritePermission],
  ['product_skus', resolveProductChildWritePermission({ withSales: true })],
  ['product_suppliers', resolveProductChildWritePermission({ withSales: false })],
  ['product_sku_suppliers', resolveProductChildWritePermission({ withSales: false })],
]);

export function resolveProductWritePermission(write: SyncWrite): SyncWriteDecision {
  return PRODUCT_WRITE_POLICIES.get(write.table)?.(write) ?? NO_POLICY;
}
