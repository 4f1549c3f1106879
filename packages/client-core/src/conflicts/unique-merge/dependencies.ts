/** A column that names rows of a table which two devices may have created twice. */
export interface AttributeDependency {
  readonly table: string;
  readonly column: string;
}

const PARTNER_FLOWS: readonly AttributeDependency[] = [
  { table: 'partner_ar_flows', column: 'partner_id' },
  { table: 'partner_wallet_flows', column: 'partner_id' },
];

export const ATTRIBUTE_DEPENDENCIES: Readonly<Partial<Record<string, readonly AttributeDependency[]>>> = {
  colors: [{ table: 'product_skus', column: 'color_id' }],
  sizes: [{ table: 'product_skus', column: 'size_id' }],
  brands: [{ table: 'products', column: 'brand_id' }],
  product_categories: [{ table: 'products', column: 'category_id' }],
  member_levels: [{ table: 'customers', column: 'member_level_id' }],
  suppliers: [
    { table: 'purchase_orders', column: 'supplier_id' },
    { table: 'product_suppliers', column: 'supplier_id' },
    { table: 'product_sku_suppliers', column: 'supplier_id' },
    { table: 'purchase_returns', column: 'supplier_id' },
    { table: 'payments', column: 'supplier_id' },
    ...PARTNER_FLOWS,
  ],
  customers: [
    { table: 'sales_orders', column: 'customer_id' },
    { table: 'sales_exchanges', column: 'customer_id' },
    { table: 'receipts', column: 'customer_id' },
    { table: 'customer_asset_flows', column: 'customer_id' },
    ...PARTNER_FLOWS,
  ],
};

/** The partner tables. In their merges, rows that the server has stay with the partner whom they name. */
export const PARTNER_MERGE_TABLES: ReadonlySet<string> = new Set(['suppliers', 'customers']);
