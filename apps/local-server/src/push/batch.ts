import type { PermissionsByShop } from '@marwinto/shared/stock';
import { getDateFieldsForTable, type SyncChangeSet, type SyncRecord } from '@marwinto/shared/sync';
import { getOrderedSyncManifestTables, getSyncStrategy } from '@marwinto/shared/tables';
import { CUSTOMER_CREATE_FLOW_RESTORE_ACTION, type SyncWriteOperation } from '@marwinto/shared/write-policy';
import type { Backend } from '../backend.ts';
import type { PastRights } from '../organisation/past-rights.ts';
import { readSentRow, type SentRow } from '../store/index.ts';
import { isInFuture } from '../trades/future.ts';

/** The user who pushes, with the rights in each shop. */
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

/**
 * A pushed row beside the stored one with its id. The checks judge `record`, which is what will be stored: a row that
 * is never changed stays as it is stored, whatever comes under its id.
 */
export interface PushedRow extends SentRow {
  readonly table: string;
  readonly id: string;
  readonly operation: SyncWriteOperation;
  /** The row as it came. A client that is refused gets it back. */
  readonly sent: SyncRecord;
  /** The row as the client has it, also where `record` keeps the stored one. */
  readonly claimed: SyncRecord;
  /** Whether the row creates a deleted customer again, which no column tells. */
  readonly isBroughtBack: boolean;
  readonly stored: SyncRecord | undefined;
  /** The tenant that owns the row with this id, when it is another one. */
  readonly foreignTenantId: string | undefined;
  /** Whether the client lists the row as new. A client that has lost an answer is wrong about it. */
  readonly isListedAsNew: boolean;
}

/** Reads the pushed rows, in the order in which they may name each other. */
export function readBatch({ backend, tenantId, userId }: PushContext, changes: SyncChangeSet): PushedRow[] {
  const now = backend.now();
  const read = (table: string, id: string) => {
    const found = backend.rows.find(table, id);
    const isOwn = found?.tenantId === tenantId;
    return {
      stored: isOwn ? found?.record : undefined,
      foreignTenantId: isOwn ? undefined : found?.tenantId,
    };
  };
  return getOrderedSyncManifestTables().flatMap((table) => {
    const isChangeable = getSyncStrategy(table) === 'LWW';
    const { created = [], updated = [], deleted = [] } = changes[table] ?? {};
    const isNew = new Set(created.map(({ id }) => id));
    // Of a row that is named twice, the last record counts.
    const named = new Map([...created, ...updated].map((record) => [record.id, record]));
    const pushed = Array.from(named.values(), (sent): PushedRow => {
      const id = String(sent.id);
      const known = read(table, id);
      const { record: claimed, unfit } = readSentRow(table, sent, known.stored);
      const lasting = isChangeable ? claimed : known.stored;
      return {
        table,
        id,
        sent,
        claimed,
        ...known,
        unfit,
        record: (known.stored && lasting) ?? completeNew(table, claimed, userId, now),
        operation: known.stored ? 'update' : 'create',
        isBroughtBack: sent.syncWriteAction === CUSTOMER_CREATE_FLOW_RESTORE_ACTION,
        isListedAsNew: isNew.has(id),
      };
    });
    const removed = deleted.flatMap((id): PushedRow[] => {
      const { stored, foreignTenantId } = read(table, id);
      // A row that isn't here needs no deletion.
      if (!stored) return [];
      return [
        {
          table,
          id,
          stored,
          foreignTenantId,
          record: stored,
          sent: stored,
          claimed: stored,
          operation: 'delete',
          unfit: [],
          isBroughtBack: false,
          isListedAsNew: false,
        },
      ];
    });
    return [...pushed, ...removed];
  });
}

/** Completes a new row where a till may leave a value open, or have it wrong by its clock. */
function completeNew(table: string, record: SyncRecord, userId: string, now: number): SyncRecord {
  // Money without an author would lie in nobody's drawer. Later versions keep the author of the first.
  const isFirst = (record.sequence ?? 1) === 1;
  const authors = ['operatedBy', 'userId', ...(isFirst ? ['createdBy'] : [])];
  const nameless = authors.filter((field) => record[field] === '');
  // Rows that are dated to a coming day would be in no drawer and no report until then.
  const dates = getSyncStrategy(table) === 'LWW' ? [] : getDateFieldsForTable(table);
  const ahead = dates.filter((field) => isInFuture(Number(record[field]), now));
  const corrections = [
    ...nameless.map((field) => [field, userId] as const),
    ...ahead.map((field) => [field, now] as const),
  ];
  return { ...record, ...Object.fromEntries(corrections) };
}

/** The written rows without the deletions, in the form in which the shared rules read a push. */
export function changesIn(batch: readonly PushedRow[]): SyncChangeSet {
  const written = batch.filter(({ operation }) => operation !== 'delete');
  const tables = Array.from(
    Map.groupBy(written, ({ table }) => table),
    ([table, rows]) => [table, { created: rows.map(({ record }) => record), updated: [], deleted: [] }],
  );
  return Object.fromEntries(tables);
}

export function isDeletion({ operation, record }: PushedRow): boolean {
  return operation === 'delete' || record.isDeleted === true;
}

export function textField({ record }: Pick<PushedRow, 'record'>, field: string): string {
  const value = record[field];
  return typeof value === 'string' ? value.trim() : '';
}
