interface RowRatioTable {
  readonly table: string;
  readonly prices: readonly string[];
  /** Costs per unit that count only where the row has no total cost. */
  readonly legacyCostSnapshots?: readonly string[];
}

/** The tables whose rows say themselves how many pieces their pack holds. */
const ROW_RATIO_TABLES: readonly RowRatioTable[] = [
  { table: 'product_suppliers', prices: ['supplier_price'] },
  { table: 'product_sku_suppliers', prices: ['supplier_price'] },
  {
    table: 'sales_order_details',
    prices: ['unit_price'],
    legacyCostSnapshots: ['unit_cost_snapshot'],
  },
  { table: 'purchase_order_details', prices: ['unit_price'] },
  {
    table: 'purchase_return_details',
    prices: ['unit_price'],
    legacyCostSnapshots: ['unit_cost_snapshot'],
  },
  {
    table: 'sales_exchange_out_details',
    prices: ['unit_price'],
    legacyCostSnapshots: ['unit_cost_snapshot'],
  },
  {
    table: 'sales_exchange_return_details',
    prices: ['unit_price'],
    legacyCostSnapshots: ['unit_cost_snapshot'],
  },
  { table: 'inventory_check_details', prices: ['cost_price'] },
  { table: 'inventory_transfer_details', prices: [], legacyCostSnapshots: ['unit_cost_snapshot'] },
  { table: 'stock_movements', prices: ['unit_cost', 'unit_price'] },
];

/** Turns the prices of packs into those of single pieces, in which all prices are kept since. */
export const PIECE_PRICE_SINGLE_AXIS_SQL: readonly string[] = [
  ...ROW_RATIO_TABLES.map(({ table, prices, legacyCostSnapshots }) =>
    rowRatioSql(table, prices, legacyCostSnapshots),
  ),
  productRatioSql('products', 'business_id'),
  productRatioSql('product_skus', 'product_business_id'),
];

export function rowRatioSql(
  table: string,
  columns: readonly string[],
  legacyCostSnapshotColumns: readonly string[] = [],
): string {
  const assignments = [
    ...columns.map((column) => `${column} = ${piecePrice(column, 'pack_ratio')}`),
    ...legacyCostSnapshotColumns.map(
      (column) => `${column} = iif(total_cost is null, ${piecePrice(column, 'pack_ratio')}, ${column})`,
    ),
  ];
  return `update ${table} set ${assignments.join(', ')} where is_pack_price = 1 and pack_ratio >= 2`;
}

/** Converts tables whose pack is that of the product. Of several packs, the one that the server changed last counts. */
export function productRatioSql(table: string, productIdColumn: string): string {
  // Beside max(), SQLite takes the other columns from the row that holds the maximum.
  return `
    update ${table} set
      cost_price = ${piecePrice('cost_price', 'pack.pack_ratio')},
      retail_price = ${piecePrice('retail_price', 'pack.pack_ratio')}
    from (
      select tenant_id, product_business_id, pack_ratio, max(last_modified)
      from product_unit_conversions
      where is_deleted = 0 and pack_ratio >= 2
      group by tenant_id, product_business_id
    ) as pack
    where ${table}.is_pack_price = 1
      and pack.tenant_id = ${table}.tenant_id
      and pack.product_business_id = ${table}.${productIdColumn}`;
}

function piecePrice(packPrice: string, ratio: string): string {
  return `round(${packPrice} * 1.0 / ${ratio}, 8)`;
}
