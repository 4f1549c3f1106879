import { PRODUCT_AGGREGATE_CHILD_TABLE_LIST } from '../tables/manifest.ts';
import { camelToSnake } from '../text/key-case.ts';
import { textOf } from '../text/values.ts';
import type { IdentityConflict } from './conflict-records.ts';
import type { SyncChangeSetInput, SyncRecord } from './payload.ts';

/**
 * Two devices can create the same product, SKU or supplier link offline, under two business ids. When a pull brings
 * the other's row while the own one is not yet pushed, both become one under the server's business id.
 */

type MaybeRecord = SyncRecord | null | undefined;

/** The first of the fields that holds text, trimmed. */
export function readSyncRecordField(record: MaybeRecord, ...fields: readonly string[]): string {
  for (const field of fields) {
    const text = textOf(record?.[field]);
    if (text) return text;
  }
  return '';
}

const FIELDS = {
  id: ['id'],
  businessId: ['business_id', 'businessId'],
  productBusinessId: ['product_business_id', 'productBusinessId'],
  skuBusinessId: ['sku_business_id', 'skuBusinessId'],
  supplierId: ['supplier_id', 'supplierId'],
  colorId: ['color_id', 'colorId'],
  sizeId: ['size_id', 'sizeId'],
  code: ['code'],
  sku: ['sku'],
} as const;
type FieldName = keyof typeof FIELDS;

function read(record: MaybeRecord, field: FieldName): string {
  return readSyncRecordField(record, ...FIELDS[field]);
}

/** The records by the text of a field, which may stand under its wire name or its column name. */
export function indexRecordsByTrimmedField(
  records: readonly SyncRecord[],
  field: string,
): Map<string, SyncRecord[]> {
  const column = camelToSnake(field);
  return groupRecords(records, (record) => readSyncRecordField(record, field, column));
}

function groupRecords(
  records: readonly SyncRecord[],
  keyOf: (record: SyncRecord) => string,
): Map<string, SyncRecord[]> {
  const groups = new Map<string, SyncRecord[]>();
  for (const record of records) {
    const key = keyOf(record);
    if (!key) continue;
    const group = groups.get(key);
    if (group) group.push(record);
    else groups.set(key, [record]);
  }
  return groups;
}

/** The business id of the product that a row of the product tables belongs to. */
export function readProductAggregateBusinessId(table: string, record: MaybeRecord): string {
  return read(record, table === 'products' ? 'businessId' : 'productBusinessId');
}

export function isActiveIncomingSyncRecord(record: SyncRecord): boolean {
  const isDeleted = record.is_deleted ?? record.isDeleted;
  const isLatest = record.is_latest ?? record.isLatest;
  return isDeleted !== true && isLatest !== false;
}

type RecordsByProduct = ReadonlyMap<string, readonly SyncRecord[]>;

/** A pull looks up the children of every product, so each change set is searched once. */
const incomingIndexes = new WeakMap<object, Map<string, RecordsByProduct>>();

function incomingIndexOf(
  changes: NonNullable<SyncChangeSetInput>,
  table: string,
): RecordsByProduct | undefined {
  const indexes = incomingIndexes.get(changes) ?? new Map<string, RecordsByProduct>();
  incomingIndexes.set(changes, indexes);
  const known = indexes.get(table);
  const tableChanges = Object.hasOwn(changes, table) ? changes[table] : undefined;
  if (known || !tableChanges) return known;

  const { created = [], updated = [] } = tableChanges;
  const index = groupRecords([...created, ...updated].filter(isActiveIncomingSyncRecord), (record) =>
    readSyncRecordField(record, 'productBusinessId', 'product_business_id'),
  );
  indexes.set(table, index);
  return index;
}

/** Prepares the look-up of the children of every product. Answers how much there is to look up. */
export function ensureIncomingProductAggregateIndexes(changes: SyncChangeSetInput): {
  readonly tables: number;
  readonly rows: number;
} {
  const indexes = PRODUCT_AGGREGATE_CHILD_TABLE_LIST.flatMap(
    (table) => (changes && incomingIndexOf(changes, table)) ?? [],
  );
  const rows = indexes.flatMap((index) => [...index.values()]).reduce((sum, group) => sum + group.length, 0);
  return { tables: indexes.length, rows };
}

export function listActiveIncomingProductAggregateRows(
  changes: SyncChangeSetInput,
  table: string,
  productBusinessId: string,
): SyncRecord[] {
  const rows = changes && incomingIndexOf(changes, table)?.get(productBusinessId.trim());
  return [...(rows ?? [])];
}

/** The codes that a pull gives to the SKUs of a product, by their business ids. */
export function collectIncomingSkuCodeUpdates(
  changes: SyncChangeSetInput,
  productBusinessId: string,
): Map<string, string> {
  const rows = listActiveIncomingProductAggregateRows(changes, 'product_skus', productBusinessId);
  const codes = rows.map((row) => [read(row, 'businessId'), read(row, 'sku')] as const);
  return new Map(codes.filter(([businessId, code]) => businessId && code));
}

