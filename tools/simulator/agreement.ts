import { MOBILE_MODEL_CLASSES } from '@marwinto/client-core/database';
import { type Column, normalise, type Table } from '@marwinto/object-store';
import type { SyncRecord } from '@marwinto/shared/sync';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';
import { snakeToCamel } from '@marwinto/shared/text';
import type { Till } from './till.ts';

export type ServerRows = ReadonlyMap<string, readonly SyncRecord[]>;

const tables = new Map<string, Table>(MOBILE_MODEL_CLASSES.map(({ table }) => [table.name, table]));

/** The rows of a till that differ from the server's, as sentences. */
export function differencesFromServer(till: Pick<Till, 'name' | 'rows'>, server: ServerRows): string[] {
  return getOrderedSyncManifestTables().flatMap((name) => {
    const table = tables.get(name);
    const records = server.get(name) ?? [];
    if (!table) return records.length > 0 ? [`The application has no table ${name}`] : [];
    const rows = new Map(till.rows<SyncRecord>(`select * from ${name}`).map((row) => [row.id, row]));
    const differences = records.flatMap((record) => {
      const row = rows.get(record.id);
      rows.delete(record.id);
      return row
        ? differingColumns(table, row, record).map((column) => `${till.name} has another ${name}.${column}`)
        : [`${till.name} lacks a row of ${name}: ${JSON.stringify(record)}`];
    });
    const surplus = [...rows.values()].map(
      (row) => `${till.name} alone has a row of ${name}: ${JSON.stringify(row)}`,
    );
    return [...differences, ...surplus];
  });
}

function differingColumns(table: Table, row: SyncRecord, record: SyncRecord): string[] {
  return Object.entries(table.columns).flatMap(([name, column]) => {
    const [here, there] = [row[name], record[snakeToCamel(name)]].map((value) =>
      storedForm(value, column, table.name, name),
    );
    return here === there ? [] : [`${name}, ${here} and not ${there}, in ${row.id}`];
  });
}

/** The value as it is stored, because one side may leave an empty value out where the other writes it. */
function storedForm(value: unknown, column: Column, table: string, name: string): unknown {
  const stored = normalise(value === undefined ? null : value, column, table, name);
  return typeof stored === 'boolean' ? Number(stored) : stored;
}
