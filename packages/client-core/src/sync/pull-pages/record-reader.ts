import { type AnyCollection, type ColumnKind, normalise, type Value } from '@marwinto/object-store';
import { type SyncRecord, toStoredRow } from '@marwinto/shared/sync';
import { snakeToCamel } from '@marwinto/shared/text';

/** Far more than any field of a shop holds, and little enough for a page of them to fit into the memory. */
const MOST_CHARACTERS = 1_000_000;

interface WireColumn {
  readonly name: string;
  readonly wireName: string;
  readonly kind: ColumnKind;
  readonly kinds: ReadonlyMap<string, ColumnKind>;
  readonly emptyValue: Value;
}

/** Says why a record of the server can't be taken in. */
export class UnfitRecordError extends Error {
  override readonly name = 'UnfitRecordError';
}

/** Reads the server's records into the columns of one table. Fields without a column are left out. */
export class RecordReader {
  private readonly columns: readonly WireColumn[];
  private readonly ownerField: string;

  constructor({ table }: AnyCollection) {
    this.columns = Object.entries(table.columns).map(([name, column]) => ({
      name,
      wireName: snakeToCamel(name),
      kind: column.kind,
      kinds: new Map([[name, column.kind]]),
      emptyValue: normalise(null, column, table.name, name),
    }));
    this.ownerField = table.name === 'tenants' ? 'id' : 'tenantId';
  }

  /**
   * The record as a row; columns that it leaves out are missing. Throws `UnfitRecordError` for a record of another tenant,
   * or with a value that its column can't hold.
   */
  readRow(record: SyncRecord, tenantId: string): SyncRecord {
    this.assertOwner(record, tenantId);
    const row: Record<string, unknown> = { id: record.id };
    for (const column of this.columns) {
      const value = record[column.wireName];
      if (value !== undefined) row[column.name] = storedValue(column, value);
    }
    return row;
  }

  /** Like `readRow`, but as the values of a new row in the order of the table's columns. */
  readValues(record: SyncRecord, tenantId: string): Value[] {
    this.assertOwner(record, tenantId);
    if (typeof record.id !== 'string' || !record.id) throw new UnfitRecordError('The record has no id');
    const { columns } = this;
    const values = new Array<Value>(columns.length + 3);
    values[0] = record.id;
    values[1] = 'synced';
    values[2] = '';
    for (let index = 0; index < columns.length; index++) {
      const column = columns[index] as WireColumn;
      const value = record[column.wireName];
      values[index + 3] = (value == null ? undefined : storedValue(column, value)) ?? column.emptyValue;
    }
    return values;
  }

  private assertOwner(record: SyncRecord, tenantId: string): void {
    if (record[this.ownerField] !== tenantId) {
      throw new UnfitRecordError('The record belongs to another tenant');
    }
  }
}

function storedValue(column: WireColumn, value: unknown): Value | undefined {
  if (value === null || isInForm(column.kind, value)) return value;
  const { row, unreadable } = toStoredRow({ [column.name]: value }, column.kinds);
  const stored = row[column.name] as Value | undefined;
  if (unreadable.length === 0 && !isTooLong(stored)) return stored;
  throw new UnfitRecordError(`${column.name} can't hold its value`);
}

function isInForm(kind: ColumnKind, value: unknown): value is Value {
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
