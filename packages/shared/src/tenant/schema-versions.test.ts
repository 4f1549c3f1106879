import { expect, it } from 'vitest';
import { resolveMigrationFullBackfillTables } from './schema-versions.ts';

const PACK_TABLES = [
  'products',
  'product_skus',
  'product_unit_conversions',
  'sales_order_details',
  'purchase_order_details',
  'purchase_return_details',
  'sales_exchange_out_details',
  'sales_exchange_return_details',
  'inventory_check_details',
  'inventory_transfer_details',
  'stock_movements',
];
const SETTLEMENT_TABLES = [
  'sales_exchanges',
  'receipts',
  'settlement_allocations',
  'customer_asset_flows',
  'sales_orders',
];

it.each([
  [{ from: 21 }, 27, ['products', ...SETTLEMENT_TABLES]],
  [{ from: 26 }, 27, ['customer_asset_flows', 'sales_orders']],
  [{ from: 27 }, 27, []],
  [{ from: 28 }, 27, []],
  [{ from: 10 }, 11, PACK_TABLES],
  [{ from: 15 }, 16, []],
  [{ from: 9 }, 27, [...PACK_TABLES, 'product_suppliers', 'product_sku_suppliers', ...SETTLEMENT_TABLES]],
  [
    { from: 24, tables: ['tags'], columns: [{ table: 'receipts', columns: ['note'] }] },
    27,
    ['tags', 'receipts', ...SETTLEMENT_TABLES.filter((table) => table !== 'receipts')],
  ],
  [{ tables: ['tags'] }, 27, ['tags']],
  [undefined, 27, []],
])('%j to %d pulls %j in full', (migration, schemaVersion, tables) => {
  expect(resolveMigrationFullBackfillTables(migration, schemaVersion)).toEqual(tables);
});
