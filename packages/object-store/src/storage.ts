import { DatabaseSync, type StatementSync } from 'node:sqlite';
import { setImmediate } from 'node:timers/promises';
import type { Value } from './column.ts';
import { actionSql, type Migration, migrationsBetween } from './migrations.ts';
import { QuietCheckpoints } from './quiet-checkpoints.ts';
import { createPendingIndexSql, LOCAL_STORAGE_SQL, type Schema, setupSql } from './schema.ts';
import { quoteIdentifier } from './table.ts';

export type SqlValue = string | number | null;
export type SqlValues = readonly SqlValue[];

/** A row of raw SQL, as SQLite gives it: booleans are 1 and 0. */
export type SqlRow = Readonly<Record<string, SqlValue>>;

export interface StorageOptions {
  /** The path of the file, created when it is missing, or ':memory:'. */
  readonly file: string;
  readonly schema: Schema;
  readonly migrations?: readonly Migration[];
  /** Opens the file for a second process that only reads. It must exist and have the schema's version. */
  readonly isReadOnly?: boolean;
}

interface Prepared {
  readonly statement: StatementSync;
  /** The names of the result's columns, once they are asked for. */
  names: readonly string[] | null;
}

const STATEMENTS_KEPT = 500;
const openOnes = new Set<Storage>();

/** The storages that this process holds open. */
export function openStorages(): readonly Storage[] {
  return [...openOnes];
}

/** One SQLite file, set up or migrated to its schema, with its raw SQL and its key-value storage. */
export class Storage {
  readonly schema: Schema;
  readonly migrations: readonly Migration[];
  /** The version that the file had before it was migrated, if it was. */
  readonly migratedFrom: number | null;
  readonly isReadOnly: boolean;
  private readonly connection: DatabaseSync;
  private readonly checkpoints: QuietCheckpoints;
  private readonly statements = new Map<string, Prepared>();
  private isBulkOpen = false;
  /** The open steps of a long transaction. While they wait, another user of the storage may undo them. */
  private openSteps: { areWaiting: boolean } | null = null;

  constructor({ file, schema, migrations = [], isReadOnly = false }: StorageOptions) {
    this.schema = schema;
    this.migrations = migrations;
    this.isReadOnly = isReadOnly;
    this.connection = new DatabaseSync(file, { timeout: 5000, returnArrays: true, readOnly: isReadOnly });
    try {
      // A commit is on the disk when it returns, so that a power cut loses no sale.
      this.connection.exec(`
        pragma journal_mode = wal;
        pragma synchronous = full;
        pragma journal_size_limit = 67108864;
        pragma cache_size = -65536;
        pragma temp_store = memory;
      `);
      this.checkpoints = new QuietCheckpoints(this.connection);
      this.migratedFrom = this.bringUpToDate();
    } catch (error) {
      this.connection.close();
      throw error;
    }
    openOnes.add(this);
  }

  /** From then on everything but another `close` is refused. */
  close(): void {
    if (!openOnes.delete(this)) return;
    this.undoWaitingSteps();
    this.endBulk();
    this.checkpoints.stop();
    this.statements.clear();
    this.connection.close();
  }

  /** All rows of a query with its `?` bound. */
  all<Row extends object = SqlRow>(sql: string, params: readonly Value[] = []): Row[] {
    const names = columnNames(this.prepare(sql));
    return this.allValues(sql, params).map((values) => toRow<Row>(names, values));
  }

  /** The first row of a query. */
  first<Row extends object = SqlRow>(sql: string, params: readonly Value[] = []): Row | null {
    const prepared = this.prepare(sql);
    const values = prepared.statement.get(...bindable(params)) as unknown as SqlValues | undefined;
    return values ? toRow<Row>(columnNames(prepared), values) : null;
  }

  /** The rows of a query one by one, in constant memory. */
  *iterate<Row extends object = SqlRow>(sql: string, params: readonly Value[] = []): Generator<Row> {
    const prepared = this.compile(sql);
    const names = columnNames(prepared);
    for (const values of this.walk(prepared, params)) yield toRow<Row>(names, values);
  }

