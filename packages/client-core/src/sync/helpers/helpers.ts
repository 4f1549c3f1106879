import type { AnyCollection, ColumnKind, Database, Table } from '@marwinto/object-store';
import { type StoredRow, type SyncConflict, type SyncRecord, toStoredRow } from '@marwinto/shared/sync';
import { getOrderedSyncManifestTables, getSyncStrategy } from '@marwinto/shared/tables';
import { isNonBlankText } from '@marwinto/shared/text';
import { buildConflictKey } from '../conflict-key.ts';

export { isSyncConvergenceError as isConvergenceErrorCode } from '@marwinto/shared/sync';

/** The tables whose rows never change: the server's copy holds, whatever is here. */
export const APPEND_ONLY_TABLES: ReadonlySet<string> = new Set(
  getOrderedSyncManifestTables().filter((table) => getSyncStrategy(table) === 'APPEND_ONLY'),
);

/** A record of the server in the form that the table's columns can hold. */
export function toStoredRecord({ table }: Pick<AnyCollection, 'table'>, record: SyncRecord): StoredRow {
  const kinds = kindsOfTables.get(table) ?? kindsOf(table);
  kindsOfTables.set(table, kinds);
  return toStoredRow(record, kinds);
}

const kindsOfTables = new WeakMap<Table, ReadonlyMap<string, ColumnKind>>();

function kindsOf({ columns }: Table): ReadonlyMap<string, ColumnKind> {
  return new Map(Object.entries(columns).map(([name, { kind }]) => [name, kind]));
}

export function findRequestRecord(records: readonly SyncRecord[] | undefined, id: string): SyncRecord | null {
  return records?.find((record) => record.id === id) ?? null;
}

/** The first of the fields that holds more than blanks, trimmed. */
export function readStringField(
  record: SyncRecord | null | undefined,
  ...fields: readonly string[]
): string | undefined {
  return fields
    .map((field) => record?.[field])
    .find(isNonBlankText)
    ?.trim();
}

/** Keeps the first report of each conflict, since the server may report one in several ways. */
export function dedupeConflicts(conflicts: readonly SyncConflict[]): SyncConflict[] {
  const first = new Map<string, SyncConflict>();
  for (const conflict of conflicts) {
    const key = buildConflictKey(conflict);
    if (!first.has(key)) first.set(key, conflict);
  }
  return [...first.values()];
}

export function readLocalTenantIds({ storage }: Database): string[] {
  return storage.all<{ id: string }>('select id from tenants').map(({ id }) => id);
}
