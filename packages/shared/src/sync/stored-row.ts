import { toDate } from '../calendar/business-day.ts';
import { numberOf } from '../text/values.ts';
import { keysToCamelPlain, type SyncRecord } from './payload.ts';

/** The type of a column in the local database. A date is stored as epoch milliseconds. */
export type ColumnKind = 'text' | 'number' | 'boolean' | 'date';

export interface StoredRow {
  readonly row: SyncRecord;
  /** The columns that the record gave a value without any form there. The row leaves them out. */
  readonly unreadable: readonly string[];
}

const TRUTHS: ReadonlyMap<unknown, boolean> = new Map<unknown, boolean>([
  ...[true, 1, '1', 'true'].map((yes) => [yes, true] as const),
  ...[false, 0, '0', 'false'].map((no) => [no, false] as const),
]);

/**
 * Brings a pulled row, in column names, into the form of its columns. The check of a record lets more through than a
 * column can hold: times as text, and the lists and records that others send as their JSON text.
 */
export function toStoredRow(row: SyncRecord, kinds: ReadonlyMap<string, ColumnKind>): StoredRow {
  const stored: Record<string, unknown> = { ...row };
  const unreadable: string[] = [];
  for (const [column, kind] of kinds) {
    const value = row[column];
    if (value == null) continue;
    const form = toStoredValue(value, kind);
    if (form !== undefined) {
      stored[column] = form;
    } else {
      delete stored[column];
      if (value !== '') unreadable.push(column);
    }
  }
  return { row: stored, unreadable };
}

function toStoredValue(value: unknown, kind: ColumnKind): string | number | boolean | undefined {
  switch (kind) {
    case 'text':
      return toStoredText(value);
    case 'boolean':
      return TRUTHS.get(value);
    case 'number':
      return numberOf(value);
    case 'date':
      return numberOf(value) ?? (typeof value === 'string' ? toDate(value)?.getTime() : undefined);
  }
}

function toStoredText(value: unknown): string {
  // The names inside were changed together with those of the columns.
  return typeof value === 'object' ? JSON.stringify(keysToCamelPlain(value)) : String(value);
}
