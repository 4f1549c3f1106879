import type { AnyCollection, ColumnKind } from '@marwinto/object-store';
import { type SyncRecord, toStoredRow } from '@marwinto/shared/sync';
import { snakeToCamel } from '@marwinto/shared/text';

/** Far more than any field of a shop holds, and little enough for a page of them to fit into the memory. */
const MOST_CHARACTERS = 1_000_000;

interface WireColumn {
  readonly name: string;
  readonly wireName: string;
  readonly kind: ColumnKind;
  readonly kinds: ReadonlyMap<string, ColumnKind>;
}

/** Says why a record of the server can't be taken in. */
export class UnfitRecordError extends Error {
  override readonly name = 'UnfitRecordError';
}

/** Reads the server's records into the columns of one table. What is no column is left out. */
export class RecordReader {
  private readonly columns: readonly WireColumn[];
  private readonly ownerField: string;

  constructor({ table }: AnyCollection) {
    this.columns = Object.entries(table.columns).map(([name, { kind }]) => ({
      name,
      wireName: snakeToCamel(name),
      kind,
      kinds: new Map([[name, kind]]),
    }));
    this.ownerField = table.name === 'tenants' ? 'id' : 'tenantId';
  }

  /** Throws `UnfitRecordError` for a record of another tenant, or with a value that its column can't hold. */
  read(record: SyncRecord, tenantId: string | undefined): SyncRecord {
    this.assertOwner(record, tenantId);
    const row: Record<string, unknown> = { id: record.id };
    for (const column of this.columns) {
      const value = record[column.wireName];
      if (value !== undefined) row[column.name] = storedValue(column, value);
    }
    return row;
  }

  private assertOwner(record: SyncRecord, tenantId: string | undefined): void {
    if (tenantId !== undefined && record[this.ownerField] !== tenantId) {
      throw new UnfitRecordError('The record belongs to another tenant');
    }
  }
}

function storedValue(column: WireColumn, value: unknown): unknown {
  if (value === null || isInForm(column.kind, value)) return value;
  const { row, unreadable } = toStoredRow({ [column.name]: value }, column.kinds);
  const stored = row[column.name];
  if (unreadable.length === 0 && !isTooLong(stored)) return stored;
  throw new UnfitRecordError(`${column.name} can't hold its value`);
}

function isInForm(kind: ColumnKind, value: unknown): boolean {
  switch (typeof value) {
    case 'string':
      return kind === 'text' && !isTooLong(value);
    case 'number':
      return (kind === 'number' || kind === 'date') && Number.isFinite(value);
    case 'boolean':
      return kind === 'boolean';
    default:
      return false;
  }
}

function isTooLong(value: unknown): boolean {
  return typeof value === 'string' && value.length > MOST_CHARACTERS;
}
