import { DOCUMENT_EVENT_SOURCED_DETAIL_TABLES } from '@marwinto/shared/tables';

/** The tables of the rows that hang on a product, with the columns by which two of them are the same. */
export const PRODUCT_AGGREGATE_CODE_MERGE_BINDINGS = [
  { table: 'product_skus', fkColumn: 'product_business_id', dedupeKey: 'sku' },
  { table: 'product_suppliers', fkColumn: 'product_business_id', dedupeKey: 'supplier_id' },
  { table: 'product_sku_suppliers', fkColumn: 'product_business_id', dedupeKey: 'sku_supplier' },
] as const;

export type CodeMergeBinding = (typeof PRODUCT_AGGREGATE_CODE_MERGE_BINDINGS)[number];
type ProductChildTable = CodeMergeBinding['table'];

/** The tables of the rows that are rolled back with their product. */
export const PRODUCT_AGGREGATE_CHILD_BINDINGS: readonly {
  readonly table: ProductChildTable;
  readonly fkColumn: 'product_business_id';
}[] = PRODUCT_AGGREGATE_CODE_MERGE_BINDINGS;

/** A column of other rows that names a SKU or a product. */
export interface RewireTarget {
  readonly table: string;
  readonly fkColumn: 'sku_business_id' | 'product_business_id';
  /** Derived rows never leave the device, so that nothing has to be pushed because of them. */
  readonly isDerived?: true;
}

export const SKU_BUSINESS_ID_REWIRE_TARGETS: readonly RewireTarget[] = [
  { table: 'stock_movements', fkColumn: 'sku_business_id' },
  { table: 'sku_inventory_balances', fkColumn: 'sku_business_id', isDerived: true },
  ...documentDetailRewireTargets('sku_business_id'),
  { table: 'product_sku_suppliers', fkColumn: 'sku_business_id' },
];

export const PRODUCT_BUSINESS_ID_REWIRE_TARGETS: readonly RewireTarget[] = [
  ...documentDetailRewireTargets('product_business_id'),
  { table: 'product_unit_conversions', fkColumn: 'product_business_id' },
  { table: 'product_sku_suppliers', fkColumn: 'product_business_id' },
];

function documentDetailRewireTargets(fkColumn: RewireTarget['fkColumn']): RewireTarget[] {
  return Array.from(DOCUMENT_EVENT_SOURCED_DETAIL_TABLES, (table) => ({ table, fkColumn }));
}
