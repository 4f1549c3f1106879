import { MOBILE_MODEL_CLASSES } from '@marwinto/client-core/database';
import { type Columns, normalise, UnfitValueError } from '@marwinto/object-store';
import type { SyncRecord } from '@marwinto/shared/sync';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';
import { snakeToCamel, sqlMayBeFormatted } from '@marwinto/shared/text';

/** A column of the client's table, with its name on the wire. */
interface WireColumn {
  readonly name: string;
  readonly wireName: string;
  readonly column: Columns[string];
}

/** The indexes for look-ups on the way of a sale. Each table also has one by stamp. */
const LOOK_UPS: Readonly<Record<string, readonly string[]>> = {
  user_shops: ['user_id', 'shop_id'],
  brands: ['name'],
  product_categories: ['name'],
  colors: ['name'],
  sizes: ['name'],
  member_levels: ['name'],
  product_unit_conversions: ['product_business_id'],
  suppliers: ['name'],
  customers: ['phone'],
  products: ['business_id', 'code'],
  product_skus: ['business_id', 'product_business_id'],
  product_suppliers: ['product_business_id'],
  product_sku_suppliers: ['product_business_id', 'sku_business_id'],
  purchase_orders: ['bill_no'],
  purchase_order_details: ['bill_no'],
  sales_orders: ['bill_no', 'customer_id'],
  sales_order_details: ['bill_no'],
  purchase_returns: ['bill_no'],
  purchase_return_details: ['bill_no'],
  sales_exchanges: ['bill_no', 'original_order_id', 'customer_id'],
  sales_exchange_return_details: ['bill_no'],
  sales_exchange_out_details: ['bill_no'],
  inventory_checks: ['bill_no'],
  inventory_check_details: ['bill_no'],
  inventory_transfers: ['bill_no'],
  inventory_transfer_details: ['bill_no'],
  stock_movements: ['sku_business_id', 'reference_no'],
  payments: ['bill_no', 'reference_no'],
  receipts: ['bill_no', 'reference_no'],
  expenses: ['bill_no'],
  partner_ar_flows: ['reference_no', 'partner_id'],
  customer_asset_flows: ['customer_id', 'reference_no'],
  settlement_allocations: ['allocation_key', 'order_bill_no', 'source_bill_no'],
  partner_wallet_flows: ['reference_no'],
  operation_logs: ['resource_id'],
};

const TABLES: ReadonlyMap<string, readonly WireColumn[]> = new Map(
  MOBILE_MODEL_CLASSES.map(({ table }) => [
    table.name,
    Object.entries(table.columns).map(([name, column]) => ({ name, wireName: snakeToCamel(name), column })),
  ]),
);

function columnsOf(table: string): readonly WireColumn[] {
  const columns = TABLES.get(table);
  if (!columns) throw new Error(`There is no table ${table}`);
  return columns;
}

/** Every column of the client's table and nothing else. Throws when a value doesn't fit its column. */
export function completeRecord(table: string, record: SyncRecord): SyncRecord {
  const completed: Record<string, unknown> = { id: record.id };
  for (const { name, wireName, column } of columnsOf(table)) {
    completed[wireName] = normalise(record[wireName], column, table, name);
  }
  return completed;
}

/** Fields that name another row or a document. They are trimmed, because a name with a blank beside it fits none. */
const NAME_OF_ANOTHER = /(?:Id|By|[bB]illNo|referenceNo)$/;

/** Years of four digits: beyond them no screen could write the day. */
const [FIRST_TIME, LAST_TIME] = [Date.parse('0001-01-01'), Date.parse('9999-12-31')];

export interface SentRow {
  /** Every column of the client's table and nothing else. What was left out stays as it is stored. */
  readonly record: SyncRecord;
  /** The fields whose value doesn't fit their column: the record has them empty. */
  readonly unfit: readonly string[];
}

/** Reads a row of a client as it will be stored. */
export function readSentRow(table: string, sent: SyncRecord, stored: SyncRecord = {}): SentRow {
  const record: Record<string, unknown> = { id: sent.id };
  const unfit: string[] = [];
  for (const column of columnsOf(table)) {
    const { wireName } = column;
    const value = sent[wireName];
    const form = value === undefined ? (stored[wireName] ?? null) : formOf(value, column, table);
    if (form === undefined) unfit.push(wireName);
    record[wireName] = form ?? normalise(null, column.column, table, column.name);
  }
  return { record, unfit };
}

function formOf(value: unknown, { name, wireName, column }: WireColumn, table: string): unknown {
  let form: unknown;
  try {
    form = normalise(value, column, table, name);
  } catch (error) {
    if (error instanceof UnfitValueError) return undefined;
    throw error;
  }
  if (typeof form === 'string') return NAME_OF_ANOTHER.test(wireName) ? form.trim() : form;
  const isImpossible = column.kind === 'date' && !(Number(form) >= FIRST_TIME && Number(form) <= LAST_TIME);
  return isImpossible ? undefined : form;
}

/**
 * A row is kept as the text that a pull sends. The client's columns are read out of that text when a query names them,
 * so that the conditions of the shared rules run here as they do in the client's database.
 */
export function createTablesSql(): string[] {
  return getOrderedSyncManifestTables().flatMap((table) => {
    const columns = [
      'id text not null primary key',
      'tenant_id text not null',
      'stamp integer not null',
      'born integer not null',
      'body text not null',
      ...columnsOf(table).filter(isDerived).map(definitionOf),
    ];
    return [
      `create table if not exists ${table} (${columns.join(', ')})`,
      `create unique index if not exists ${table}_by_stamp on ${table} (tenant_id, stamp)`,
    ];
  });
}

/** Adds the columns that a new version of the client has brought since the table was made, and the indexes. */
export function updateTableSql(table: string, present: ReadonlySet<unknown>): string[] {
  const missing = columnsOf(table).filter(({ name }) => !present.has(name));
  return [
    ...missing.map((column) => `alter table ${table} add column ${definitionOf(column)}`),
    ...(LOOK_UPS[table] ?? []).map(
      (name) => `create index if not exists ${table}_by_${name} on ${table} (${name})`,
    ),
    // Holds only the few phones that older versions have stored as they were typed.
    ...(LOOK_UPS[table]?.includes('phone')
      ? [
          `create index if not exists ${table}_formatted on ${table} (tenant_id, stamp) where ${sqlMayBeFormatted('phone')}`,
        ]
      : []),
  ];
}

function isDerived({ name }: WireColumn): boolean {
  return name !== 'tenant_id';
}

function definitionOf({ name, wireName }: WireColumn): string {
  return `${name} generated always as (body ->> '$.${wireName}') virtual`;
}
