/*
 * Holds the queries for unsynced rows on which the other collectors rest. A binding names a table
 * and the ways in which its rows may refer to a bill; each way is run by itself and the results
 * are joined.
 */
import { type Database, eq, type Model, notEq } from '@marwinto/object-store';
import { referenceNoCommaListContainsBillNo } from '@marwinto/shared/documents';
import type { BillNoMatchStrategy, SideEffectBinding } from '../aggregate/index.ts';

/** The rows that the server doesn't have as they are here, of one tenant or of all. */
export function fetchUnsyncedRecords(
  database: Database,
  tableName: string,
  fieldName: string,
  value: string,
  tenantId?: string,
): Model[] {
  // An empty tenant counts as none and widens the query to all tenants.
  const ofTenant = tenantId ? [eq('tenant_id', tenantId)] : [];
  return database
    .collectionNamed(tableName)
    .query(eq(fieldName, value), ...ofTenant, notEq('_status', 'synced'))
    .models();
}

export function fetchUnsyncedTenantRecords(database: Database, tableName: string, tenantId: string): Model[] {
  return database
    .collectionNamed(tableName)
    .query(eq('tenant_id', tenantId), notEq('_status', 'synced'))
    .models();
}

/** The rows of one table that name the bill. */
export function collectRecordsForBinding(
  database: Database,
  { table, matches }: SideEffectBinding,
  billNo: string,
  tenantId: string,
): Model[] {
  // A row that matches in two ways is returned once.
  return distinct(matches.flatMap((match) => collectMatches(database, table, match, billNo, tenantId)));
}

function collectMatches(
  database: Database,
  table: string,
  { kind, field }: BillNoMatchStrategy,
  billNo: string,
  tenantId: string,
): Model[] {
  if (kind === 'exact') return fetchUnsyncedRecords(database, table, field, billNo, tenantId);
  if (kind !== 'commaList') return [];
  // Equality can't find one number inside a list, so the tenant's unsynced rows of the table are
  // loaded and tested here. The cost grows with their number.
  return fetchUnsyncedTenantRecords(database, table, tenantId).filter(({ raw }) =>
    referenceNoCommaListContainsBillNo(textOf(raw[field]), billNo),
  );
}

/**
 * Compares objects by identity, so two objects with the same content both stay. The order of first
 * appearance is kept.
 */
export function distinct<Item>(items: Iterable<Item>): Item[] {
  return [...new Set(items)];
}

/**
 * Numbers, null and undefined become empty text too; nothing is converted.
 */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
