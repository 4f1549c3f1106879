/*
 * Lists the steps that bring a database file of an older version up to the present schema. Storage
 * gets this list when it opens a file; each step names the version that it leads to and the
 * actions that take the file there. Some steps add tables and columns, others run SQL strings that
 * `sql` wraps as actions, to convert prices, remove surplus product rows or build indexes. Later
 * steps rely on what earlier ones have added or tidied, so their order is part of what they do.
 */
import {
  addColumns,
  boolean,
  createTable,
  date,
  type Migration,
  number,
  sql,
  text,
} from '@marwinto/object-store';
import {
  CONTINUOUS_MEASURE_SCHEMA_VERSION,
  CUSTOMER_ASSET_LEDGER_SCHEMA_VERSION,
  NULLABLE_CATALOG_PRICE_SCHEMA_VERSION,
  PACK_UNIT_SCHEMA_VERSION,
  PIECE_PRICE_SCHEMA_VERSION,
  PRODUCT_BASE_UNIT_SCHEMA_VERSION,
  PRODUCT_LWW_COLLAPSE_SCHEMA_VERSION,
  PRODUCT_LWW_HEAD_CONVERGENCE_SCHEMA_VERSION,
  PRODUCT_SPEC_AXIS_LABELS_SCHEMA_VERSION,
  RETAIL_SETTLEMENT_SCHEMA_VERSION,
  SETTLEMENT_ALLOCATIONS_SCHEMA_VERSION,
  SETTLEMENT_LEDGER_V2_SCHEMA_VERSION,
  SUPPLIER_PACK_PRICE_SCHEMA_VERSION,
} from '@marwinto/shared/tenant';
import { DEFAULT_STATISTICS_SQL } from '../default-statistics.ts';
import {
  CANCELLATION_INDEX_CREATE_SQL,
  CUSTOMER_ASSET_FLOWS_COMPOSITE_INDEX_CREATE_SQL,
  CUSTOMER_ASSET_FLOWS_REFERENCE_INDEX_CREATE_SQL,
  DOCUMENT_SEARCH_INDEX_CREATE_SQL,
  PRODUCT_HEAD_UNIQUE_INDEX_CREATE_SQL,
  PRODUCT_SALES_QUANTITY_INDEX_CREATE_SQL,
  PRODUCTS_ORIGIN_ROW_BROWSE_INDEX_REBUILD_SQL,
  V15_COMPOSITE_INDEX_CREATE_SQL,
} from '../indexes.ts';
import { PIECE_PRICE_SINGLE_AXIS_SQL } from './piece-prices.ts';
import { PRODUCT_LWW_COLLAPSE_SQL, PRODUCT_LWW_HEAD_CONVERGENCE_SQL } from './product-heads.ts';

/**
 * A step writes out the columns that it adds, and these groups stay as they are: what a version added doesn't change
 * when the models do. A change of the schema takes a new step and a new version.
 */
const synchronised = { tenant_id: text, is_deleted: boolean, created_at: date, last_modified: date };
/**
 * Sales, purchase, exchange, check and transfer lines, stock movements and supplier links get all
 * three columns. Products and SKUs get is_pack_price alone, as their ratio is looked up in
 * product_unit_conversions. Rows that exist when the columns are added have no pack_ratio, and the
 * later price conversion passes over them because it asks for a ratio of at least 2.
 */
const packForm = {
  is_pack_price: boolean,
  pack_ratio: number.optional,
  pack_unit_name: text.optional,
};

/**
 * Keep the steps in ascending order and add new ones at the end. The pack columns and
 * product_unit_conversions must exist before prices are converted, and that conversion may run
 * only once on a file: it leaves is_pack_price at 1, so a second run would turn 120 into 10 and
 * then into 0.83333333. Older product versions go before the live duplicates are settled, and both
 * before the unique indexes. Within a step the actions have an order too: the last one creates
 * customer_asset_flows before indexing it, and writes the default statistics after the indexes.
 */
