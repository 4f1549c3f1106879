/** The schema that every client of the service shares; the epochs name the version that brought a feature. */
export const MOBILE_DB_SCHEMA_VERSION = 27;

export const NULLABLE_CATALOG_PRICE_SCHEMA_VERSION = 10;
export const PACK_UNIT_SCHEMA_VERSION = 11;
export const SUPPLIER_PACK_PRICE_SCHEMA_VERSION = 13;
export const SETTLEMENT_ALLOCATIONS_SCHEMA_VERSION = 16;
export const PIECE_PRICE_SCHEMA_VERSION = 17;
export const PRODUCT_LWW_COLLAPSE_SCHEMA_VERSION = 19;
export const PRODUCT_LWW_HEAD_CONVERGENCE_SCHEMA_VERSION = 20;
export const PRODUCT_SPEC_AXIS_LABELS_SCHEMA_VERSION = 22;
export const CONTINUOUS_MEASURE_SCHEMA_VERSION = 23;
export const PRODUCT_BASE_UNIT_SCHEMA_VERSION = 24;
export const RETAIL_SETTLEMENT_SCHEMA_VERSION = 25;
export const SETTLEMENT_LEDGER_V2_SCHEMA_VERSION = 26;
export const CUSTOMER_ASSET_LEDGER_SCHEMA_VERSION = 27;

const PRICED_CATALOG_TABLES = ['products', 'product_skus', 'product_suppliers', 'product_sku_suppliers'];

/** The tables that the server sends again in full after a migration across an epoch. */
export const SCHEMA_VERSION_MIGRATION_FULL_BACKFILL: ReadonlyMap<number, readonly string[]> = new Map([
  [NULLABLE_CATALOG_PRICE_SCHEMA_VERSION, ['products', 'product_skus']],
  [
    PACK_UNIT_SCHEMA_VERSION,
    [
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
    ],
  ],
  [SUPPLIER_PACK_PRICE_SCHEMA_VERSION, ['product_suppliers', 'product_sku_suppliers']],
  [PIECE_PRICE_SCHEMA_VERSION, PRICED_CATALOG_TABLES],
  [PRODUCT_LWW_COLLAPSE_SCHEMA_VERSION, PRICED_CATALOG_TABLES],
  [PRODUCT_SPEC_AXIS_LABELS_SCHEMA_VERSION, ['products']],
  [CONTINUOUS_MEASURE_SCHEMA_VERSION, ['products']],
  [PRODUCT_BASE_UNIT_SCHEMA_VERSION, ['products']],
  [RETAIL_SETTLEMENT_SCHEMA_VERSION, ['sales_exchanges', 'receipts']],
  [SETTLEMENT_LEDGER_V2_SCHEMA_VERSION, ['settlement_allocations']],
  [CUSTOMER_ASSET_LEDGER_SCHEMA_VERSION, ['customer_asset_flows', 'sales_orders']],
]);

/** The object store's report on a migrated database. */
export interface MigrationSummary {
  readonly from?: number | null | undefined;
  readonly tables?: readonly string[] | undefined;
  readonly columns?: readonly { readonly table: string; readonly columns: readonly string[] }[] | undefined;
}

/** The tables that the pull after a migration receives in full: new ones, changed ones, those of crossed epochs. */
export function resolveMigrationFullBackfillTables(
  migration: MigrationSummary | null | undefined,
  schemaVersion: number,
): string[] {
  const tables = new Set(migration?.tables);
  for (const { table } of migration?.columns ?? []) tables.add(table);
  const from = migration?.from ?? schemaVersion;
  for (const [epoch, backfilled] of SCHEMA_VERSION_MIGRATION_FULL_BACKFILL) {
    if (from < epoch && epoch <= schemaVersion) for (const table of backfilled) tables.add(table);
  }
  return [...tables];
}
