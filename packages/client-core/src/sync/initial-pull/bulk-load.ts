import { statfsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Database, Storage } from '@marwinto/object-store';

type Pragmas = Readonly<Record<string, number>>;

/**
 * A first pull can be repeated, so it needn't wait for the disk: a power cut takes the file back to an earlier state, with
 * the place in the pull that belongs to it.
 */
const FOR_ROWS: Pragmas = {
  synchronous: 1,
  // In pages. The same pages change again and again, and are copied to the file once.
  wal_autocheckpoint: 100_000,
  // In KiB. Ids are random, so each row may land on any page of its table's index.
  cache_size: -128_000,
};

/** SQLite sorts a large index in parallel, but only in parts that exceed its cache, and in files. */
const FOR_INDEXES: Pragmas = {
  synchronous: 1,
  wal_autocheckpoint: 100_000,
  threads: 4,
  temp_store: 1,
  cache_size: -8000,
};

const LEAST_FREE_BYTES = 500 * 1024 * 1024;

type Place = Pick<Database, 'storage'>;

/** Runs work that fills the tables by `bulkStep`. */
export function loadInBulk<Result>(database: Place, work: () => Promise<Result>): Promise<Result> {
  return withPragmas(database, FOR_ROWS, work);
}

export function buildIndexes<Result>(database: Place, work: () => Promise<Result>): Promise<Result> {
  return withPragmas(database, FOR_INDEXES, work);
}

async function withPragmas<Result>(
  { storage }: Place,
  pragmas: Pragmas,
  work: () => Promise<Result>,
): Promise<Result> {
  const usual = Object.fromEntries(Object.keys(pragmas).map((name) => [name, readPragma(storage, name)]));
  setPragmas(storage, pragmas);
  try {
    return await work();
  } finally {
    setPragmas(storage, usual);
  }
}

function readPragma(storage: Storage, name: string): number {
  return Number(Object.values(storage.first(`pragma ${name}`) ?? {})[0] ?? 0);
}

function setPragmas(storage: Storage, pragmas: Pragmas): void {
  // Some pragmas can't be set within a transaction.
  storage.endBulk();
  for (const [name, value] of Object.entries(pragmas)) storage.run(`pragma ${name} = ${value}`);
}

/** Stops a pull that never ends before it fills the disk, which other programs need too. */
export function assertRoomOnDisk({ storage }: Place, leastFreeBytes = LEAST_FREE_BYTES): void {
  const file = String(storage.first(`select file from pragma_database_list where name = 'main'`)?.file ?? '');
  if (!file) return;
  const { bavail, bsize } = statfsSync(dirname(file));
  if (bavail * bsize < leastFreeBytes) throw new Error('磁盘空间不足，请释放磁盘空间，然后重试同步');
}
