import { type Column, emptyValue, type Value } from './column.ts';
import type { SqlValue, SqlValues, Storage } from './storage.ts';
import { type AnyRow, quoteIdentifier, STORE_COLUMNS, type SyncStatus, type Table } from './table.ts';

interface NamedColumn {
  readonly name: string;
  readonly column: Column;
}

/** The statements of one table, and the way between its rows and what SQLite holds. */
export class TableSql {
  readonly name: string;
  readonly quotedName: string;
  readonly columns: readonly NamedColumn[];
  /** A new row before anything is set. */
  readonly emptyRow: Readonly<AnyRow>;
  readonly creationTimes: readonly string[];
  /** The columns of a select, in the order that a row is read in. */
  readonly selected: string;
  /** Grows whenever rows are written. */
  changeCount = 0;
  private readonly names: readonly string[];
  private readonly areBoolean: readonly boolean[];
  private readonly known: ReadonlySet<string>;
  private readonly insertSql: string;

  constructor(table: Table) {
    this.name = table.name;
    this.quotedName = quoteIdentifier(table.name);
    this.columns = Object.entries(table.columns).map(([name, column]) => ({ name, column }));
    this.emptyRow = {
      id: '',
      _status: 'created',
      _changed: '',
      ...Object.fromEntries(this.columns.map(({ name, column }) => [name, emptyValue(column)])),
    };
    this.creationTimes = this.columns.filter(({ column }) => column.isCreationTime).map(({ name }) => name);
    this.names = [...STORE_COLUMNS, ...this.columns.map(({ name }) => name)];
    this.areBoolean = this.names.map((name) => table.columns[name]?.kind === 'boolean');
    this.known = new Set(this.names);
    this.selected = this.names.map(quoteIdentifier).join(', ');
    this.insertSql = `insert into ${this.quotedName} (${this.selected}) values (${this.names.map(() => '?').join(', ')})`;
  }

  has(column: string): boolean {
    return this.known.has(column);
  }

  read<Row extends Readonly<AnyRow>>(storage: Storage, sql: string, params: readonly Value[]): Row[] {
    return storage.allValues(sql, params).map((values) => this.toRow<Row>(values));
  }

  *iterate<Row extends Readonly<AnyRow>>(
    storage: Storage,
    sql: string,
    params: readonly Value[],
  ): Generator<Row> {
    for (const values of storage.iterateValues(sql, params)) yield this.toRow<Row>(values);
  }

  readByIds<Row extends Readonly<AnyRow>>(storage: Storage, ids: readonly string[]): Row[] {
    const { test, params } = among(ids);
    return this.read(storage, `select ${this.selected} from ${this.quotedName} where ${test}`, params);
  }

  /** The rows that wait to be pushed. */
  readByStatus(storage: Storage, status: Exclude<SyncStatus, 'synced'>): AnyRow[] {
    const sql = `select ${this.selected} from ${this.quotedName} where "_status" <> 'synced' and "_status" = ?`;
    return this.read(storage, sql, [status]);
  }

  insert(storage: Storage, row: Readonly<AnyRow>): void {
    this.changeCount++;
    storage.run(
      this.insertSql,
      this.names.map((name) => row[name] ?? null),
    );
  }

  /**
   * Writes only the columns that differ, so that the indexes of the others are left alone. Answers whether the row
   * is as wanted now; it is not when it no longer exists.
   */
  update(storage: Storage, before: Readonly<AnyRow>, after: Readonly<AnyRow>): boolean {
    if (this.isSame(before, after)) return true;
    this.changeCount++;
    // The status always goes along: it may have been stored as synced since the change was prepared.
    const written = this.names.filter((name) => name.startsWith('_') || before[name] !== after[name]);
    const assignments = written.map((name) => `${quoteIdentifier(name)} = ?`).join(', ');
    const values = written.map((name) => after[name] ?? null);
    const sql = `update ${this.quotedName} set ${assignments} where "id" = ?`;
    return storage.run(sql, [...values, before.id]) > 0;
  }

  markSynced(storage: Storage, ids: readonly string[]): void {
    this.changeCount++;
    const { test, params } = among(ids);
    storage.run(`update ${this.quotedName} set "_status" = 'synced', "_changed" = '' where ${test}`, params);
  }

  delete(storage: Storage, ids: readonly string[]): void {
    this.changeCount++;
    const { test, params } = among(ids);
    storage.run(`delete from ${this.quotedName} where ${test}`, params);
  }

  /** Removes those of the rows that are marked as deleted. */
  deleteMarked(storage: Storage, ids: readonly string[]): void {
    this.changeCount++;
    const { test, params } = among(ids);
    storage.run(`delete from ${this.quotedName} where ${test} and "_status" = 'deleted'`, params);
  }

  isSame(one: Readonly<AnyRow>, other: Readonly<AnyRow>): boolean {
    return this.names.every((name) => one[name] === other[name]);
  }

  private toRow<Row extends Readonly<AnyRow>>(values: SqlValues): Row {
    const { names, areBoolean } = this;
    const row: Record<string, SqlValue | boolean> = {};
    for (let i = 0; i < names.length; i++) {
      const value = values[i] as SqlValue;
      row[names[i] as string] = areBoolean[i] && value !== null ? value === 1 : value;
    }
    return row as Row;
  }
}

/** The test for rows with these ids. A list costs more to look into than one id. */
function among(ids: readonly string[]): { readonly test: string; readonly params: readonly string[] } {
  if (ids.length === 1) return { test: '"id" = ?', params: ids };
  return { test: '"id" in (select value from json_each(?))', params: [JSON.stringify(ids)] };
}
