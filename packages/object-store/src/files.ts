import { backup, DatabaseSync } from 'node:sqlite';
import { quoteIdentifier } from './table.ts';

/** The schema version (`user_version`) of a database file, read without changing it. */
export function readFileVersion(file: string): number {
  return withFile(file, (connection) =>
    Number(connection.prepare('pragma user_version').get()?.user_version),
  );
}

/** SQLite's own check of a database file: 'ok', or what it found. */
export function quickCheck(file: string): string {
  return withFile(file, (connection) => {
    const rows = connection.prepare('pragma quick_check').all();
    return rows.map(({ quick_check: finding }) => String(finding)).join('\n');
  });
}

/** The entries of a file's key-value storage whose keys begin with a prefix, as keys and values. The newest come first. */
export function readLocalEntries(
  file: string,
  prefix: string,
  most = Number.MAX_SAFE_INTEGER,
): readonly (readonly [string, string])[] {
  return withFile(file, (connection) =>
    connection
      .prepare(
        'select key, value from local_storage where substr(key, 1, length(?)) = ? order by rowid desc limit ?',
      )
      .all(prefix, prefix, most)
      .map(({ key, value }) => [String(key), String(value)] as const),
  );
}

/** Whether anything in a file waits to be pushed, also in one of an older version. */
export function hasWaitingRows(file: string, isSent: (table: string) => boolean): boolean {
  return withFile(file, (connection) => {
    const tables = connection
      .prepare(
        `select t.name from sqlite_master t join pragma_table_info(t.name) c on c.name = '_status' where t.type = 'table'`,
      )
      .all();
    const sent = tables.map(({ name }) => String(name)).filter(isSent);
    return sent.some((name) =>
      connection.prepare(`select 1 from ${quoteIdentifier(name)} where _status <> 'synced' limit 1`).get(),
    );
  });
}

/** The entries of a key-value storage whose keys begin with a prefix. The newest come first. */
export type ReadLocalEntries = (prefix: string, most?: number) => readonly (readonly [string, string])[];

/** Copies a database, also one in use, to a file that stands for itself, without a write-ahead log beside it. */
export async function backUpFile(file: string, target: string): Promise<void> {
  const source = new DatabaseSync(file, { readOnly: true });
  try {
    await backup(source, target, { rate: 10_000 });
  } finally {
    source.close();
  }
  const copy = new DatabaseSync(target);
  try {
    copy.exec('pragma journal_mode = delete');
  } finally {
    copy.close();
  }
}

const ERROR_NAMES: Readonly<Record<number, string>> = {
  5: 'SQLITE_BUSY',
  6: 'SQLITE_LOCKED',
  8: 'SQLITE_READONLY',
  10: 'SQLITE_IOERR',
  11: 'SQLITE_CORRUPT',
  13: 'SQLITE_FULL',
  19: 'SQLITE_CONSTRAINT',
  26: 'SQLITE_NOTADB',
};

/** SQLite's name for the cause of a failure ('SQLITE_BUSY'), when it is one of those that a user can act on. */
export function sqliteErrorName(error: unknown): string | null {
  if (!(error instanceof Error) || !('errcode' in error)) return null;
  return ERROR_NAMES[Number(error.errcode) & 0xff] ?? null;
}

/** SQLite's words, which are all that is left where a failure was told on as a text. */
const DAMAGE = /database disk image is malformed|malformed database schema|file is not a database/;

/** Whether a failure comes from a file whose content makes no sense. To try again doesn't help. */
export function isDamage(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return error instanceof DamagedFileError || DAMAGE.test(error.message) || isDamage(error.cause);
}

export class DamagedFileError extends Error {
  override readonly name = 'DamagedFileError';
}

function withFile<Result>(file: string, work: (connection: DatabaseSync) => Result): Result {
  const connection = new DatabaseSync(file, { readOnly: true });
  try {
    return work(connection);
  } finally {
    connection.close();
  }
}
