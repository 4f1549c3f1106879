import { z } from 'zod';
import { getSyncTablesForMobileSchemaVersion } from '../tables/manifest.ts';
import { resolveMigrationFullBackfillTables } from '../tenant/schema-versions.ts';

/** The tables and columns that a client's migration added or changed: the next pull brings them in full. */
export const syncPullMigrationSchema = z.object({
  from: z.number(),
  tables: z.array(z.string()).readonly(),
  columns: z.array(z.object({ table: z.string(), columns: z.array(z.string()).readonly() })).readonly(),
});
export type SyncPullMigration = z.infer<typeof syncPullMigrationSchema>;

/** Leaves out what only the device knows. Nothing is sent when a migration touched nothing else. */
export function filterMigrationForSyncPull(
  migration: SyncPullMigration,
  schemaVersion: number,
): SyncPullMigration | undefined {
  const { from } = migration;
  const supported = new Set(getSyncTablesForMobileSchemaVersion(schemaVersion));
  const tables = migration.tables.filter((table) => supported.has(table));
  const columns = migration.columns
    .filter(({ table }) => supported.has(table))
    .map((entry) => ({ table: entry.table, columns: [...entry.columns] }));
  const isEmpty = tables.length === 0 && columns.length === 0;
  if (isEmpty && resolveMigrationFullBackfillTables({ from }, schemaVersion).length === 0) return undefined;
  return { from, tables, columns };
}
