import type { PermissionsByShop } from '@marwinto/shared/stock';
import type { SyncChangeSet, SyncRecord } from '@marwinto/shared/sync';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';
import type { SyncWriteOperation } from '@marwinto/shared/write-policy';
import type { Backend } from '../backend.ts';
import type { PastRights } from '../organisation/past-rights.ts';

/** Who pushes, and what the user may do where. */
export interface PushScope {
  readonly tenantId: string;
  readonly userId: string;
  readonly shopId: string;
  readonly permissions: readonly string[];
  readonly pastRights: readonly PastRights[];
  readonly permissionsByShop: PermissionsByShop;
}

export interface PushContext extends PushScope {
  readonly backend: Backend;
}

/** A row of a push beside what is here under its id. */
export interface PushedRow {
  readonly table: string;
  readonly id: string;
  readonly operation: SyncWriteOperation;
  /** As it was pushed; of a deletion, the row as it is here. */
  readonly record: SyncRecord;
  readonly stored: SyncRecord | undefined;
  /** Whose row has the id, when it is another tenant's. */
  readonly foreignTenantId: string | undefined;
  /** Whether the client takes it for new. It may be wrong, when an answer got lost. */
  readonly isListedAsNew: boolean;
}

/** In the order in which rows may name each other. */
export function readBatch({ backend, tenantId }: PushContext, changes: SyncChangeSet): PushedRow[] {
  const read = (table: string, id: string) => {
    const found = backend.rows.find(table, id);
    const isOwn = found?.tenantId === tenantId;
    return {
      stored: isOwn ? found?.record : undefined,
      foreignTenantId: isOwn ? undefined : found?.tenantId,
    };
  };
  return getOrderedSyncManifestTables().flatMap((table) => {
    const { created = [], updated = [], deleted = [] } = changes[table] ?? {};
    const isNew = new Set(created.map(({ id }) => id));
    // A row that is named twice is as it was named last.
    const named = new Map([...created, ...updated].map((record) => [record.id, record]));
    const pushed = Array.from(named.values(), (record): PushedRow => {
      const id = String(record.id);
      const known = read(table, id);
      const operation = known.stored ? 'update' : 'create';
      return { table, id, operation, record, ...known, isListedAsNew: isNew.has(id) };
    });
    const removed = deleted.flatMap((id): PushedRow[] => {
      const known = read(table, id);
      // What isn't here needs no deletion.
      if (!known.stored) return [];
      return [{ table, id, operation: 'delete', record: known.stored, ...known, isListedAsNew: false }];
    });
    return [...pushed, ...removed];
  });
}

export function isDeletion({ operation, record }: PushedRow): boolean {
  return operation === 'delete' || record.isDeleted === true;
}

export function textField({ record }: Pick<PushedRow, 'record'>, field: string): string {
  const value = record[field];
  return typeof value === 'string' ? value.trim() : '';
}
