import { DatabaseSync } from 'node:sqlite';
import { type ColumnKind, emptyValue } from '../column.ts';
import { createTableSql, LOCAL_STORAGE_SQL, type Schema } from '../schema.ts';
import type { SqlValue, SqlValues } from '../storage.ts';
import type { AnyRow, Table } from '../table.ts';
import { Pages } from './pages.ts';
import { recordsOf, type StoredRecord } from './records.ts';
import { findStrayLeaves, findTables, followTree, type StoredTable } from './trees.ts';

export interface SalvagedFile {
  /** The rows that wait to be pushed, by their tables. */
  readonly waiting: ReadonlyMap<string, readonly AnyRow[]>;
  /** The key-value storage. */
  readonly local: ReadonlyMap<string, string>;
}

const LOCAL_STORAGE = 'local_storage';
const WAITING: ReadonlySet<unknown> = new Set(['created', 'updated', 'deleted']);

/**
 * Reads the data out of a damaged file that exist nowhere else. SQLite gives up at the first page that makes no sense.
 * Here each page is read for itself, so that only what stood on a lost one is lost.
 */
export function salvageFile(file: string, { tables }: Schema): SalvagedFile {
  const pages = new Pages(file);
  try {
    const stored = findTables(pages);
    const waiting = tables.map((table) => new DamagedTable(pages, table.name, stored.get(table.name), table));
    const local = new DamagedTable(pages, LOCAL_STORAGE, stored.get(LOCAL_STORAGE));
    findLostLeaves(pages, [...waiting, local]);
    return {
      waiting: new Map(waiting.map((table) => [table.name, table.readWaiting()])),
      local: new Map(local.read().map(([key, value]) => [String(key), String(value)])),
    };
  } finally {
    pages.close();
  }
}

/** A leaf that lost its way belongs to the one table with a gap that could hold all of its records. */
function findLostLeaves(pages: Pages, tables: readonly DamagedTable[]): void {
  const torn = tables.filter(({ isTorn }) => isTorn);
  if (torn.length === 0) return;
  const known = new Set(tables.flatMap(({ leaves }) => leaves));
  for (const leaf of findStrayLeaves(pages, known)) {
    const records = [...recordsOf(pages, leaf)];
    const [owner, other] = torn.filter((table) => records.every((values) => table.fits(values)));
    if (!other) owner?.leaves.push(leaf);
  }
}

interface StoredColumn {
  readonly name: string;
  readonly kind: ColumnKind;
}

class DamagedTable {
  readonly name: string;
  readonly leaves: number[];
  readonly isTorn: boolean;
  private readonly pages: Pages;
  private readonly table: Table | undefined;
  private readonly columns: readonly StoredColumn[];

  constructor(pages: Pages, name: string, stored: StoredTable | undefined, table?: Table) {
    const { leaves, isTorn } = followTree(pages, stored?.root);
    this.name = name;
    this.leaves = [...leaves];
    this.isTorn = isTorn;
    this.pages = pages;
    this.table = table;
    const ownColumns = columnNames(name, table ? createTableSql(table) : LOCAL_STORAGE_SQL);
    const storedColumns = stored ? columnNames(name, stored.sql) : [];
    // Damaged SQL makes no table, or columns that nobody knows.
    const isSound = storedColumns.length > 0 && storedColumns.every((column) => ownColumns.includes(column));
    this.columns = (isSound ? storedColumns : ownColumns).map((column) => ({
      name: column,
      kind: table?.columns[column]?.kind ?? 'text',
    }));
  }

  fits(values: SqlValues): boolean {
    const hasStatus = !this.table || values[1] === 'synced' || WAITING.has(values[1]);
    return hasStatus && values.length === this.columns.length && this.isReadable(values);
  }

  read(isWanted?: (record: StoredRecord) => boolean): SqlValue[][] {
    return this.leaves
      .flatMap((leaf) => [...recordsOf(this.pages, leaf, isWanted)])
      .filter((values) => this.isReadable(values));
  }

  readWaiting(): AnyRow[] {
    return this.read((record) => WAITING.has(record.values(2)[1])).map((values) => this.toRow(values));
  }

  private isReadable(values: SqlValues): boolean {
    return this.columns.every(({ kind }, index) => {
      const value = values[index] ?? null;
      return value === null ? index > 0 : (typeof value === 'string') === (kind === 'text');
    });
  }

  /** A row that is older than a column has no value for it. */
  private toRow(values: SqlValues): AnyRow {
    const known = new Map(this.columns.map(({ name }, index) => [name, values[index]]));
    const row = Object.entries(this.table?.columns ?? {}).map(([name, column]) => {
      const value = known.get(name);
      if (value === undefined) return [name, emptyValue(column)];
      return [name, column.kind === 'boolean' && value !== null ? value === 1 : value];
    });
    const [id, _status, _changed] = values;
    return { ...Object.fromEntries(row), id, _status, _changed } as AnyRow;
  }
}

/** In the order in which the file holds them, which tells how often it was migrated. None if the SQL makes no sense. */
function columnNames(table: string, sql: string): readonly string[] {
  using scratch = new DatabaseSync(':memory:');
  try {
    scratch.exec(sql);
  } catch {
    return [];
  }
  return scratch
    .prepare('select name from pragma_table_info(?)')
    .all(table)
    .map(({ name }) => String(name));
}
