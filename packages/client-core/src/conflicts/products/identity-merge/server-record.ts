import type { Database, Model } from '@marwinto/object-store';
import { keysToSnakePlain, type SyncRecord } from '@marwinto/shared/sync';
import { isRecord } from '@marwinto/shared/text';
import {
  type DbMutationPlan,
  emptyDbMutationPlan,
  mergeDbMutationPlans,
  readLocalTenantIds,
  toStoredRecord,
} from '../../../sync/index.ts';
import { isProductTable, resolveLocalProductHead } from '../../product-heads/index.ts';

/** The fields that an existing row keeps. */
const READONLY_UPSERT_FIELDS: ReadonlySet<string> = new Set(['id', 'created_at', 'last_modified']);

/** Where the server's record of a product carries the rows that hang on it. */
const CHILD_HEADS = {
  product_skus: 'sku_heads',
  product_suppliers: 'supplier_heads',
  product_sku_suppliers: 'sku_supplier_heads',
} as const;
const CHILD_TABLES = Object.keys(CHILD_HEADS) as (keyof typeof CHILD_HEADS)[];

/** The rows that hang on a product, as the server has sent them with it. */
export function serverHeadsOf(
  serverRecord: SyncRecord,
  table: keyof typeof CHILD_HEADS,
): readonly SyncRecord[] {
  const heads = keysToSnakePlain(serverRecord)[CHILD_HEADS[table]];
  return Array.isArray(heads) ? heads.filter(isRecord) : [];
}

/** All rows that the server has sent with a product. */
export function childHeadsOf(serverRecord: SyncRecord): readonly SyncRecord[] {
  return CHILD_TABLES.flatMap((table) => serverHeadsOf(serverRecord, table));
}

/** The local row that the record is about. */
function findExistingRecordForTable(
  database: Database,
  table: string,
  serverRecord: SyncRecord,
): Model | undefined {
  const { id, tenant_id, business_id } = keysToSnakePlain(serverRecord);
  const head =
    isProductTable(table) && tenant_id && business_id
      ? resolveLocalProductHead(database, table, String(tenant_id), String(business_id))
      : undefined;
  return head ?? database.collectionNamed(table).findOptional(String(id ?? '')) ?? undefined;
}

/** Stores the server's record as a synchronised row, in the place of the local one. */
function planSyncedServerRecordUpsert(
  database: Database,
  table: string,
  serverRecord: SyncRecord,
  existingRecord: Model | undefined,
): DbMutationPlan {
  if (!serverRecord.id) throw new Error(`[ProductConflict] Missing server record id for ${table}`);
  const collection = database.collectionNamed(table);
  const { row } = toStoredRecord(collection, keysToSnakePlain(serverRecord));
  assertOwnTenant(database, table, row);
  if (!existingRecord) {
    const raw = { ...row, id: String(row.id), _status: 'synced', _changed: '' } as const;
    return { ...emptyDbMutationPlan(), restoreRaws: [{ collection, raw }] };
  }
  const assignments = Object.fromEntries(
    Object.entries(row).filter(
      ([name]) => Object.hasOwn(collection.table.columns, name) && !READONLY_UPSERT_FIELDS.has(name),
    ),
  );
  // The server may name a row of the same push, which it has taken back with it: that row is sent once more.
  const isPending = existingRecord.raw._status === 'created';
  return {
    ...emptyDbMutationPlan(),
    fieldUpdates: [{ record: existingRecord, assignments }],
    syncStatusRestores: isPending ? [] : [{ record: existingRecord }],
  };
}

/** Refuses the records of another tenant, as a pull does. */
function assertOwnTenant(database: Database, table: string, { id, tenant_id }: SyncRecord): void {
  const own = readLocalTenantIds(database);
  if (own.length === 0 || own.includes(String(tenant_id))) return;
  throw new Error(`[ProductConflict] ${table}/${id} belongs to another tenant`);
}

/**
 * Stores the server's record of a head and, if it is a product, all that the server has sent with it. Rows that the
 * same write destroys can't take a record over: a new row comes in their place.
 */
export function planProductRestoreUpsert(
  database: Database,
  table: string,
  serverRecord: SyncRecord,
  destroyed: ReadonlySet<Model> = new Set(),
): DbMutationPlan {
  const upsert = (ofTable: string, record: SyncRecord) => {
    const existing = findExistingRecordForTable(database, ofTable, record);
    const survivor = existing && !destroyed.has(existing) ? existing : undefined;
    return planSyncedServerRecordUpsert(database, ofTable, record, survivor);
  };
  const children = table === 'products' ? CHILD_TABLES : [];
  return mergeDbMutationPlans(
    upsert(table, serverRecord),
    ...children.flatMap((child) => serverHeadsOf(serverRecord, child).map((head) => upsert(child, head))),
  );
}
