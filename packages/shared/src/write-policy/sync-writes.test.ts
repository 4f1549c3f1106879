/*
 * Pins which permissions a synchronised write needs, from three sides. Tables of single writes fix
 * the exact decision, allowed or denied with its reason. A sweep over the manifest then makes sure
 * that each writable table has a rule at all. Last, whole commands are replayed row by row with
 * only the permission that starts them, so that a change to one table's rule shows up in the
 * commands that write to it.
 */
import { describe, expect, it } from 'vitest';
import type { SyncRecord } from '../sync/payload.ts';
import { SYNC_MANIFEST } from '../tables/manifest-entries.ts';
import type { SyncWriteOperation } from './decision.ts';
import { CUSTOMER_CREATE_FLOW_RESTORE_ACTION } from './master-data-writes.ts';
import {
  canPerformSyncWrite,
  getSyncWriteRequiredPermissions,
  resolveSyncTableAccess,
  resolveSyncWritePermission,
} from './sync-writes.ts';

/**
 * On a customer update this marker changes the outcome: without it only customer.edit will do,
 * with it the permissions for creating customers and for sales are accepted too.
 */
const RESTORE = { syncWriteAction: CUSTOMER_CREATE_FLOW_RESTORE_ACTION };

describe('who may write a row', () => {
  // The columns are table, operation, record, business action and the permissions, of which one is
  // enough. Neighbouring cases show what tips a decision: a 'modified' sales order counts as a
  // payment allocation with `paidAmount` 5 and as a plain create without it; an empty `eventType`
  // leaves the choice to the status 'cancelled'; a product that is both deleted and inactive needs
  // the permission to delete, not the one to disable.
  it.each<[string, SyncWriteOperation, SyncRecord, string, string[]]>([
    ['sales_orders', 'create', { eventType: 'created' }, 'sales_orders.create', ['sales.create']],
    ['sales_order_details', 'create', { eventType: 'created' }, 'sales_orders.create', ['sales.create']],
    [
      'sales_orders',
      'create',
      { eventType: 'modified', paidAmount: 5 },
      'sales_orders.payment_allocation',
      ['sales.create', 'sales.final_payment', 'sales.return'],
    ],
    ['sales_orders', 'create', { eventType: 'modified' }, 'sales_orders.create', ['sales.create']],
    [
      'purchase_orders',
      'create',
      { eventType: '', status: 'cancelled' },
      'purchase_orders.cancelled',
      ['goods.purchase.void'],
    ],
    ['products', 'update', { status: 'inactive' }, 'goods.product.disable', ['goods.product.disable']],
    [
      'products',
      'update',
      { status: 'active' },
      'goods.product.update',
      ['goods.product.edit', 'goods.purchase.create'],
    ],
    [
      'products',
      'update',
      { eventType: 'deleted', isDeleted: true, status: 'inactive' },
      'goods.product.delete',
      ['goods.product.delete'],
    ],
    [
      'product_skus',
      'create',
      {},
      'goods.product_table.create',
      ['goods.product.create', 'goods.purchase.create', 'sales.create'],
    ],
    [
      'product_suppliers',
      'update',
      { eventType: 'archived' },
      'goods.product_table.edit_or_delete',
      ['goods.product.edit', 'goods.purchase.create', 'goods.product.delete'],
    ],
    [
      'colors',
      'create',
      {},
      'goods.spec_master.create_for_business',
      ['goods.spec_master.create', 'goods.purchase.create', 'sales.create'],
    ],
    ['colors', 'update', {}, 'goods.spec_master.edit', ['goods.spec_master.edit']],
    ['customers', 'update', {}, 'customer.edit', ['customer.edit']],
    [
      'customers',
      'update',
      RESTORE,
      'customer.create',
      ['customer.create', 'sales.create', 'sales.return', 'customer.edit'],
    ],
    [
      'receipts',
      'create',
      { receiptKind: 'stored_value_top_up', referenceType: 'manual_receipt_cancellation' },
      'stored_value_top_up.manual_receipt_cancellation',
      ['customer.recharge'],
    ],
    ['receipts', 'create', {}, 'sales.final_payment', ['sales.final_payment']],
    [
      'receipts',
      'create',
      { referenceType: 'auto_receipt_cancellation' },
      'auto_receipt_cancellation',
      ['sales.final_payment'],
    ],
    [
      'stock_movements',
      'create',
      { referenceType: 'purchase_cancellation' },
      'purchase_cancellation',
      ['goods.purchase.void'],
    ],
    ['expenses', 'create', {}, 'sales.expense', ['sales.expense']],
    [
      'partner_ar_flows',
      'create',
      { referenceType: 'opening_balance_correction', partnerType: 'supplier' },
      'opening_balance.adjustment',
      ['goods.purchase.manage_supplier'],
    ],
    [
      'partner_ar_flows',
      'create',
      { referenceType: 'adjustment', partnerType: 'customer' },
      'opening_balance.adjustment',
      ['customer.edit', 'customer.create'],
    ],
    [
      'customer_asset_flows',
      'create',
      { assetType: 'points', flowType: 'adjust', referenceType: 'points_manual_adjust' },
      'points.adjust.points_manual_adjust',
      ['customer.points_adjust'],
    ],
    [
      'settlement_allocations',
      'create',
      { orderTable: 'sales_exchanges' },
      'sales_exchanges.settlement_allocation',
      ['sales.return', 'sales.final_payment'],
    ],
    ['operation_logs', 'create', { action: 'delete_spu' }, 'delete_spu', ['goods.product.delete']],
    [
      'operation_logs',
      'create',
      { action: 'tidy', module: 'product', operationType: 'update' },
      'goods.product.edit',
      ['goods.product.edit'],
    ],
  ])('%s %s %o', (table, operation, record, businessAction, requiredPermissions) => {
    // Arrays are compared in order, so merely reordering a rule's permissions fails here.
    expect(resolveSyncWritePermission({ table, operation, record })).toEqual({
      allowed: true,
      businessAction,
      requiredPermissions,
    });
  });

  // The reasons arise at different stages: 'push_denied' and 'unknown_table' before a rule is
  // asked, 'no_policy' from the rule itself. Plain objects inherit a key named 'constructor', so
  // it stands in both as a table and as a reference type: a lookup that accepted inherited keys
  // would find something there. An opening balance correction is refused here because it lacks the
  // `partnerType` that its allowed counterpart above has.
  it.each<[string, SyncWriteOperation, SyncRecord, string]>([
    ['shops', 'update', {}, 'push_denied'],
    ['drafts', 'create', {}, 'unknown_table'],
    ['constructor', 'create', {}, 'unknown_table'],
    ['sales_order_details', 'delete', {}, 'no_policy'],
    ['partner_ar_flows', 'create', { referenceType: 'opening_balance_correction' }, 'no_policy'],
    ['partner_ar_flows', 'create', { referenceType: 'constructor' }, 'no_policy'],
    [
      'customer_asset_flows',
      'create',
      { assetType: 'coupon', flowType: 'grant', referenceType: 'sales' },
      'no_policy',
    ],
    ['settlement_allocations', 'create', { orderTable: 'purchase_returns' }, 'no_policy'],
    ['operation_logs', 'create', { action: 'tidy', module: 'product' }, 'no_policy'],
  ])('nobody: %s %s %o', (table, operation, record, denyReason) => {
    const request = { table, operation, record };
    expect(resolveSyncWritePermission(request)).toEqual({
      allowed: false,
      requiredPermissions: [],
      denyReason,
    });
    // A denied write yields an empty list, the same as a write that needs nothing would, so this
    // list alone doesn't tell that a write is allowed.
    expect(getSyncWriteRequiredPermissions(request)).toEqual([]);
    // Even the wildcard permission gets nowhere, since there is no required permission for it to
    // match.
    expect(canPerformSyncWrite(['*'], request)).toBe(false);
  });

  it('every table that users write has a rule', () => {
    // Taken from the manifest, not from a list kept here, so a newly added table is covered
    // without touching this test. Tables closed to pushes drop out, as they are refused on
    // purpose.
    const writable = Object.keys(SYNC_MANIFEST).filter((table) => resolveSyncTableAccess(table).writable);
    // One record serves all tables, so it carries together the fields by which different rules
    // choose: `action` for operation logs, `orderTable` for settlement allocations,
    // `referenceType` for flows and movements. A rule that starts to depend on a further field
    // needs a value for it here, or its table turns up as refused.
    const record = { action: 'create_spu', orderTable: 'sales_orders', referenceType: 'sales' };
    const asset = { assetType: 'points', flowType: 'grant' };
    // With the wildcard a refusal can't come from a lacking permission, only from a lacking rule.
    // The operation is left out, so creation is what gets judged.
    const refused = writable.filter(
      (table) => !canPerformSyncWrite(['*'], { table, record: { ...record, ...asset } }),
    );
    // Comparing the list, not its length, makes a failure name the tables.
    expect(refused).toEqual([]);
  });
});