export const migrations: readonly Migration[] = [
  // Prices may be empty from here on. SQLite needs no change for that, but the server sends the tables again.
  { toVersion: NULLABLE_CATALOG_PRICE_SCHEMA_VERSION, actions: [] },
  {
    toVersion: PACK_UNIT_SCHEMA_VERSION,
    actions: [
      createTable('product_unit_conversions', {
        ...synchronised,
        product_business_id: text.indexed,
        pack_unit_name: text,
        pack_ratio: number,
      }),
      addColumns('products', { is_pack_price: boolean }),
      addColumns('product_skus', { is_pack_price: boolean }),
      addColumns('sales_order_details', packForm),
      addColumns('purchase_order_details', packForm),
      addColumns('purchase_return_details', packForm),
      addColumns('sales_exchange_out_details', packForm),
      addColumns('sales_exchange_return_details', packForm),
      addColumns('inventory_check_details', packForm),
      addColumns('inventory_transfer_details', packForm),
      addColumns('stock_movements', packForm),
    ],
  },
  {
    toVersion: SUPPLIER_PACK_PRICE_SCHEMA_VERSION,
    actions: [addColumns('product_suppliers', packForm), addColumns('product_sku_suppliers', packForm)],
  },
  { toVersion: 15, actions: V15_COMPOSITE_INDEX_CREATE_SQL.map(sql) },
  {
    toVersion: SETTLEMENT_ALLOCATIONS_SCHEMA_VERSION,
    actions: [
      createTable('settlement_allocations', {
        ...synchronised,
        shop_id: text,
        direction: text,
        source_bill_no: text.indexed,
        order_table: text,
        order_bill_no: text.indexed,
        order_sequence: number.optional,
        order_event_id: text.optional,
        action: text,
        amount: number,
        origin: text,
        operated_by: text.optional,
        occurred_at: date,
      }),
    ],
  },
  { toVersion: PIECE_PRICE_SCHEMA_VERSION, actions: PIECE_PRICE_SINGLE_AXIS_SQL.map(sql) },
  { toVersion: PRODUCT_LWW_COLLAPSE_SCHEMA_VERSION, actions: PRODUCT_LWW_COLLAPSE_SQL.map(sql) },
  {
    toVersion: PRODUCT_LWW_HEAD_CONVERGENCE_SCHEMA_VERSION,
    actions: PRODUCT_LWW_HEAD_CONVERGENCE_SQL.map(sql),
  },
  {
    toVersion: 21,
    actions: [
      // Only now is there one live row per product, which the unique indexes demand.
      ...PRODUCT_HEAD_UNIQUE_INDEX_CREATE_SQL,
      ...PRODUCTS_ORIGIN_ROW_BROWSE_INDEX_REBUILD_SQL,
      ...PRODUCT_SALES_QUANTITY_INDEX_CREATE_SQL,
    ].map(sql),
  },
  {
    toVersion: PRODUCT_SPEC_AXIS_LABELS_SCHEMA_VERSION,
    actions: [addColumns('products', { axis1_label: text.optional, axis2_label: text.optional })],
  },
  {
    toVersion: CONTINUOUS_MEASURE_SCHEMA_VERSION,
    actions: [addColumns('products', { measure_unit: text.optional })],
  },
  {
    toVersion: PRODUCT_BASE_UNIT_SCHEMA_VERSION,
    actions: [addColumns('products', { base_unit_name: text.optional })],
  },
  {
    toVersion: RETAIL_SETTLEMENT_SCHEMA_VERSION,
    actions: [
      addColumns('sales_exchanges', { payment_method: text.optional }),
      addColumns('receipts', { receipt_kind: text.optional }),
    ],
  },
  {
    toVersion: SETTLEMENT_LEDGER_V2_SCHEMA_VERSION,
    actions: [addColumns('settlement_allocations', { source_type: text, allocation_key: text })],
  },
  {
    toVersion: CUSTOMER_ASSET_LEDGER_SCHEMA_VERSION,
    actions: [
      createTable('customer_asset_flows', {
        ...synchronised,
        shop_id: text,
        customer_id: text,
        asset_type: text,
        flow_type: text,
        delta: number,
        reference_type: text,
        reference_no: text,
        remark: text,
        operated_by: text,
        occurred_at: date,
        operated_at: date,
      }),
      addColumns('sales_orders', { points_discount_amount: number.optional }),
      ...[
        ...CUSTOMER_ASSET_FLOWS_COMPOSITE_INDEX_CREATE_SQL,
        ...CUSTOMER_ASSET_FLOWS_REFERENCE_INDEX_CREATE_SQL,
        ...CANCELLATION_INDEX_CREATE_SQL,
        ...DOCUMENT_SEARCH_INDEX_CREATE_SQL,
        DEFAULT_STATISTICS_SQL,
      ].map(sql),
    ],
  },
];