/** Tells when two rows of a table stand for the same thing. */
interface IdentityRule extends Pick<IdentityConflict, 'table' | 'conflictField' | 'mergeKind'> {
  /** An incoming row without these fields conflicts with nothing. */
  readonly keyFields: readonly FieldName[];
  readonly isSame: (incoming: SyncRecord, local: SyncRecord) => boolean;
  readonly conflictValue: (incoming: SyncRecord, local: SyncRecord) => string;
  readonly entityKeyValue: (incoming: SyncRecord, local: SyncRecord) => string;
}

function agree(incoming: SyncRecord, local: SyncRecord, ...fields: readonly FieldName[]): boolean {
  return fields.every((field) => {
    const value = read(incoming, field);
    return value !== '' && value === read(local, field);
  });
}

const PRODUCT_CODE_RULE: IdentityRule = {
  table: 'products',
  conflictField: 'code',
  mergeKind: 'product_code',
  keyFields: ['code'],
  isSame: (incoming, local) => agree(incoming, local, 'code'),
  conflictValue: (incoming) => read(incoming, 'code'),
  entityKeyValue: (incoming) => read(incoming, 'businessId'),
};

const SKU_RULE: IdentityRule = {
  table: 'product_skus',
  conflictField: 'sku',
  mergeKind: 'sku',
  keyFields: ['productBusinessId'],
  isSame: (incoming, local) =>
    agree(incoming, local, 'productBusinessId') &&
    (agree(incoming, local, 'sku') || agree(incoming, local, 'colorId', 'sizeId')),
  conflictValue: (incoming, local) => read(incoming, 'sku') || read(local, 'sku'),
  entityKeyValue: (incoming) => read(incoming, 'productBusinessId'),
};

const SKU_SUPPLIER_RULE: IdentityRule = {
  table: 'product_sku_suppliers',
  conflictField: 'sku_supplier',
  mergeKind: 'sku_supplier',
  keyFields: ['skuBusinessId', 'supplierId'],
  isSame: (incoming, local) => agree(incoming, local, 'skuBusinessId', 'supplierId'),
  conflictValue: (incoming) =>
    buildSkuSupplierIdentityKey(read(incoming, 'skuBusinessId'), read(incoming, 'supplierId')),
  entityKeyValue: (_, local) => read(local, 'businessId'),
};

export function detectProductCodeIdentityPullConflict({
  incomingRecord,
  localProducts,
}: {
  readonly incomingRecord: SyncRecord;
  readonly localProducts: readonly SyncRecord[];
}): IdentityConflict | undefined {
  return detectIdentityConflict(PRODUCT_CODE_RULE, incomingRecord, localProducts);
}

export function detectProductSkuIdentityPullConflict({
  incomingRecord,
  localSkus,
}: {
  readonly incomingRecord: SyncRecord;
  readonly localSkus: readonly SyncRecord[];
}): IdentityConflict | undefined {
  return detectIdentityConflict(SKU_RULE, incomingRecord, localSkus);
}

export function detectProductSkuSupplierIdentityPullConflict({
  incomingRecord,
  localLinks,
}: {
  readonly incomingRecord: SyncRecord;
  readonly localLinks: readonly SyncRecord[];
}): IdentityConflict | undefined {
  return detectIdentityConflict(SKU_SUPPLIER_RULE, incomingRecord, localLinks);
}

function detectIdentityConflict(
  rule: IdentityRule,
  incoming: SyncRecord,
  candidates: readonly SyncRecord[],
): IdentityConflict | undefined {
  const required: readonly FieldName[] = ['id', 'businessId', ...rule.keyFields];
  if (!isActiveIncomingSyncRecord(incoming) || required.some((field) => !read(incoming, field)))
    return undefined;

  const local = candidates.find(
    (candidate) =>
      hasLocalChanges(candidate) && isOtherEntity(incoming, candidate) && rule.isSame(incoming, candidate),
  );
  if (!local) return undefined;
  return {
    type: 'identity_conflict',
    table: rule.table,
    entityType: 'product',
    entityKey: { field: 'business_id', value: rule.entityKeyValue(incoming, local) },
    recordId: read(local, 'id'),
    conflictField: rule.conflictField,
    conflictValue: rule.conflictValue(incoming, local),
    localRecord: local,
    serverRecord: incoming,
    mergeKind: rule.mergeKind,
    localBusinessId: read(local, 'businessId'),
    canonicalBusinessId: read(incoming, 'businessId'),
  };
}

/** Whether the store holds changes of the row that the server hasn't accepted. */
export function hasLocalChanges({ _status }: SyncRecord): boolean {
  return typeof _status === 'string' && _status !== 'synced';
}

function isOtherEntity(incoming: SyncRecord, local: SyncRecord): boolean {
  return (['id', 'businessId'] as const).every((field) => {
    const value = read(local, field);
    return value !== '' && value !== read(incoming, field);
  });
}

/** Takes the ids as they are: callers must trim them on both sides of a comparison, or on neither. */
export function buildSkuSupplierIdentityKey(skuBusinessId: string, supplierId: string): string {
  return `${skuBusinessId}::${supplierId}`;
}
