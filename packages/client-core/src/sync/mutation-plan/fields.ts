import type { Model } from '@marwinto/object-store';
import { keysToSnakePlain, type SyncRecord } from '@marwinto/shared/sync';
import { camelToSnake } from '@marwinto/shared/text';
import { toStoredRecord } from '../helpers/index.ts';

/** Sets a field as a change of this device, even one that only the server may set. */
export function assignPlanField(row: Model, field: string, value: unknown): void {
  row.setColumn(columnOf(row, field), value);
}

/** Sets a field without a change to push. */
export function writeModelRawFieldInvisibly(row: Model, field: string, value: unknown): void {
  row.setUntracked(columnOf(row, field), value);
}

export function markAsSynced({ raw }: Model): void {
  raw._status = 'synced';
  raw._changed = '';
}

/** Copies the server's values into a row, except the id. Fields without a column are left out. */
export function applyServerRecordToRaw(row: Model, serverRecord: SyncRecord): void {
  const { columns } = row.collection.table;
  const stored = toStoredRecord(row.collection, keysToSnakePlain(serverRecord));
  for (const [column, value] of Object.entries(stored.row)) {
    if (Object.hasOwn(columns, column)) row.setUntracked(column, value);
  }
}

export function readModelTenantId({ raw }: Model): string {
  return typeof raw.tenant_id === 'string' ? raw.tenant_id : '';
}

/** The column of a property. Only a few properties have another name than their column. */
function columnOf({ collection }: Model, field: string): string {
  const renamed = Object.entries(collection.table.columns).find(([, { property }]) => property === field);
  return renamed?.[0] ?? camelToSnake(field);
}
