import { z } from 'zod';
import { uuidSchema } from '../fields/fields.ts';
import { getDetailTablesForHeader, isDocumentEventSourcedDetailTable } from '../tables/manifest.ts';
import { isRecord } from '../text/values.ts';
import type { SyncRecord } from './payload.ts';

const codeText = (label: string) => z.string(`${label}不能为空`).trim().min(1, `${label}不能为空`);

/** How the goods of a line were called when it was written, whatever becomes of the catalogue. */
export const documentLineSnapshotDisplaySchema = z.object({
  productCode: codeText('商品货号'),
  sku: codeText('SKU'),
  colorName: codeText('颜色'),
  sizeName: codeText('尺码'),
});

export const documentLineSnapshotCoreSchema = documentLineSnapshotDisplaySchema.extend({
  skuBusinessId: uuidSchema,
  productBusinessId: uuidSchema.nullish(),
});

export const documentLineSnapshotCoreWithoutSkuBusinessIdSchema = documentLineSnapshotCoreSchema.extend({
  skuBusinessId: uuidSchema.nullish(),
});

export type DocumentLineSnapshotSchema =
  typeof documentLineSnapshotCoreSchema | typeof documentLineSnapshotCoreWithoutSkuBusinessIdSchema;

export function isDocumentLineSnapshotDetailTable(table: string): boolean {
  return isDocumentEventSourcedDetailTable(table);
}

export function getDocumentLineSnapshotSchemaForDetailTable(
  table: string,
): DocumentLineSnapshotSchema | null {
  if (!isDocumentLineSnapshotDetailTable(table)) return null;
  return table === 'purchase_return_details'
    ? documentLineSnapshotCoreWithoutSkuBusinessIdSchema
    : documentLineSnapshotCoreSchema;
}

export type DocumentDetailGroupKey = 'primary' | 'return' | 'out';

const DETAIL_GROUP_KEYS: ReadonlyMap<string, DocumentDetailGroupKey> = new Map([
  ['sales_exchange_return_details', 'return'],
  ['sales_exchange_out_details', 'out'],
]);

export function getDocumentDetailGroupKey(detailTable: string): DocumentDetailGroupKey {
  return DETAIL_GROUP_KEYS.get(detailTable) ?? 'primary';
}

export function getAllowedDocumentDetailGroups(headerTable: string): DocumentDetailGroupKey[] {
  const groups = getDetailTablesForHeader(headerTable).map(({ detailTable }) =>
    getDocumentDetailGroupKey(detailTable),
  );
  return [...new Set(groups)];
}

const detailRowsSchema = z.array(z.record(z.string(), z.unknown()));
const requiredTextSchema = z.string().trim().min(1);
const sequenceSchema = z.int().positive();

export const documentDetailGroupsSchema = z.strictObject({
  primary: detailRowsSchema.optional(),
  return: detailRowsSchema.optional(),
  out: detailRowsSchema.optional(),
});

/** One version of a whole document. */
export const documentSnapshotSchema = z
  .looseObject({
    tenantId: requiredTextSchema,
    shopId: requiredTextSchema.nullish(),
    billNo: requiredTextSchema,
    sequence: sequenceSchema,
    eventType: requiredTextSchema,
    isLatest: z.boolean(),
    eventId: uuidSchema.nullish(),
    prevEventId: uuidSchema.nullish(),
    detailGroups: documentDetailGroupsSchema.optional(),
  })
  .superRefine(
    (snapshot: SyncRecord, context) => {
      for (const key of LEGACY_GROUP_KEYS) {
        if (Object.hasOwn(snapshot, key)) context.addIssue(legacyKeyIssue(key, 'detailGroups', [key]));
      }
      refuseLegacyRowKeys(snapshot, 'detailGroups', LEGACY_SNAPSHOT_ROW_KEYS, context);
    },
    { when: isWholeRecord },
  );
export type DocumentSnapshot = z.infer<typeof documentSnapshotSchema>;

/** The server's state of a document: its latest version, and the latest rows of its lines by table. */
export const documentServerHeadSchema = z
  .looseObject({
    sequence: sequenceSchema.optional(),
    eventId: uuidSchema.optional(),
    detailHeads: z.record(z.string(), detailRowsSchema).optional(),
  })
  .superRefine(
    (head: SyncRecord, context) => {
      for (const [key, replacement] of LEGACY_HEAD_KEYS) {
        if (Object.hasOwn(head, key)) context.addIssue(legacyKeyIssue(key, replacement, [replacement]));
      }
      refuseLegacyRowKeys(head, 'detailHeads', LEGACY_HEAD_ROW_KEYS, context);
    },
    { when: isWholeRecord },
  );
export type DocumentServerHead = z.infer<typeof documentServerHeadSchema>;

type LegacyKeys = readonly (readonly [key: string, replacement: string])[];

const LEGACY_GROUP_KEYS = [
  'details',
  'items',
  'lineItems',
  'line_items',
  'returnDetails',
  'return_details',
  'returnItems',
  'return_items',
  'outDetails',
  'out_details',
  'outItems',
  'out_items',
  'exchangeDetails',
  'exchange_details',
];

const LEGACY_SNAPSHOT_ROW_KEYS: LegacyKeys = [
  ['productId', 'productBusinessId'],
  ['product_id', 'productBusinessId'],
  ['skuId', 'skuBusinessId'],
  ['sku_id', 'skuBusinessId'],
  ['unitCost', 'unitCostSnapshot'],
  ['unit_cost', 'unitCostSnapshot'],
  ['unit_cost_snapshot', 'unitCostSnapshot'],
  ['total_cost', 'totalCost'],
];

const LEGACY_HEAD_KEYS: LegacyKeys = [
  ['detail_heads', 'detailHeads'],
  ['event_id', 'eventId'],
];

const LEGACY_HEAD_ROW_KEYS: LegacyKeys = [
  ['original_detail_id', 'originalDetailId'],
  ['sku_business_id', 'skuBusinessId'],
  ['sort_order', 'sortOrder'],
  ['event_id', 'eventId'],
];

/** The legacy keys are told even when other fields fail, so that one answer names all that has to change. */
function isWholeRecord({ value }: { readonly value: unknown }): boolean {
  return isRecord(value);
}

function refuseLegacyRowKeys(
  record: SyncRecord,
  field: string,
  legacyKeys: LegacyKeys,
  context: { readonly addIssue: (issue: ReturnType<typeof legacyKeyIssue>) => void },
): void {
  const groups = record[field];
  if (!isRecord(groups)) return;
  for (const [group, rows] of Object.entries(groups)) {
    if (!Array.isArray(rows)) continue;
    rows.forEach((row: unknown, index) => {
      if (!isRecord(row)) return;
      for (const [key, replacement] of legacyKeys) {
        if (!Object.hasOwn(row, key)) continue;
        context.addIssue(legacyKeyIssue(key, replacement, [field, group, index, replacement]));
      }
    });
  }
}

function legacyKeyIssue(key: string, replacement: string, path: (string | number)[]) {
  const message = `Legacy key "${key}" is not supported. Use "${replacement}".`;
  return { code: 'custom' as const, path, message };
}