  /** The rows of a query as lists of values, in the order of its columns. */
  allValues(sql: string, params: readonly Value[]): SqlValues[] {
    return this.prepare(sql).statement.all(...bindable(params)) as unknown as SqlValues[];
  }

  iterateValues(sql: string, params: readonly Value[]): Iterable<SqlValues> {
    return this.walk(this.compile(sql), params);
  }

  /** Runs one statement with its `?` bound and answers how many rows it changed. */
  run(sql: string, params: readonly Value[] = []): number {
    return Number(this.prepare(sql).statement.run(...bindable(params)).changes);
  }

  /** Runs statements without parameters, all or none of them. */
  execute(...statements: readonly string[]): void {
    this.transaction(() => {
      for (const sql of statements) this.connection.exec(sql);
    });
    // A kept `select *` may have other columns now.
    this.statements.clear();
  }

  /** Whether work of `transaction` is running. */
  get isInTransaction(): boolean {
    this.undoWaitingSteps();
    return this.connection.isTransaction && !this.isBulkOpen;
  }

  /** Runs synchronous work whose changes are stored together or not at all. */
  transaction<Result>(work: () => Result): Result {
    this.begin();
    try {
      const result = runWithoutWaiting(work);
      this.connection.exec('commit');
      this.checkpoints.postpone();
      return result;
    } catch (error) {
      this.rollBack();
      throw error;
    }
  }

  /**
   * Makes changes in steps, because all at once they would keep others waiting too long. If anybody else uses the
   * storage between two steps, or a step answers false, all steps are undone and the answer is null. Otherwise `finish`
   * runs, and the transaction that it opens stores the steps with its own changes.
   */
  async transactionInSteps<Result>(steps: Iterable<boolean>, finish: () => Result): Promise<Result | null> {
    this.begin();
    const own = { areWaiting: false };
    this.openSteps = own;
    try {
      for (const goesOn of steps) {
        if (!goesOn) return null;
        own.areWaiting = true;
        await setImmediate();
        if (this.openSteps !== own) return null;
        own.areWaiting = false;
      }
      return finish();
    } finally {
      if (this.openSteps === own) this.undoSteps();
    }
  }

  /**
   * Runs one of many steps whose rows lie far apart in the file. They are written to the disk together, by `endBulk` or
   * before the next transaction. A step that fails undoes all that have not reached the disk.
   */
  bulkStep<Result>(work: () => Result): Result {
    if (!this.isBulkOpen) this.begin();
    this.isBulkOpen = true;
    try {
      return runWithoutWaiting(work);
    } catch (error) {
      this.isBulkOpen = false;
      this.rollBack();
      throw error;
    }
  }

  endBulk(): void {
    if (!this.isBulkOpen) return;
    this.isBulkOpen = false;
    try {
      this.connection.exec('commit');
    } catch (error) {
      this.rollBack();
      throw error;
    }
  }

  /** Lets the reads of a read-only storage see one state of the file, whatever is written to it meanwhile. */
  async snapshot<Result>(read: () => Result | Promise<Result>): Promise<Result> {
    if (!this.isReadOnly) throw new Error('Whoever waits in a transaction would keep the writer waiting');
    this.connection.exec('begin');
    try {
      return await read();
    } finally {
      this.connection.exec('commit');
    }
  }

  /** This number changes when another connection has changed the file. */
  get dataVersion(): number {
    return this.first<{ data_version: number }>('pragma data_version')?.data_version ?? 0;
  }

  getLocal(key: string): string | null {
    return (
      this.first<{ value: string }>('select value from local_storage where key = ?', [key])?.value ?? null
    );
  }

  setLocal(key: string, value: string): void {
    this.run(
      'insert into local_storage values (?, ?) on conflict (key) do update set value = excluded.value',
      [key, value],
    );
  }

  removeLocal(key: string): void {
    this.run('delete from local_storage where key = ?', [key]);
  }

