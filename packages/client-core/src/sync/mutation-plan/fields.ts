import type { Model } from '@marwinto/object-store';
import { keysToSnakePlain, type SyncRecord } from '@marwinto/shared/sync';
import { camelToSnake } from '@marwinto/shared/text';
import { toStoredRecord } from '../helpers/index.ts';

/** Sets a field as a change of this device. What only the server may set can be set here too. */
export function assignPlanField(row: Model, field: string, value: unknown): void {
  row.setColumn(columnOf(row, field), value);
}

/** Sets a field as if it had always been so. */
export function writeModelRawFieldInvisibly(row: Model, field: string, value: unknown): void {
  row.setUntracked(columnOf(row, field), value);
}

export function markAsSynced({ raw }: Model): void {
  raw._status = 'synced';
  raw._changed = '';
}

/** Takes over what the server has of a row, but for its id. What is no column of the table is left out. */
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

/** Few properties have another name than their column. */
function columnOf({ collection }: Model, field: string): string {
  const renamed = Object.entries(collection.table.columns).find(([, { property }]) => property === field);
  return renamed?.[0] ?? camelToSnake(field);
}
