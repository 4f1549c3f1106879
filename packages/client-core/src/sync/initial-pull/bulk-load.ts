import { statfsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Database, Storage } from '@marwinto/object-store';

/**
 * A first pull can be repeated, so it needn't wait for the disk: a power cut takes the file back to an earlier state, with
 * the place in the pull that belongs to it.
 */
const BULK_PRAGMAS: Readonly<Record<string, number>> = {
  synchronous: 1,
  // In pages. The same ones change again and again, and are copied to the file once.
  wal_autocheckpoint: 100_000,
  // In KiB. Ids are random, so each row may land on any page of its table's index.
  cache_size: -128_000,
  // They help to sort the indexes.
  threads: 4,
};

const LEAST_FREE_BYTES = 500 * 1024 * 1024;

/** Runs work that fills the database by `bulkStep`. */
export async function loadInBulk<Result>(
  { storage }: Pick<Database, 'storage'>,
  work: () => Promise<Result>,
): Promise<Result> {
  const usual = Object.keys(BULK_PRAGMAS).map((name) => [name, readPragma(storage, name)] as const);
  storage.endBulk();
  for (const [name, value] of Object.entries(BULK_PRAGMAS)) storage.run(`pragma ${name} = ${value}`);
  try {
    return await work();
  } finally {
    storage.endBulk();
    for (const [name, value] of usual) storage.run(`pragma ${name} = ${value}`);
  }
}

function readPragma(storage: Storage, name: string): number {
  return Number(Object.values(storage.first(`pragma ${name}`) ?? {})[0] ?? 0);
}

/** A server that never comes to an end must not fill the disk, on which others depend too. */
export function assertRoomOnDisk({ storage }: Pick<Database, 'storage'>): void {
  const file = String(storage.first(`select file from pragma_database_list where name = 'main'`)?.file ?? '');
  if (!file) return;
  const { bavail, bsize } = statfsSync(dirname(file));
  if (bavail * bsize < LEAST_FREE_BYTES) throw new Error('磁盘空间不足，请释放磁盘空间，然后重试同步');
}
