/** The values that a column can hold, as the program sees them. */
export type Value = string | number | boolean | null;

export type ColumnKind = 'text' | 'number' | 'boolean' | 'date';

/**
 * One column of a table. Its modifiers are read like words: `text.optional.indexed`.
 *
 * `Stored` is the value in plain rows, `Field` the value of the model's property; they differ for dates,
 * which rows keep as milliseconds since 1970.
 */
export class Column<
  Stored extends Value = Value,
  Field = unknown,
  Access extends 'writable' | 'readonly' = 'writable' | 'readonly',
  Property extends string | undefined = string | undefined,
> {
  declare readonly types: {
    readonly stored: Stored;
    readonly field: Field;
    readonly access: Access;
    readonly property: Property;
  };
  readonly kind: ColumnKind;
  readonly isOptional: boolean = false;
  readonly isIndexed: boolean = false;
  readonly isReadonly: boolean = false;
  readonly isTrimmed: boolean = false;
  readonly isCreationTime: boolean = false;
  readonly property: string | undefined = undefined;

  constructor(traits: Pick<Column, 'kind'> & Partial<Column>) {
    this.kind = traits.kind;
    Object.assign(this, traits);
  }

  /** May be empty (null). A column without it holds '', 0 or false until it is set. */
  get optional(): Column<Stored | null, Field | null, Access, Property> {
    return new Column({ ...this, isOptional: true });
  }

  /** Has an index of its own. */
  get indexed(): Column<Stored, Field, Access, Property> {
    return new Column({ ...this, isIndexed: true });
  }

  /** Cannot be assigned through the model's property, only through its raw row. */
  get readonly(): Column<Stored, Field, 'readonly', Property> {
    return new Column({ ...this, isReadonly: true });
  }

  /** Loses leading and trailing white space when the property is set. */
  get trimmed(): Column<Stored, Field, Access, Property> {
    return new Column({ ...this, isTrimmed: true });
  }

  /** The model's property, where it is not the camel-case form of the column name. */
  named<Name extends string>(property: Name): Column<Stored, Field, Access, Name> {
    return new Column({ ...this, property });
  }
}

export const text: Column<string, string, 'writable', undefined> = new Column({ kind: 'text' });
export const number: Column<number, number, 'writable', undefined> = new Column({ kind: 'number' });
export const boolean: Column<boolean, boolean, 'writable', undefined> = new Column({ kind: 'boolean' });
export const date: Column<number, Date, 'writable', undefined> = new Column({ kind: 'date' });

/** A read-only date that the store sets when a row is created on this device. */
export const creationTime: Column<number, Date, 'readonly', undefined> = new Column({
  kind: 'date',
  isReadonly: true,
  isCreationTime: true,
});

/** A text column whose values are known: `textOf<'active' | 'inactive'>()`. */
export function textOf<Known extends string>(): Column<Known, Known, 'writable', undefined> {
  return new Column({ kind: 'text' });
}

const EMPTY: Readonly<Record<ColumnKind, Value>> = { text: '', number: 0, boolean: false, date: 0 };

export function emptyValue(column: Column): Value {
  return column.isOptional ? null : EMPTY[column.kind];
}

/** The refusal of a value that a column can't hold. */
export class UnfitValueError extends TypeError {
  override readonly name = 'UnfitValueError';
}

/**
 * Brings a value from outside the types (a server record, a raw row) into the column's form. Only lossless conversions
 * are made; any other value is refused.
 */
export function normalise(value: unknown, column: Column, table: string, name: string): Value {
  if (value === null || value === undefined) return emptyValue(column);
  switch (column.kind) {
    case 'text':
      if (typeof value === 'string') return value;
      if (typeof value === 'number' || typeof value === 'boolean') return String(value);
      break;
    case 'boolean':
      if (typeof value === 'boolean') return value;
      if (value === 1 || value === 0) return value === 1;
      break;
    case 'date':
    case 'number': {
      const number =
        value instanceof Date
          ? value.getTime()
          : typeof value === 'string' && value.trim()
            ? Number(value)
            : value;
      if (typeof number === 'number' && Number.isFinite(number)) return number;
    }
  }
  const shown = typeof value === 'object' ? JSON.stringify(value) : String(value);
  throw new UnfitValueError(`${table}.${name} cannot hold ${shown}`);
}
