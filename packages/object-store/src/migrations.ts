import { addColumnsSql, createTableSql } from './schema.ts';
import type { Columns, Table } from './table.ts';

export type MigrationAction =
  | { readonly type: 'createTable'; readonly table: Table }
  | { readonly type: 'addColumns'; readonly table: Table }
  | { readonly type: 'sql'; readonly sql: string };

export interface Migration {
  readonly toVersion: number;
  readonly actions: readonly MigrationAction[];
}

/** The tables and columns that the migrations after a version have added. */
export interface SchemaAdditions {
  readonly tables: readonly string[];
  readonly columns: readonly { readonly table: string; readonly columns: readonly string[] }[];
}

export function createTable(name: string, columns: Columns): MigrationAction {
  return { type: 'createTable', table: { name, columns } };
}

export function addColumns(table: string, columns: Columns): MigrationAction {
  return { type: 'addColumns', table: { name: table, columns } };
}

export function sql(statement: string): MigrationAction {
  return { type: 'sql', sql: statement };
}

/** The migrations that lead from one version to another, in the order to run them. */
export function migrationsBetween(migrations: readonly Migration[], from: number, to: number): Migration[] {
  return migrations
    .filter(({ toVersion }) => toVersion > from && toVersion <= to)
    .sort((a, b) => a.toVersion - b.toVersion);
}

export function schemaAdditions(migrations: readonly Migration[]): SchemaAdditions {
  const tables = new Set<string>();
  const columns = new Map<string, string[]>();
  for (const action of migrations.flatMap(({ actions }) => actions)) {
    if (action.type === 'createTable') tables.add(action.table.name);
    if (action.type !== 'addColumns' || tables.has(action.table.name)) continue;
    const { name } = action.table;
    columns.set(name, [...(columns.get(name) ?? []), ...Object.keys(action.table.columns)]);
  }
  return {
    tables: [...tables],
    columns: Array.from(columns, ([table, names]) => ({ table, columns: names })),
  };
}

/**
 * The SQL of an action for a file that has these columns already. An older program may have added some of them in a
 * version of its own, which is no reason to refuse its file.
 */
export function actionSql(
  action: MigrationAction,
  columnsOf: (table: string) => ReadonlySet<string>,
): string {
  if (action.type === 'sql') return action.sql;
  const { name, columns } = action.table;
  const present = columnsOf(name);
  if (action.type === 'createTable' && present.size === 0) return createTableSql(action.table);
  const missing = Object.entries(columns).filter(([column]) => !present.has(column));
  return addColumnsSql({ name, columns: Object.fromEntries(missing) });
}
