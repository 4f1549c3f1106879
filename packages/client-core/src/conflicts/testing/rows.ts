import type { AnyRow, Database } from '@marwinto/object-store';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';

export type RowsByTable = Readonly<Record<string, readonly Partial<AnyRow>[]>>;

export const TENANT = 't';

/** Stores rows of one tenant that wait to be pushed, unless they say otherwise. */
export function storeWaiting(database: Database, tables: RowsByTable): Promise<void> {
  return database.write(() =>
    database.batch(
      Object.entries(tables).flatMap(([table, rows]) =>
        rows.map((row) =>
          database
            .collectionNamed(table)
            .prepareCreateFromRaw({ tenant_id: TENANT, _status: 'created', ...row }),
        ),
      ),
    ),
  );
}

/** One column of all rows of a table, by their ids. */
export function columnOf(
  database: Database,
  table: string,
  column: string,
): Readonly<Record<string, unknown>> {
  const rows = database.collectionNamed(table).query().rows();
  return Object.fromEntries(rows.map((row) => [row.id, row[column]]));
}

/** The ids of the rows that are left, by table. Tables without any are left out. */
export function idsIn(database: Database): Readonly<Record<string, readonly string[]>> {
  return Object.fromEntries(
    getOrderedSyncManifestTables().flatMap((table) => {
      const ids = Object.keys(columnOf(database, table, 'id'));
      return ids.length > 0 ? [[table, ids.sort()]] : [];
    }),
  );
}
