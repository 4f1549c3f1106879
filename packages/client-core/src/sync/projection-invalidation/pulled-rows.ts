import {
  type AnyCollection,
  type AnyRow,
  type Database,
  mergeRemoteRecord,
  UnfitValueError,
} from '@marwinto/object-store';
import type { SyncChangeSet, SyncRecord } from '@marwinto/shared/sync';
import { PROJECTION_SPECS, type ProjectionKind, projectionSourceTables } from '../../database/index.ts';
import { APPEND_ONLY_TABLES } from '../helpers/index.ts';

/** A row before and after a pull. A new row has no `before`, and one that goes no `after`. */
export interface PulledRow {
  readonly kind: ProjectionKind;
  readonly table: string;
  readonly before: AnyRow | undefined;
  readonly after: AnyRow | undefined;
}

/** The pulled rows that projections are made of. Read them before the changes are applied. */
export function readPulledSourceRows(database: Database, changes: SyncChangeSet): PulledRow[] {
  return Object.values(PROJECTION_SPECS).flatMap(({ kind }) =>
    projectionSourceTables(kind).flatMap((table) => {
      const rows = readPulledRows(database.collectionNamed(table), changes);
      return rows.map((row) => ({ kind, table, ...row }));
    }),
  );
}

function readPulledRows(
  collection: AnyCollection,
  changes: SyncChangeSet,
): Pick<PulledRow, 'before' | 'after'>[] {
  const { name } = collection.table;
  const { created = [], updated = [], deleted = [] } = changes[name] ?? {};
  const gone = new Set<unknown>(deleted);
  const incoming = [...created, ...updated].filter(({ id }) => !gone.has(id));
  const ids = [...incoming.map(({ id }) => String(id)), ...deleted];
  if (ids.length === 0) return [];
  const local = new Map(
    collection.sql.readByIds<AnyRow>(collection.database.storage, ids).map((row) => [row.id, row]),
  );
  return [
    ...incoming.flatMap((record) => {
      const before = local.get(String(record.id));
      // A deletion that waits to be pushed stays, whatever the server says of the row.
      if (before?._status === 'deleted') return [];
      const after = rowAfter(collection, before, record);
      return after ? [{ before, after }] : [];
    }),
    ...deleted.flatMap((id) => {
      const before = local.get(id);
      return before ? [{ before, after: undefined }] : [];
    }),
  ];
}

/** Undefined for a record that no row can hold: the pull leaves it out. */
function rowAfter(
  collection: AnyCollection,
  before: AnyRow | undefined,
  record: SyncRecord,
): AnyRow | undefined {
  try {
    if (!before) return collection.rowFrom(record);
    return mergeRemoteRecord(collection, before, record, APPEND_ONLY_TABLES.has(collection.table.name));
  } catch (error) {
    if (error instanceof UnfitValueError) return undefined;
    throw error;
  }
}
