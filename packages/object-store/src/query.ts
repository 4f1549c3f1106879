import type { Clause } from './clauses.ts';
import type { Collection } from './collection.ts';
import type { Model, RowOf } from './model.ts';
import { buildSelect, type Statement } from './query-sql.ts';

/** A question to one table. It reads only when it is asked for rows, models or a count. */
export class Query<M extends Model> {
  readonly collection: Collection<M>;
  readonly clauses: readonly Clause<M['raw']>[];

  constructor(collection: Collection<M>, clauses: readonly Clause<M['raw']>[]) {
    this.collection = collection;
    this.clauses = clauses;
  }

  /** The same question with more clauses. */
  with(...clauses: readonly Clause<M['raw']>[]): Query<M> {
    return new Query(this.collection, [...this.clauses, ...clauses]);
  }

  rows(): RowOf<M>[] {
    const { sql, params } = this.statement('rows');
    return this.collection.sql.read(this.storage, sql, params);
  }

  firstRow(): RowOf<M> | null {
    const { sql, params } = this.statement('first');
    return this.collection.sql.read<RowOf<M>>(this.storage, sql, params)[0] ?? null;
  }

  /** Row by row, for tables that should not be in memory at once. */
  iterate(): Generator<RowOf<M>> {
    const { sql, params } = this.statement('rows');
    return this.collection.sql.iterate(this.storage, sql, params);
  }

  /** The rows as models, to be changed. */
  models(): M[] {
    return this.rows().map((row) => this.collection.modelOf(row));
  }

  first(): M | null {
    const row = this.firstRow();
    return row && this.collection.modelOf(row);
  }

  count(): number {
    const { sql, params } = this.statement('count');
    return this.storage.first<{ count: number }>(sql, params)?.count ?? 0;
  }

  private get storage() {
    return this.collection.database.storage;
  }

  private statement(wanted: 'rows' | 'first' | 'count'): Statement {
    return buildSelect(this.collection.sql, this.clauses, wanted);
  }
}
