import { z } from 'zod';
import { uuidSchema, wholeNumberSchema } from '../fields/fields.ts';
import { getSyncManifestEntry, type SyncStrategy } from '../tables/manifest-entries.ts';

/** The requirements for every record of a table. */
export interface SyncTableContract {
  readonly table: string;
  readonly strategy: SyncStrategy;
  readonly fkFields: readonly string[];
  readonly dateFields: readonly string[];
  readonly requiresTenantId: boolean;
  readonly requiresEventSourcingFields: boolean;
  readonly requiresEventTypeOnly: boolean;
  readonly requiresBusinessId: boolean;
  readonly requiresSortOrder: boolean;
  readonly entityKeyField?: 'billNo' | 'businessId';
  readonly mobilePullFields?: readonly string[];
}

/** Fields that hold times, on whatever table they stand. */
export const COMMON_DATE_FIELDS: readonly string[] = [
  'createdAt',
  'lastModified',
  'receiptDate',
  'paymentDate',
  'expenseDate',
  'flowDate',
  'checkDate',
  'billDate',
  'operatedAt',
  'occurredAt',
  'expiresAt',
  'deletedAt',
  'cancelledAt',
  'completedAt',
  'effectiveAt',
  'lastLoginAt',
  'birthday',
  'allocatedAt',
  'startedAt',
];

/** Fields that hold a UUID or nothing, on whatever table they stand. */
export const COMMON_FK_FIELDS: readonly string[] = [
  'tenantId',
  'shopId',
  'userId',
  'customerId',
  'supplierId',
  'orderId',
  'productId',
  'skuId',
  'skuBusinessId',
  'productBusinessId',
  'locationId',
  'roleId',
  'memberLevelId',
  'categoryId',
  'brandId',
  'sizeId',
  'colorId',
  'paymentId',
  'receiptId',
  'exchangeId',
  'returnId',
  'checkId',
  'transferId',
  'originalOrderId',
  'originalDetailId',
  'operatedBy',
  'createdBy',
  'adjustedBy',
  'completedBy',
  'cancelledBy',
  'allocatedBy',
  'referenceId',
];

const sequenceSchema = wholeNumberSchema.min(1);
const eventTypeSchema = z.string().min(1);
const prevEventIdSchema = uuidSchema.nullable().optional();

export const eventSourcingFieldsSchema = z.object({
  sequence: sequenceSchema,
  eventType: eventTypeSchema,
  isLatest: z.boolean(),
});

export const causalityFieldsSchema = z.object({ eventId: uuidSchema, prevEventId: prevEventIdSchema });

export const productHeadVersionFieldsSchema = z.object({
  eventType: eventTypeSchema,
  sequence: sequenceSchema.optional(),
  isLatest: z.boolean().optional(),
  eventId: uuidSchema.optional(),
  prevEventId: prevEventIdSchema,
});

const WIRE_KEY_FIELDS = { bill_no: 'billNo', business_id: 'businessId' } as const;

export function getTableContract(table: string): SyncTableContract {
  const { strategy, executionKind, entityKeyField, requiresSortOrder, mobilePullFields } =
    getSyncManifestEntry(table);
  return {
    table,
    strategy,
    fkFields: COMMON_FK_FIELDS,
    dateFields: COMMON_DATE_FIELDS,
    requiresTenantId: table !== 'tenants',
    requiresEventSourcingFields: strategy === 'DOCUMENT_EVENT_SOURCED',
    requiresEventTypeOnly: executionKind === 'product_lww',
    requiresBusinessId: entityKeyField === 'business_id',
    requiresSortOrder: requiresSortOrder ?? false,
    ...(entityKeyField && { entityKeyField: WIRE_KEY_FIELDS[entityKeyField] }),
    ...(mobilePullFields && { mobilePullFields }),
  };
}

export { getTableContract as resolveSyncTableContract };

export function getDateFieldsForTable(table: string): readonly string[] {
  return getTableContract(table).dateFields;
}

export function getFkFieldsForTable(table: string): readonly string[] {
  return getTableContract(table).fkFields;
}
