import type { Clause } from './clauses.ts';
import { normalise } from './column.ts';
import type { Database } from './database.ts';
import { HeldModels } from './held-models.ts';
import { generateId } from './ids.ts';
import type { Model, ModelClass, RowOf } from './model.ts';
import { Query } from './query.ts';
import type { AnyRow, SyncStatus, Table } from './table.ts';
import { TableSql } from './table-sql.ts';

export class RowNotFoundError extends Error {
  override readonly name = 'RowNotFoundError';
  readonly table: string;
  readonly id: string;

  constructor(table: string, id: string) {
    super(`${table}/${id} not found`);
    this.table = table;
    this.id = id;
  }
}

const STATUSES: ReadonlySet<unknown> = new Set<SyncStatus>(['synced', 'created', 'updated', 'deleted']);

/** The rows of one table of one database. */
export class Collection<M extends Model> {
  readonly database: Database;
  readonly table: Table;
  readonly sql: TableSql;
  private readonly modelClass: ModelClass<M>;
  private readonly models = new HeldModels<M>();

  constructor(database: Database, modelClass: ModelClass<M>) {
    this.database = database;
    this.modelClass = modelClass;
    this.table = modelClass.table;
    this.sql = new TableSql(modelClass.table);
  }

  /** A question that reads nothing before it is asked for rows, models or a count. Rows marked as deleted are left out. */
  query(...clauses: readonly Clause<M['raw']>[]): Query<M> {
    return new Query(this, clauses);
  }

  /** Fails with `RowNotFoundError` when no row has the id. */
  find(id: string): M {
    const model = this.findOptional(id);
    if (!model) throw new RowNotFoundError(this.table.name, id);
    return model;
  }

  findOptional(id: string): M | null {
    const row = this.findRow(id);
    return row && row._status !== 'deleted' ? this.modelOf(row) : null;
  }

  /** The stored row, also when it is marked as deleted. */
  findRow(id: string): RowOf<M> | null {
    const [row] = this.sql.readByIds<RowOf<M>>(this.database.storage, [id]);
    return row ?? null;
  }

  /** The ids of the rows that are marked as deleted and wait to be pushed. */
  deletedIds(): string[] {
    return this.sql.readByStatus(this.database.storage, 'deleted').map(({ id }) => id);
  }

  /** A new row that the next batch stores. */
  prepareCreate(build: (model: M) => void): M {
    const raw: AnyRow = { ...this.sql.emptyRow, id: generateId() };
    for (const name of this.sql.creationTimes) raw[name] = Date.now();
    return this.prepareNew(raw, build);
  }

  /** A new row with the values of another, its id and status included; keys that are no columns are left out. */
  prepareCreateFromRaw(source: Readonly<Record<string, unknown>>): M {
    return this.prepareNew(this.rowFrom(source));
  }

  /** The model of a row, if somebody still holds it. */
  held(id: string): M | undefined {
    return this.currentModels.get(id);
  }

  /** The one model of a row just read. Without a prepared change it takes the row's values. */
  modelOf(row: RowOf<M>): M {
    const held = this.held(row.id);
    if (held) {
      if (!held.preparedState) held.raw = row;
      return held;
    }
    const model = this.build(row);
    this.currentModels.add(model);
    return model;
  }

  /** Brings a record from outside into the form of this table's rows. */
  rowFrom(source: Readonly<Record<string, unknown>>): AnyRow {
    const raw: AnyRow = {
      id: typeof source.id === 'string' && source.id ? source.id : generateId(),
      _status: STATUSES.has(source._status) ? (source._status as SyncStatus) : 'created',
      _changed: typeof source._changed === 'string' ? source._changed : '',
    };
    for (const { name, column } of this.sql.columns)
      raw[name] = normalise(source[name], column, this.table.name, name);
    return raw;
  }

  /** Writes a model's prepared change, inside the transaction of a batch. */
  store(model: M): void {
    const { storage } = this.database;
    switch (model.preparedState) {
      case 'create':
        this.sql.insert(storage, model.raw);
        break;
      case 'update':
        // Without this error, a change to a row that was removed meanwhile would be lost silently.
        if (!this.sql.update(storage, model.before ?? model.raw, model.raw)) {
          throw new RowNotFoundError(this.table.name, model.id);
        }
        break;
      case 'delete':
        this.sql.delete(storage, [model.id]);
        break;
      default:
        throw new Error(`${this.table.name}/${model.id} has no prepared change`);
    }
  }

  /** Makes a model whose change is stored an ordinary one. */
  settle(model: M): void {
    if (model.preparedState === 'create') this.models.add(model);
    // A draft has changed a copy.
    else if (model.preparedState === 'update') this.refresh([model.raw as RowOf<M>]);
    model.clearPrepared();
  }

  /** Gives rows that were stored past the models to those that hold them. */
  refresh(rows: readonly RowOf<M>[]): void {
    for (const row of rows) {
      const model = this.held(row.id);
      if (model && !model.preparedState) model.raw = row;
    }
  }

  private get currentModels(): HeldModels<M> {
    return (this.database.draftedModels(this.table.name) as HeldModels<M> | undefined) ?? this.models;
  }

  private prepareNew(raw: Readonly<AnyRow>, build: (model: M) => void = () => undefined): M {
    const model = this.build(raw);
    model.preparedState = 'create';
    model.edit(build);
    const { database } = this;
    if (database.isWriting || database.isDrafting) database.uncommitted.add(model);
    return model;
  }

  private build(raw: Readonly<AnyRow>): M {
    return new this.modelClass(this as unknown as Collection<Model>, raw as never);
  }
}
