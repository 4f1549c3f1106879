import type { z } from 'zod';
import {
  getEntityKeyFieldForTable,
  getEntityTypeForTable,
  isDocumentEventSourcedTable,
} from '../tables/manifest.ts';
import { getSyncManifestEntry, isSyncManifestTable } from '../tables/manifest-entries.ts';
import { readField } from '../text/values.ts';
import type {
  RejectedMutation,
  SequenceConflict,
  SyncEntityKey,
  UniqueConstraintMerge,
} from './conflict-records.ts';
import {
  hasLocalChanges,
  readProductAggregateBusinessId,
  readSyncRecordField,
} from './identity-conflicts.ts';
import type { SyncChangeSetInput, SyncRecord } from './payload.ts';
import { getSyncRecordSchema } from './record-schemas.ts';

export * from './conflict-records.ts';

/** The fields, by table, in which two rows with different ids can't have the same value. */
const UNIQUE_FIELDS: ReadonlyMap<string, readonly string[]> = new Map([
  ['suppliers', ['name']],
  ['customers', ['phone']],
  ['product_unit_conversions', ['productBusinessId']],
]);
export const UNIQUE_MERGE_TABLES: readonly string[] = [...UNIQUE_FIELDS.keys()];

export function getUniqueFieldsForTable(table: string): readonly string[] {
  return UNIQUE_FIELDS.get(table) ?? [];
}

/** The server's refusal of one pushed row. */
export interface MutationRefusal
  extends Pick<
    RejectedMutation,
    | 'table'
    | 'recordId'
    | 'operation'
    | 'code'
    | 'message'
    | 'field'
    | 'context'
    | 'localRecord'
    | 'serverRecord'
  > {
  /** The row's bill number or business id. */
  readonly entityKeyValue?: string | null | undefined;
}

export function buildRejectedMutationConflict({
  entityKeyValue,
  localRecord,
  ...refusal
}: MutationRefusal): RejectedMutation {
  return {
    type: 'rejected_mutation',
    ...refusal,
    ...resolveRejectedMutationEntityKey(refusal.table, entityKeyValue),
    localRecord: localRecord ?? { id: refusal.recordId },
  };
}

export function resolveRejectedMutationEntityKey(
  table: string,
  entityKeyValue: string | null | undefined,
): Pick<RejectedMutation, 'entityType' | 'entityKey'> {
  const value = entityKeyValue?.trim();
  if (!value) return {};
  const entityType = isSyncManifestTable(table) ? getSyncManifestEntry(table).entityType : undefined;
  const entityKey = { field: getEntityKeyFieldForTable(table) ?? 'bill_no', value };
  return entityType ? { entityType, entityKey } : { entityKey };
}

/** Whether a pulled version has the number of a version that was written here and isn't pushed yet. */
export function detectSequenceConflict({
  table,
  entityKey,
  localRecords,
  incomingRecord,
  serverMaxSequence,
  serverLatestRecord,
}: {
  readonly table: string;
  readonly entityKey: SyncEntityKey;
  readonly localRecords: readonly SyncRecord[];
  readonly incomingRecord: SyncRecord;
  readonly serverMaxSequence: number;
  readonly serverLatestRecord: SyncRecord | null;
}): SequenceConflict | undefined {
  const { id, sequence } = incomingRecord;
  const local = localRecords.find((record) => record.sequence === sequence && record.id !== id);
  if (!local || !hasLocalChanges(local)) return undefined;
  return {
    type: 'sequence_conflict',
    table,
    entityType: getEntityTypeForTable(table),
    entityKey,
    recordId: readSyncRecordField(incomingRecord, 'id'),
    localSequence: typeof sequence === 'number' ? sequence : undefined,
    serverMaxSequence,
    localRecord: { ...local },
    serverLatestRecord,
  };
}

/** Whether a pulled row has a unique value that a row created here and not pushed yet has too. */
export function detectUniqueConstraintConflict({
  table,
  localRecords,
  incomingRecord,
  uniqueFields,
}: {
  readonly table: string;
  readonly localRecords: readonly SyncRecord[];
  readonly incomingRecord: SyncRecord;
  readonly uniqueFields: readonly string[];
}): UniqueConstraintMerge | undefined {
  for (const field of uniqueFields) {
    const value = readField(incomingRecord, field);
    if (value == null) continue;
    const local = localRecords.find(
      (record) =>
        record.id !== incomingRecord.id &&
        readField(record, field) === value &&
        hasLocalChanges(record) &&
        !isFreedByDeletion(table, record),
    );
    if (!local) continue;
    return {
      type: 'unique_constraint_merge',
      table,
      localId: readSyncRecordField(local, 'id'),
      serverId: readSyncRecordField(incomingRecord, 'id'),
      conflictField: field,
      conflictValue: value,
      localRecord: local,
      serverRecord: incomingRecord,
    };
  }
  return undefined;
}

