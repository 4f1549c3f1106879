/**
 * Gives every listed operation two flags, which createOfflineWritePolicy reads before it issues a
 * permit. offlineAllowed counts when only sales may be written offline and the device is offline.
 * preWriteSync counts only after a connection check has found the device online, and only if a
 * hook is registered. Three shared constants hold the combinations in use, and the keys of the
 * table become the type of an operation.
 */
export interface OfflineWriteRule {
  /** May run while the server is out of reach, although only sales may. */
  readonly offlineAllowed: boolean;
  /** Synchronises first, so that it starts from what the other devices have done. */
  readonly preWriteSync: boolean;
}

/**
 * Offline the second flag has no effect, because the hook runs only while online.
 */
const COUNTER_SALE: OfflineWriteRule = { offlineAllowed: true, preWriteSync: true };
const ONLINE: OfflineWriteRule = { offlineAllowed: false, preWriteSync: true };
/**
 * For example, 'sales.draft.delete' is refused offline under the sales-only policy, but online it
 * gets its permit without waiting for the hook.
 */
const ONLINE_AT_ONCE: OfflineWriteRule = { offlineAllowed: false, preWriteSync: false };

/** The operations that a user can start. */
export const OFFLINE_WRITE_RULES = {
  'sales.order.create': COUNTER_SALE,
  'sales.order.cancel': ONLINE,
  'purchase.order.create': ONLINE,
  'purchase.order.cancel': ONLINE,
  'purchase.return.create': ONLINE,
  'purchase.return.cancel': ONLINE,
  'sales.exchange.create': ONLINE,
  'sales.exchange.cancel': ONLINE,
  'finance.receipt.create': ONLINE,
  'finance.receipt.allocate': ONLINE,
  'finance.receipt.cancel': ONLINE,
  'finance.payment.create': ONLINE,
  'finance.payment.allocate': ONLINE,
  'finance.payment.cancel': ONLINE,
  'finance.expense.create': ONLINE,
  'finance.expense.cancel': ONLINE,
  'finance.opening_balance.adjust': ONLINE,
  'inventory.check.create': ONLINE,
  'inventory.check.cancel': ONLINE,
  'inventory.transfer.create': ONLINE,
  'inventory.transfer.cancel': ONLINE,
  'inventory.adjustment.create': ONLINE,
  'product.create': ONLINE,
  'product.update': ONLINE,
  'product.delete': ONLINE,
  'customer.create': ONLINE,
  'customer.update': ONLINE,
  'customer.delete': ONLINE,
  'customer.points_adjust': ONLINE,
  'supplier.create': ONLINE,
  'supplier.update': ONLINE,
  'supplier.delete': ONLINE,
  'masterdata.create': ONLINE,
  'masterdata.update': ONLINE,
  'masterdata.delete': ONLINE,
  'warehouse.location.create': ONLINE,
  'warehouse.location.update': ONLINE,
  'warehouse.location.delete': ONLINE,
  'sales.draft.create': ONLINE,
  'sales.draft.delete': ONLINE_AT_ONCE,
  'sales.draft.restore': ONLINE_AT_ONCE,
  'sales.preorder.checkout': ONLINE,
  'sales.pickup.open': ONLINE_AT_ONCE,
  'sales.customer-order.list': ONLINE_AT_ONCE,
  'sales.customer-order.claim': ONLINE,
  'sales.customer-order.release': ONLINE,
  'sales.customer-order.dismiss': ONLINE,
} as const satisfies Readonly<Record<string, OfflineWriteRule>>;

/**
 * Derived from the table, so a new entry there extends this union by itself.
 */
export type OfflineWriteOperation = keyof typeof OFFLINE_WRITE_RULES;
