/*
 * Checks the manifest as a whole and the queries derived from it. Some tests walk over all tables
 * and hold them to general rules, such as headers before details; others pin exact lists, so a
 * change to an entry shows up here as a changed expectation. Bill numbers and reference families
 * come from the documents modules, which ties the manifest's prefixes and reference types to the
 * code that uses them.
 */
import { describe, expect, it } from 'vitest';
import {
  buildExpenseReverseBillNo,
  buildPaymentBillNo,
  buildReceiptBillNo,
  buildReverseFlowBillNo,
} from '../documents/bill-number.ts';
import { referenceFamilyOf } from '../documents/voided-effects.ts';
import {
  DOCUMENT_CANCEL_SIDE_EFFECT_REFERENCE_TYPES,
  getDetailTablesForHeader,
  getEntityTypeForTable,
  getOrderedSyncManifestTables,
  getReversedFlowVoidedRule,
  getSyncStrategy,
  getSyncTablesForMobileSchemaVersion,
  getTerminalEventPermission,
  isCrossShopTransferStockMovement,
  isDocumentEventSourcedTable,
  isProductAggregateTable,
  normalizeDocumentHeaderTable,
  PRODUCT_AGGREGATE_TABLE_LIST,
  requiresShopPushGuard,
  SETTLEMENT_ALLOCATION_ORDER_TABLE_DIRECTION,
  SYNC_PUSH_DENY_TABLES,
} from './manifest.ts';
import { getSyncManifestEntry, SYNC_MANIFEST } from './manifest-entries.ts';

/**
 * Shared by several tests, which only read it; it is the very array that the module holds.
 */
const tables = getOrderedSyncManifestTables();
const place = (table: string) => tables.indexOf(table);

it('puts every table behind those that its rows refer to', () => {
  // Sets compare membership without order: no table may be lost by the sorting. The order itself
  // is tested in the loop.
  expect(new Set(tables)).toEqual(new Set(Object.keys(SYNC_MANIFEST)));
  for (const table of tables) {
    const { headerTable } = getSyncManifestEntry(table);
    if (headerTable) expect(place(headerTable)).toBeLessThan(place(table));
    // Equality is allowed for the turn of tenants itself.
    expect(place('tenants')).toBeLessThanOrEqual(place(table));
    // Shop-guarded tables are the documents and ledgers, which have to follow the products:
    // product_skus has 150, and the first document 180.
    if (requiresShopPushGuard(table)) expect(place('product_skus')).toBeLessThan(place(table));
  }
  // toSorted returns a new array, so the places in list order are compared with the same places in
  // ascending order.
  expect(PRODUCT_AGGREGATE_TABLE_LIST.map(place)).toEqual(
    PRODUCT_AGGREGATE_TABLE_LIST.map(place).toSorted((a, b) => a - b),
  );
});

it('answers for tables that nobody synchronises', () => {
  // Apart from "drafts", these names exist on every plain object by inheritance, so a lookup that
  // isn't limited to own keys would answer with something for them.
  for (const table of ['drafts', 'constructor', '__proto__', 'toString']) {
    expect(getSyncStrategy(table)).toBeUndefined();
    expect(isDocumentEventSourcedTable(table) || isProductAggregateTable(table)).toBe(false);
    expect(normalizeDocumentHeaderTable(table)).toBe(table);
    expect(getTerminalEventPermission(table, 'cancelled')).toBeUndefined();
    expect(() => getSyncManifestEntry(table)).toThrow(table);
    expect(() => getEntityTypeForTable(table)).toThrow(table);
  }
  // This table does have an entry, but one without an entity type, so the error arises for the
  // second possible reason.
  expect(() => getEntityTypeForTable('receipts')).toThrow('receipts');
});

