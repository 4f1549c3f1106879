import type { AnyRow, ChangeSet } from '@marwinto/object-store';
import { convertSyncChangesToPayload, type SyncChangeSet, type SyncRecord } from '@marwinto/shared/sync';
import { isSyncManifestTable, SYNC_PUSH_DENY_TABLES } from '@marwinto/shared/tables';
import { DEFAULT_CUSTOMER } from '@marwinto/shared/tenant';
import { CUSTOMER_CREATE_FLOW_RESTORE_ACTION } from '@marwinto/shared/write-policy';

/** Wire form of everything that the server may take from this device. */
export function buildPushChanges(changes: ChangeSet): SyncChangeSet {
  const pushed = Object.entries(changes).filter(
    ([table]) => isSyncManifestTable(table) && !SYNC_PUSH_DENY_TABLES.has(table),
  );
  const payload = convertSyncChangesToPayload(Object.fromEntries(pushed));
  const { customers } = payload;
  if (!customers) return payload;
  const restored = new Set(changes.customers?.updated.filter(isRestored).map(({ id }) => id));
  const updated = customers.updated.map((record) =>
    restored.has(String(record.id)) ? markRestored(record) : record,
  );
  return { ...payload, customers: { ...customers, updated } };
}

/** A user who may only create customers may restore a deleted one, if the server is told that nothing else was meant. */
function markRestored(record: SyncRecord): SyncRecord {
  return { ...record, syncWriteAction: CUSTOMER_CREATE_FLOW_RESTORE_ACTION };
}

function isRestored({ is_deleted, phone, _changed }: AnyRow): boolean {
  return !is_deleted && (phone === DEFAULT_CUSTOMER.PHONE || _changed.split(',').includes('is_deleted'));
}