/** The rows that a command writes, by the right that lets a user start it. */
const COMMANDS: readonly [string, string, readonly [string, SyncRecord][]][] = [
  [
    'a sale',
    'sales.create',
    [
      ['sales_orders', { eventType: 'created' }],
      ['sales_order_details', { eventType: 'created' }],
      ['stock_movements', { referenceType: 'sale' }],
      ['receipts', { referenceType: 'sales' }],
      ['partner_ar_flows', { referenceType: 'sales' }],
      ['customer_asset_flows', { assetType: 'points', flowType: 'grant', referenceType: 'sales' }],
      ['customers', {}],
      ['operation_logs', { action: 'create_customer' }],
      ['customer_tags', {}],
      ['product_skus', { eventType: 'created' }],
      ['colors', {}],
    ],
  ],
  [
    'the void of a sale',
    'sales.create',
    [
      ['sales_orders', { eventType: 'cancelled' }],
      ['stock_movements', { referenceType: 'sales_cancellation' }],
      ['receipts', { referenceType: 'sales_cancellation' }],
      ['settlement_allocations', { orderTable: 'sales_orders' }],
    ],
  ],
  [
    'an exchange and its void',
    'sales.return',
    [
      ['sales_exchanges', { eventType: 'created' }],
      ['stock_movements', { referenceType: 'sales_exchange_in' }],
      ['receipts', { referenceType: 'sales_exchange_out' }],
      ['settlement_allocations', { orderTable: 'sales_orders' }],
      ['sales_orders', { eventType: 'modified', paidAmount: 1 }],
      ['sales_exchange_out_details', { eventType: 'cancelled' }],
      ['stock_movements', { referenceType: 'sales_exchange_out_cancel' }],
    ],
  ],
  [
    'a receipt and its void',
    'sales.final_payment',
    [
      ['receipts', { referenceType: 'manual_receipt' }],
      ['partner_ar_flows', { referenceType: 'manual_receipt_cancellation' }],
      ['settlement_allocations', { orderTable: 'sales_exchanges' }],
      ['sales_orders', { eventType: 'modified', paidAmount: 1 }],
    ],
  ],
  [
    'a purchase return, from either screen',
    'goods.purchase.void',
    [
      ['purchase_returns', { eventType: 'created' }],
      ['stock_movements', { referenceType: 'purchase_return' }],
      ['partner_ar_flows', { referenceType: 'purchase_return_cancellation' }],
      ['settlement_allocations', { orderTable: 'purchase_orders' }],
      ['payments', { referenceType: 'purchase_cancellation' }],
    ],
  ],
  [
    'the void of a transfer',
    'goods.inventory_transfer.void',
    [
      ['inventory_transfers', { status: 'cancelled' }],
      ['stock_movements', { referenceType: 'inventory_transfer_cancellation' }],
    ],
  ],
  [
    'a new customer with a balance',
    'customer.create',
    [
      ['customers', {}],
      ['partner_ar_flows', { referenceType: 'adjustment', referenceNo: 'OPEN', partnerType: 'customer' }],
    ],
  ],
  [
    'a new product',
    'goods.product.create',
    [
      ['products', { eventType: 'created' }],
      ['product_suppliers', { eventType: 'created' }],
      ['product_unit_conversions', {}],
      ['stock_movements', { referenceType: 'product_init' }],
      ['operation_logs', { action: 'create_product' }],
    ],
  ],
];

// A command writes to several tables, and a user may hold just the permission that starts it. If
// one row needed another permission, that user could start the command but not write all of it. A
// sale that brings a new colour passes, for example, because 'sales.create' is among the
// permissions accepted for creating colours.
it.each(COMMANDS)('whoever may write %s may write all its rows', (_, permission, rows) => {
  // The user holds exactly one permission. No operation is given, so even rows that a command
  // would update are judged as creations.
  const refused = rows.filter(([table, record]) => !canPerformSyncWrite([permission], { table, record }));
  expect(refused).toEqual([]);
});