describe('a document', () => {
  it('finds its lines, and they find it', () => {
    // The order is part of the expectation: it follows the sync numbers 250 and 260.
    expect(getDetailTablesForHeader('sales_exchanges').map(({ detailTable }) => detailTable)).toEqual([
      'sales_exchange_return_details',
      'sales_exchange_out_details',
    ]);
    expect(getDetailTablesForHeader('receipts')).toEqual([]);
    expect(normalizeDocumentHeaderTable('sales_exchange_out_details')).toBe('sales_exchanges');
  });

  it('is cancelled by who may void it', () => {
    expect(getTerminalEventPermission('purchase_returns', 'cancelled')).toBe('goods.purchase.void');
    // A permission is tied to the terminal event; for other event types the manifest gives no
    // answer.
    expect(getTerminalEventPermission('purchase_returns', 'modified')).toBeUndefined();
  });

  it('settles with money in its own direction', () => {
    expect(SETTLEMENT_ALLOCATION_ORDER_TABLE_DIRECTION).toEqual({
      purchase_orders: 'payment',
      sales_orders: 'receipt',
      sales_exchanges: 'receipt',
    });
  });

  it('has cancellation rows of the families of its own rows', () => {
    // Merges the types of all ledgers of a document and drops repeats: purchase_orders names one
    // type under three ledgers and ends up with one family.
    const families = Object.entries(DOCUMENT_CANCEL_SIDE_EFFECT_REFERENCE_TYPES).map(([table, types]) => [
      table,
      [...new Set(Object.values(types).flat().map(referenceFamilyOf))],
    ]);
    // Transfers have two families because their stock movements list two cancellation types.
    expect(Object.fromEntries(families)).toEqual({
      purchase_orders: ['purchase'],
      sales_orders: ['sales'],
      purchase_returns: ['purchase_return'],
      sales_exchanges: ['sales_exchange_in', 'sales_exchange_out'],
      inventory_checks: ['inventory_check'],
      inventory_transfers: ['inventory_transfer', 'transfer'],
    });
  });
});

it.each([
  ['receipts', buildReceiptBillNo('SO-1'), buildReceiptBillNo('SO-1', 'cancel')],
  ['payments', buildPaymentBillNo('PO-1'), buildPaymentBillNo('PO-1', 'cancel')],
  ['expenses', 'EXP-1', buildExpenseReverseBillNo('EXP-1')],
])('finds the reversal of a row of %s', (table, billNo, reversal) => {
  const rule = getReversedFlowVoidedRule(table);
  // The rule may be undefined by its type; the guard then makes the comparison fail with a clear
  // value and satisfies the compiler.
  expect(rule && buildReverseFlowBillNo(rule, billNo)).toBe(reversal);
  // Reversing a reversal's number must give that same number, not one with the prefix twice.
  expect(rule && buildReverseFlowBillNo(rule, reversal)).toBe(reversal);
});

it('lets the server alone write what it administers', () => {
  // A set keeps insertion order, so this also pins the sync order of the tables.
  expect([...SYNC_PUSH_DENY_TABLES]).toEqual([
    'tenants',
    'shops',
    'users',
    'roles',
    'user_shops',
    'warehouse_locations',
    'member_levels',
    'stock_alerts',
    'print_templates',
    'sales_drafts',
  ]);
});

// Covers both spellings of the reference type. The rows that expect false each break one
// condition: the reference type, the movement type, then the table.
it.each([
  ['stock_movements', { type: 'transfer_out', reference_type: 'inventory_transfer_cancellation' }, true],
  ['stock_movements', { type: 'transfer_in', referenceType: 'inventory_transfer' }, true],
  ['stock_movements', { type: 'transfer_in', referenceType: 'sale' }, false],
  ['stock_movements', { type: 'sale', referenceType: 'inventory_transfer' }, false],
  ['receipts', { type: 'transfer_out', referenceType: 'inventory_transfer' }, false],
])('lets a row of %s with %j name another shop: %s', (table, row, isCrossShop) => {
  expect(isCrossShopTransferStockMovement(table, row)).toBe(isCrossShop);
});

it('leaves out the tables of newer clients', () => {
  // Other tables have a minimum version as well, but theirs is not above 26, so they are still in
  // the list.
  const older = getSyncTablesForMobileSchemaVersion(26);
  expect(tables.filter((table) => !older.includes(table))).toEqual(['customer_asset_flows']);
});
