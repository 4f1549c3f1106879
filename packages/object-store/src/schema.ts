import type { ColumnKind } from './column.ts';
import { quoteIdentifier, type Table } from './table.ts';

export type SchemaSqlKind = 'setup' | 'create_indices' | 'drop_indices';

export interface Schema {
  /** The file stores this number as its `user_version`. */
  readonly version: number;
  readonly tables: readonly Table[];
  /** May extend or replace the SQL that the store has generated. */
  readonly extraSql?: (sql: string, kind: SchemaSqlKind) => string;
}

/** Numbers are REAL, so that a division in SQL never drops a remainder, whatever value happens to be stored. */
const TYPES: Readonly<Record<ColumnKind, string>> = {
  text: 'text',
  number: 'real',
  date: 'real',
  boolean: 'integer',
};
const EMPTY_SQL: Readonly<Record<ColumnKind, string>> = { text: "''", number: '0', date: '0', boolean: '0' };

export const LOCAL_STORAGE_SQL =
  'create table if not exists local_storage (key text primary key not null, value text not null);';

export function setupSql({ tables, extraSql }: Schema): string {
  const sql = tables.map(createTableSql).join('');
  return LOCAL_STORAGE_SQL + (extraSql ? extraSql(sql, 'setup') : sql);
}

export function createTableSql(table: Table): string {
  const columns = Object.entries(table.columns);
  const definitions = [
    '"id" text primary key not null',
    '"_status" text',
    '"_changed" text',
    ...columns.map(([name, { kind }]) => `${quoteIdentifier(name)} ${TYPES[kind]}`),
  ];
  return [
    `create table ${quoteIdentifier(table.name)} (${definitions.join(', ')});`,
    createColumnIndexesSql(table),
    createPendingIndexSql(table.name),
  ].join('');
}

export function addColumnsSql({ name: table, columns }: Table): string {
  const added = Object.entries(columns).map(([name, { kind, isOptional }]) => {
    const initially = isOptional ? '' : ` default ${EMPTY_SQL[kind]}`;
    return `alter table ${quoteIdentifier(table)} add column ${quoteIdentifier(name)} ${TYPES[kind]}${initially};`;
  });
  return added.join('') + createColumnIndexesSql({ name: table, columns });
}

/** The name of the index of an `indexed` column. */
export function columnIndexName(table: string, column: string): string {
  return `${table}_${column}`;
}

/** Finds the rows that wait to be pushed without a walk through the synchronised ones, and costs those nothing. */
export function createPendingIndexSql(table: string): string {
  const name = quoteIdentifier(`${table}__pending`);
  return `create index if not exists ${name} on ${quoteIdentifier(table)} ("_status") where "_status" <> 'synced';`;
}

function createColumnIndexesSql({ name: table, columns }: Table): string {
  return Object.entries(columns)
    .filter(([, column]) => column.isIndexed)
    .map(([name]) => {
      const index = quoteIdentifier(columnIndexName(table, name));
      return `create index if not exists ${index} on ${quoteIdentifier(table)} (${quoteIdentifier(name)});`;
    })
    .join('');
}
