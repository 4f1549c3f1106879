import type { Database, Model } from '@marwinto/object-store';
import { DOCUMENT_CANCELLED_STATUS } from '@marwinto/shared/documents';
import { readSyncRecordField, type SyncConflict, type SyncRecord } from '@marwinto/shared/sync';
import { isTerminalDocumentEventType, normalizeDocumentHeaderTable } from '@marwinto/shared/tables';

/** A record that a conflict may carry of its document. */

type MaybeRecord = SyncRecord | null | undefined;

export function headerTableOf({ table }: SyncConflict): string {
  return normalizeDocumentHeaderTable(table);
}

export function localRecordOf(conflict: SyncConflict): MaybeRecord {
  return 'localRecord' in conflict ? conflict.localRecord : undefined;
}

/** The server's latest version of the document, if it has one. */
export function serverHeadOf(conflict: SyncConflict): SyncRecord | undefined {
  const head = 'serverHead' in conflict ? conflict.serverHead : undefined;
  const latest = 'serverLatestRecord' in conflict ? conflict.serverLatestRecord : undefined;
  return head ?? latest ?? undefined;
}

/** The id that the conflict itself carries: the pulled row's, when a pull has found it. */
export function readWireRecordId(conflict: SyncConflict): string {
  return 'recordId' in conflict ? conflict.recordId.trim() : '';
}

export function readLocalRecordId(conflict: SyncConflict): string {
  return readSyncRecordField(localRecordOf(conflict), 'id') || readWireRecordId(conflict);
}

/** All ids under which a conflict may be known as settled. */
export function handledIdsOf(conflict: SyncConflict): string[] {
  return [...new Set([readLocalRecordId(conflict), readWireRecordId(conflict)])].filter(Boolean);
}

export function entityKeyValueOf(conflict: SyncConflict): string {
  return ('entityKey' in conflict && conflict.entityKey?.value.trim()) || '';
}

export function isOrderEntity(conflict: SyncConflict): boolean {
  return 'entityType' in conflict && conflict.entityType === 'order';
}

export function tenantIdOf(...records: readonly MaybeRecord[]): string {
  return records.map((record) => readSyncRecordField(record, 'tenant_id', 'tenantId')).find(Boolean) ?? '';
}

export function billNoOf(conflict: SyncConflict, local: Model | undefined): string {
  return entityKeyValueOf(conflict) || readSyncRecordField(local?.raw, 'bill_no');
}

export function findLocalRow(database: Database, table: string, id: string): Model | undefined {
  return (id && database.collections.get(table)?.findOptional(id)) || undefined;
}

/** Whether a version ends its document, on whichever side it stands. */
export function isTerminalSnapshot(record: MaybeRecord): boolean {
  if (!record) return false;
  return (
    isTerminalDocumentEventType(record.event_type ?? record.eventType) ||
    (record.is_deleted ?? record.isDeleted) === true ||
    readSyncRecordField(record, 'status') === DOCUMENT_CANCELLED_STATUS
  );
}
