/*
 * Tests which tables a migration pulls in full, for versions before, at and past the target and
 * for reports without a start version.
 */
import { expect, it } from 'vitest';
import { SYNC_FIELD_MAX_LENGTHS } from '../sync/field-limits.ts';
import { resolveMigrationFullBackfillTables } from './schema-versions.ts';

/**
 * In the order in which epochs 25, 26 and 27 add them; the cases below compare arrays, so
 * reordering the backfill map breaks them.
 */
const SETTLEMENT_TABLES = [
  'sales_exchanges',
  'receipts',
  'settlement_allocations',
  'customer_asset_flows',
  'sales_orders',
];

// From 12 to 24, epoch 13 adds the two supplier tables first, and epoch 17 then appends products
// and product_skus; a table added twice keeps its first place.
it.each([
  [{ from: 21 }, 27, ['products', ...SETTLEMENT_TABLES]],
  [{ from: 26 }, 27, ['customer_asset_flows', 'sales_orders']],
  [{ from: 27 }, 27, []],
  [{ from: 28 }, 27, []],
  [{ from: 9 }, 10, ['products', 'product_skus']],
  [{ from: 15 }, 16, []],
  [{ from: 12 }, 24, ['product_suppliers', 'product_sku_suppliers', 'products', 'product_skus']],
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

it('pulls in full whatever names a pack unit, once pack units came', () => {
  // The expected tables come from the field limits, so a table that gains packUnitName there fails
  // this test until the backfill holds it.
  const packed = Object.entries(SYNC_FIELD_MAX_LENGTHS).flatMap(([table, fields]) =>
    'packUnitName' in fields ? [table] : [],
  );
  const pulled = resolveMigrationFullBackfillTables({ from: 10 }, 13);
  expect(new Set(pulled)).toEqual(new Set(['products', 'product_skus', ...packed]));
});
