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

/** What the migrations after a version have added. */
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

export function migrationSql(migrations: readonly Migration[]): string[] {
  return migrations.flatMap(({ actions }) => actions.map(actionSql));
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

function actionSql(action: MigrationAction): string {
  switch (action.type) {
    case 'createTable':
      return createTableSql(action.table);
    case 'addColumns':
      return addColumnsSql(action.table);
    case 'sql':
      return action.sql;
  }
}
