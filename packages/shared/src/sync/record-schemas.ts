import { z } from 'zod';
import { toDate } from '../calendar/business-day.ts';
import { uuidSchema } from '../fields/fields.ts';
import { validateSyncRecordDecimalBounds, validateSyncRecordFieldLengths } from './field-limits.ts';
import type { SyncRecord } from './payload.ts';
import {
  hasMeaningfulValue,
  isUuid,
  type RecordRule,
  validateCustomerAssetFlow,
  validateProduct,
  validateSettlementAllocation,
  validateStockMovementSignedQuantity,
} from './record-rules.ts';
import { getDocumentLineSnapshotSchemaForDetailTable } from './snapshots.ts';
import {
  causalityFieldsSchema,
  eventSourcingFieldsSchema,
  getDateFieldsForTable,
  productHeadVersionFieldsSchema,
  resolveSyncTableContract,
  type SyncTableContract,
} from './table-contract.ts';

/** The fields of every record. Fields that no schema names are accepted and kept. */
const recordSchema = z.looseObject({
  id: uuidSchema,
  tenantId: uuidSchema.optional(),
  isDeleted: z.boolean().optional(),
  lastModified: z.number().optional(),
});
const tenantRecordSchema = recordSchema.extend({ tenantId: uuidSchema });

/** One version of a document's header or of one of its lines. */
const documentRecordSchema = tenantRecordSchema.extend({
  ...eventSourcingFieldsSchema.shape,
  ...causalityFieldsSchema.shape,
  billNo: z.string().trim().min(1),
});

const productRecordSchema = tenantRecordSchema.extend({
  ...productHeadVersionFieldsSchema.shape,
  businessId: uuidSchema,
});

export type CheckedSyncRecord = z.infer<typeof recordSchema>;
export type SyncDocumentRecord = z.infer<typeof documentRecordSchema>;
export type SyncProductRecord = z.infer<typeof productRecordSchema>;
export type SyncRecordSchema = z.ZodType<CheckedSyncRecord>;

const TABLE_RULES: ReadonlyMap<string, RecordRule> = new Map([
  ['products', validateProduct],
  ['stock_movements', validateStockMovementSignedQuantity],
  ['settlement_allocations', validateSettlementAllocation],
  ['customer_asset_flows', validateCustomerAssetFlow],
]);

const schemas = new Map<string, SyncRecordSchema>();

/** The one definition of a table's records, for whoever sends, receives or stores them. */
export function getSyncRecordSchema(table: string): SyncRecordSchema {
  const known = schemas.get(table);
  if (known) return known;
  const schema = createRecordSchema(resolveSyncTableContract(table));
  schemas.set(table, schema);
  return schema;
}

/** The record as checked. Throws the schema's error, which lists every issue. */
export function parseSyncRecord(table: string, record: unknown): CheckedSyncRecord {
  const { data, error } = getSyncRecordSchema(table).safeParse(record);
  if (!error) return data;
  // Users read it when a write is refused. By itself it would be the issues as JSON.
  error.message = error.issues.map(describeIssue).join('; ');
  throw error;
}

function describeIssue({ path, message }: z.core.$ZodIssue): string {
  const field = path.join('.');
  return message.startsWith(field) ? message : `${field} ${message}`;
}

function createRecordSchema(contract: SyncTableContract): SyncRecordSchema {
  const rules = rulesOf(contract);
  return fieldsSchemaOf(contract).superRefine((record, context) => {
    for (const rule of rules) {
      rule(record, (path, message) => {
        const steps = typeof path === 'object' ? [...path] : [path];
        context.addIssue({ code: 'custom', path: steps, message });
      });
    }
  });
}

function fieldsSchemaOf(contract: SyncTableContract): SyncRecordSchema {
  if (contract.requiresEventSourcingFields) return documentRecordSchema;
  if (contract.requiresEventTypeOnly) return productRecordSchema;
  return contract.requiresTenantId ? tenantRecordSchema : recordSchema;
}

/** In the order in which their issues are listed. */
function rulesOf({ table, entityKeyField }: SyncTableContract): RecordRule[] {
  const rules: (RecordRule | undefined)[] = [
    (record, addIssue) => validateSyncRecordFieldLengths(table, record, addIssue),
    (record, addIssue) => validateSyncRecordDecimalBounds(table, record, addIssue),
    entityKeyField && onlyEntityKey(table, entityKeyField),
    lineSnapshotRule(table),
    TABLE_RULES.get(table),
  ];
  return rules.filter((rule) => rule !== undefined);
}

/** A record that names its entity in two ways could be taken for either. */
function onlyEntityKey(table: string, own: 'billNo' | 'businessId'): RecordRule {
  const other = own === 'billNo' ? 'businessId' : 'billNo';
  return (record, addIssue) => {
    if (!hasMeaningfulValue(record[other])) return;
    addIssue(other, `Unexpected entity key "${other}" for table ${table}. Use "${own}".`);
  };
}

function lineSnapshotRule(table: string): RecordRule | undefined {
  const schema = getDocumentLineSnapshotSchemaForDetailTable(table);
  if (!schema) return undefined;
  return (record, addIssue) => {
    if (!hasMeaningfulValue(record.lineBusinessId)) {
      addIssue('lineBusinessId', `lineBusinessId is required for detail table ${table}.`);
    } else if (!isUuid(record.lineBusinessId)) {
      addIssue('lineBusinessId', `lineBusinessId must be a UUID for detail table ${table}.`);
    }
    for (const { path, message } of schema.safeParse(record).error?.issues ?? []) {
      addIssue(path, `Invalid detail snapshot field for table ${table}: ${message}`);
    }
  };
}

/** A copy of the record with its times as dates. A value that can't be read as a time stays as it is. */
export function normalizeDateFields(table: string, record: SyncRecord): SyncRecord {
  const normalized: Record<string, unknown> = { ...record };
  for (const field of getDateFieldsForTable(table)) {
    const value = record[field];
    if (typeof value === 'number') normalized[field] = new Date(value);
    if (typeof value === 'string') normalized[field] = toDate(value) ?? value;
  }
  return normalized;
}
