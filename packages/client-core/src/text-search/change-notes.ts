import type { Database } from '@marwinto/object-store';

export interface WatchedTable {
  readonly table: string;
  /** The column that is noted of a changed row. */
  readonly noted: string;
  /** The columns whose change counts. */
  readonly columns: readonly string[];
  /** Which new rows count, as SQL over `new`; all without it. */
  readonly newRows?: string;
}

/**
 * Notes what has changed in some tables, whoever changed it: a command, a pull, or a repair in raw SQL. The notes are
 * made by temporary triggers of this connection, so a change that is rolled back takes its note along. A storage that
 * only reads the file of another process learns that there were changes, and no more.
 */
export class ChangeNotes {
  private readonly database: Database;
  private readonly name: string;
  private readonly statements: readonly string[];
  private resetCount = -1;
  private dataVersion = -1;

  /** The names of the notes, tables and columns go into SQL as they stand. */
  constructor(database: Database, name: string, watched: readonly WatchedTable[]) {
    this.database = database;
    this.name = name;
    this.statements = [
      `create temp table if not exists ${name} (id text primary key) without rowid`,
      ...watched.flatMap((table) => triggersOf(name, table)),
    ];
  }

  /** The values noted since the last call; null on the first one and after a reset, when anything may have changed. */
  take(): readonly string[] | null {
    const { storage, resetCount } = this.database;
    if (storage.isReadOnly) return this.isUnchanged() ? [] : null;
    if (this.resetCount !== resetCount) {
      // A reset takes the tables away, and the triggers with them.
      storage.execute(...this.statements, `delete from ${this.name}`);
      this.resetCount = resetCount;
      return null;
    }
    const notes = storage.allValues(`select id from ${this.name}`, []);
    if (notes.length > 0) storage.run(`delete from ${this.name}`);
    return notes.map(([id]) => String(id));
  }

  private isUnchanged(): boolean {
    const known = this.dataVersion;
    this.dataVersion = this.database.storage.dataVersion;
    return this.dataVersion === known;
  }
}

function triggersOf(name: string, { table, noted, columns, newRows }: WatchedTable): readonly string[] {
  const trigger = (event: string, rows: readonly string[], when = '') => {
    // Without `or ignore`: the statement that fires a trigger decides over conflicts inside it.
    const notes = rows.map((row) => {
      // As a text, a number is also looked up by the key of the notes.
      const id = `cast(${row}.${noted} as text)`;
      return `insert into ${name} select ${id} where ${id} is not null and ${id} not in (select id from ${name});`;
    });
    const [kind] = event.split(' ');
    return `create temp trigger if not exists ${name}_${table}_${kind} after ${event} on main.${table} ${when} begin ${notes.join(' ')} end`;
  };
  return [
    trigger('insert', ['new'], newRows && `when ${newRows}`),
    trigger('delete', ['old']),
    trigger(`update of ${columns.join(', ')}`, ['old', 'new']),
  ];
}