/** A deleted conversion leaves its product free for another; a deleted partner keeps its name or number. */
function isFreedByDeletion(table: string, record: SyncRecord): boolean {
  return table === 'product_unit_conversions' && readField(record, 'isDeleted') === true;
}

export function isProductRejectedMutation({
  entityType,
  table,
}: Pick<RejectedMutation, 'entityType' | 'table'>): boolean {
  return entityType === 'product' || getSyncManifestEntry(table).executionKind === 'product_lww';
}

/** How the row that an update changed gets back to what the server holds. */
export type RejectedUpdateRecoveryStrategy =
  | { readonly kind: 'productRollbackOnly'; readonly requiresServerRecord: false }
  | { readonly kind: 'lwwSnapshotRestore'; readonly requiresServerRecord: true };

export function resolveRejectedUpdateRecoveryStrategy(
  conflict: Pick<RejectedMutation, 'operation' | 'entityType' | 'table'>,
): RejectedUpdateRecoveryStrategy | undefined {
  if (conflict.operation !== 'update') return undefined;
  const { strategy } = getSyncManifestEntry(conflict.table);
  if (isProductRejectedMutation(conflict))
    return { kind: 'productRollbackOnly', requiresServerRecord: false };
  return strategy === 'LWW' ? { kind: 'lwwSnapshotRestore', requiresServerRecord: true } : undefined;
}

export function rejectedUpdateRequiresServerSnapshot(
  conflict: Pick<RejectedMutation, 'operation' | 'entityType' | 'table'>,
): boolean {
  return resolveRejectedUpdateRecoveryStrategy(conflict)?.requiresServerRecord ?? false;
}

/** The unit that is decided together with the refused row: its product, its document, or the row alone. */
export type RejectedMutationScope =
  | { readonly kind: 'product'; readonly entityKey: SyncEntityKey }
  | { readonly kind: 'order'; readonly entityKey: SyncEntityKey }
  | { readonly kind: 'lww' };

export function resolveRejectedMutationIntentScope(
  conflict: Pick<RejectedMutation, 'entityKey' | 'entityType' | 'table' | 'localRecord'>,
): RejectedMutationScope {
  const { entityKey, table, localRecord } = conflict;
  if (entityKey?.value) {
    if (isProductRejectedMutation(conflict)) return { kind: 'product', entityKey };
    return isDocumentEventSourcedTable(table) ? { kind: 'order', entityKey } : { kind: 'lww' };
  }
  if (!isProductRejectedMutation(conflict)) return { kind: 'lww' };
  const value = readProductAggregateBusinessId(table, localRecord);
  return value ? { kind: 'product', entityKey: { field: 'business_id', value } } : { kind: 'lww' };
}

/** Checks every record of a push by the schema of its table, and lists all that is wrong with all of them. */
export function refineSyncPushPayload(
  payload: { readonly changes: SyncChangeSetInput },
  issues: {
    readonly addIssue: (issue: { code: 'custom'; path: PropertyKey[]; message: string }) => void;
  },
): void {
  const report = (path: PropertyKey[], message: string) =>
    issues.addIssue({ code: 'custom', path: ['changes', ...path], message });

  for (const [table, changes] of Object.entries(payload.changes ?? {})) {
    if (!isSyncManifestTable(table)) {
      report([table], `Unknown sync table: ${table}`);
      continue;
    }
    const schema = getSyncRecordSchema(table);
    for (const bucket of ['created', 'updated'] as const) {
      changes?.[bucket]?.forEach((record, index) => {
        for (const { path, message } of findRecordIssues(schema, record)) {
          report([table, bucket, index, ...path], message);
        }
      });
    }
  }
}

function findRecordIssues(
  schema: z.ZodType,
  record: unknown,
): readonly { readonly path: readonly PropertyKey[]; readonly message: string }[] {
  try {
    return schema.safeParse(record).error?.issues ?? [];
  } catch (error) {
    const message = error instanceof Error ? error.message : '';
    return [{ path: [], message: message || 'Invalid sync record payload' }];
  }
}