  /** Empties the file and sets it up anew. */
  reset(): void {
    this.transaction(() => {
      const tables = this.all<{ name: string }>(
        `select name from sqlite_master where type = 'table' and name not like 'sqlite_%'`,
      );
      for (const { name } of tables) this.connection.exec(`drop table ${quoteIdentifier(name)}`);
      this.setUp();
    });
    this.statements.clear();
  }

  private begin(): void {
    this.undoWaitingSteps();
    if (this.openSteps) {
      this.openSteps = null;
      return;
    }
    this.endBulk();
    this.connection.exec('begin immediate');
  }

  /** To be called before anything else uses the connection: nobody sees steps that may never be stored. */
  private undoWaitingSteps(): void {
    if (this.openSteps?.areWaiting) this.undoSteps();
  }

  private undoSteps(): void {
    this.openSteps = null;
    this.rollBack();
  }

  private rollBack(): void {
    // Some failures, such as a full disk, have ended the transaction already.
    if (this.connection.isTransaction) this.connection.exec('rollback');
  }

  private bringUpToDate(): number | null {
    const { schema, migrations } = this;
    const version = this.first<{ user_version: number }>('pragma user_version')?.user_version ?? 0;
    if (version === schema.version) return null;
    if (this.isReadOnly) throw new Error(`The database has version ${version} and not yet ${schema.version}`);
    if (version === 0) {
      this.transaction(() => this.setUp());
      return null;
    }
    const steps = migrationsBetween(migrations, version, schema.version);
    const oldest = Math.min(...migrations.map(({ toVersion }) => toVersion)) - 1;
    if (version > schema.version || version < oldest) {
      throw new Error(`No migration leads from version ${version} of the database to ${schema.version}`);
    }
    // One transaction: a migration that fails leaves the old file as it was.
    this.transaction(() => {
      this.connection.exec(LOCAL_STORAGE_SQL);
      for (const action of steps.flatMap(({ actions }) => actions)) {
        this.connection.exec(actionSql(action, (table) => this.columnsOf(table)));
      }
      for (const { name } of schema.tables) this.connection.exec(createPendingIndexSql(name));
      this.connection.exec(`pragma user_version = ${schema.version}`);
    });
    return version;
  }

  private columnsOf(table: string): ReadonlySet<string> {
    return new Set(
      this.all<{ name: string }>('select name from pragma_table_info(?)', [table]).map(({ name }) => name),
    );
  }

  private setUp(): void {
    this.connection.exec(setupSql(this.schema));
    this.connection.exec(`pragma user_version = ${this.schema.version}`);
  }

  private prepare(sql: string): Prepared {
    this.undoWaitingSteps();
    const kept = this.statements.get(sql);
    if (kept) return kept;
    const [oldest] = this.statements.keys();
    if (this.statements.size >= STATEMENTS_KEPT && oldest !== undefined) this.statements.delete(oldest);
    const prepared = this.compile(sql);
    this.statements.set(sql, prepared);
    return prepared;
  }

  /** A statement of one's own, for a walk through rows during which the kept ones may be used again. */
  private compile(sql: string): Prepared {
    this.undoWaitingSteps();
    return { statement: this.connection.prepare(sql), names: null };
  }

  private *walk({ statement }: Prepared, params: readonly Value[]): Generator<SqlValues> {
    for (const values of statement.iterate(...bindable(params))) {
      yield values as unknown as SqlValues;
      this.undoWaitingSteps();
    }
  }
}

function runWithoutWaiting<Result>(work: () => Result): Result {
  const result = work();
  if (result instanceof Promise) throw new TypeError('The work of a transaction cannot wait');
  return result;
}

function bindable(params: readonly Value[]): SqlValue[] {
  return params.map((value) => (typeof value === 'boolean' ? Number(value) : value));
}

function columnNames(prepared: Prepared): readonly string[] {
  prepared.names ??= prepared.statement.columns().map(({ name }) => name);
  return prepared.names;
}

function toRow<Row extends object>(names: readonly string[], values: SqlValues): Row {
  const row: Record<string, SqlValue> = {};
  for (let i = 0; i < names.length; i++) row[names[i] as string] = values[i] as SqlValue;
  return row as Row;
}
