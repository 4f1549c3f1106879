import type { Collection } from './collection.ts';
import { type Column, normalise } from './column.ts';
import {
  type AnyRow,
  type Columns,
  type FieldsOfColumns,
  propertyName,
  type RowOfColumns,
  STORE_COLUMNS,
  type Table,
} from './table.ts';

/** The change that the next batch makes to the model's row. */
export type PreparedState = 'create' | 'update' | 'delete' | null;

/**
 * One row as an object that can be changed; there is one such object per row while somebody holds it.
 * Its properties are assigned only inside `prepareCreate` and `prepareUpdate`, and a batch stores them.
 */
export abstract class Model<Row extends AnyRow = AnyRow> {
  readonly collection: Collection<Model>;
  /** The row by column name. What is written here leaves no trace in `_status` and `_changed`. */
  raw: Row;
  preparedState: PreparedState = null;
  isEditing = false;
  /** The row as it was before the prepared update. */
  before: Readonly<Row> | null = null;
  /** Models that stay in memory as long as this one does. */
  heldWith: readonly Model[] | null = null;

  constructor(collection: Collection<Model>, raw: Row) {
    this.collection = collection;
    this.raw = raw;
  }

  get id(): string {
    return this.raw.id;
  }

  prepareUpdate(change: (model: this) => void): this {
    this.assertUnprepared();
    const before = this.raw;
    this.before = before;
    // A copy takes the changes, so that the row keeps its values for those who hold it.
    this.raw = { ...before };
    this.preparedState = 'update';
    try {
      this.edit(change);
    } catch (error) {
      this.raw = before;
      this.clearPrepared();
      throw error;
    }
    this.collection.database.uncommitted.add(this);
    return this;
  }

  /** Hides the row from queries until the server has taken the deletion. */
  prepareMarkAsDeleted(): this {
    return this.prepareUpdate(({ raw }) => {
      raw._status = 'deleted';
    });
  }

  /** Removes the row without a trace for the server. */
  prepareDestroyPermanently(): this {
    this.assertUnprepared();
    this.preparedState = 'delete';
    this.collection.database.uncommitted.add(this);
    return this;
  }

  /** Sets a column, read-only or not, as a local change that waits to be pushed. */
  setColumn(name: string & keyof Row, value: unknown): void {
    const raw: AnyRow = this.raw;
    const before = raw[name];
    this.setUntracked(name, value);
    if (raw[name] === before || this.preparedState === 'create') return;
    raw._changed = withColumn(raw._changed, name);
    if (raw._status === 'synced') raw._status = 'updated';
  }

  /** Sets a column as if it had always held the value: nothing waits to be pushed because of it. */
  setUntracked(name: string & keyof Row, value: unknown): void {
    const { table } = this.collection;
    const column = table.columns[name];
    if (!column) throw new Error(`${table.name} has no column ${name}`);
    if (!this.isEditing)
      throw new Error(`${table.name}.${name} is set outside prepareCreate and prepareUpdate`);
    const raw: AnyRow = this.raw;
    raw[name] = normalise(value, column, table.name, name);
  }

  /** Drops the prepared change and takes the stored row again. Answers whether there is one. */
  revert(): boolean {
    this.clearPrepared();
    const row = this.collection.findRow(this.id);
    if (row) this.raw = row as Row;
    return row !== null;
  }

  clearPrepared(): void {
    this.preparedState = null;
    this.isEditing = false;
    this.before = null;
    this.collection.database.uncommitted.delete(this);
  }

  /** Runs a change with the properties open for assignment. */
  edit(change: (model: this) => void): void {
    this.isEditing = true;
    try {
      change(this);
    } finally {
      this.isEditing = false;
    }
  }

  /** The row of another table that a column of this one names by its id. */
  protected related<Other extends Model>(model: ModelClass<Other>, id: string | null): Other | null {
    return id ? this.collection.database.collection(model).findOptional(id) : null;
  }

  private assertUnprepared(): void {
    const { database, table } = this.collection;
    const name = `${table.name}/${this.id}`;
    if (this.preparedState) throw new Error(`${name} already has a prepared ${this.preparedState}`);
    if (database.isDrafting && database.draftedModels(table.name)?.get(this.id) !== this) {
      throw new Error(`${name} was not read by the draft that changes it`);
    }
  }
}

/** The plain row of a model: `RowOf<Product>`. */
export type RowOf<M extends Model> = Readonly<M['raw']>;

/** The same row as raw SQL reads it, where a boolean is 1 or 0. */
export type SqlRowOf<M extends Model> = {
  readonly [K in keyof M['raw']]: M['raw'][K] extends boolean | null
    ? 0 | 1 | Extract<M['raw'][K], null>
    : M['raw'][K];
};

export interface ModelClass<M extends Model = Model> {
  readonly table: Table;
  new (collection: Collection<Model>, raw: never): M;
}

const FIELDS: ReadonlySet<string> = new Set<keyof Model>([
  'collection',
  'raw',
  'preparedState',
  'isEditing',
  'before',
  'heldWith',
]);

interface ModelBase<C extends Columns> {
  readonly table: { readonly name: string; readonly columns: C };
  new (collection: Collection<Model>, raw: RowOfColumns<C>): Model<RowOfColumns<C>> & FieldsOfColumns<C>;
}

/**
 * The base class of a table's model, with a property for every column:
 *
 *     class Colour extends model('colours', { name: text.trimmed, sort_order: number.optional }) {}
 */
export function model<C extends Columns>(name: string, columns: C): ModelBase<C> {
  abstract class TableModel extends Model {
    static readonly table = { name, columns };
  }
  for (const [columnName, column] of Object.entries(columns)) {
    const property = propertyName(columnName, column);
    if (
      STORE_COLUMNS.some((own) => own === columnName) ||
      property in TableModel.prototype ||
      FIELDS.has(property)
    ) {
      throw new Error(`${name}.${columnName} has a name that is taken`);
    }
    Object.defineProperty(TableModel.prototype, property, accessor(columnName, column));
  }
  return TableModel as unknown as ModelBase<C>;
}

/** The refusal to assign a property that was declared read-only. */
export class ReadonlyFieldError extends Error {
  override readonly name = 'ReadonlyFieldError';
}

function accessor(name: string, column: Column): PropertyDescriptor {
  return {
    configurable: true,
    get:
      column.kind === 'date'
        ? function (this: Model) {
            const time = this.raw[name];
            return typeof time === 'number' ? new Date(time) : null;
          }
        : function (this: Model) {
            return this.raw[name];
          },
    set(this: Model, value: unknown) {
      if (column.isReadonly)
        throw new ReadonlyFieldError(`${this.collection.table.name}.${name} is marked read-only`);
      this.setColumn(name, column.isTrimmed && typeof value === 'string' ? value.trim() : value);
    },
  };
}

function withColumn(changed: string, name: string): string {
  if (!changed) return name;
  return changed.split(',').includes(name) ? changed : `${changed},${name}`;
}
