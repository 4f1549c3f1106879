import type { Columns, Model, ModelClass, model } from '@marwinto/object-store';

type TableModel<C extends Columns> = ReturnType<typeof model<C>>;

interface TableModelWith<Members, C extends Columns> extends Pick<TableModel<C>, 'table'> {
  new (...args: ConstructorParameters<TableModel<C>>): InstanceType<TableModel<C>> & Members;
}

/**
 * Makes a `model` that brings columns and members of its own, for tables that have these in common. A table can
 * replace a shared column; `define` is written for `Known`, the columns in the widest form that a table may give them.
 */
export function modelWith<Known extends Columns, Shared extends Known, Members>(
  shared: Shared,
  define: (name: string, columns: Known) => new (...args: never) => Members,
) {
  const tableModel = (name: string, own: Columns): unknown => define(name, { ...shared, ...own });
  // TypeScript can't derive a class from a base whose columns are still open. So `define` sees the shared columns
  // alone, and the type that each table's class derives from is put together here.
  return tableModel as <Own extends Columns>(
    name: string,
    own: Own,
  ) => TableModelWith<Members, Omit<Shared, keyof Own> & Own>;
}

/** The class by which the store finds a model's table; TypeScript knows a constructor only as some function. */
export function classOf<M extends Model>(model: M) {
  return model.constructor as ModelClass<M>;
}
