import { setImmediate } from 'node:timers/promises';
import {
  type AnyRow,
  type Collection,
  type Database,
  generateId,
  type Model,
  type StoreColumns,
} from '@marwinto/object-store';
import { forEachChunk, type Pause } from '../database/index.ts';

/**
 * Changes rows that follow from others, all or none. It does not wait until the disk has them: a power cut can only
 * take the database back to an earlier state, in which the projection is known to be behind.
 */
export function writeDerivedRows<Result>(database: Database, work: () => Result): Promise<Result> {
  const { storage } = database;
  return database.write(() => {
    storage.run('pragma synchronous = normal');
    try {
      return storage.transaction(work);
    } finally {
      storage.run('pragma synchronous = full');
    }
  }, 'a projection');
}

/** Does the work for a bounded number of items at a time. Others have their turn in between. Answers the sum of results. */
export async function writeDerivedChunks<Item>(
  database: Database,
  items: readonly Item[],
  size: number,
  work: (chunk: readonly Item[]) => number,
  pause: Pause = setImmediate,
): Promise<number> {
  let sum = 0;
  await forEachChunk(items, size, async (chunk) => {
    sum += await writeDerivedRows(database, () => work(chunk));
    await pause();
  });
  return sum;
}

/** The values of a derived row, without the columns that the store keeps for itself. */
export type DerivedValues<M extends Model> = Readonly<Omit<M['raw'], keyof StoreColumns | 'updated_at'>>;

/**
 * Changes the stored rows to the wanted values, and returns how many had to change. It works past the models: there are
 * many rows, and most are right already.
 */
export function replaceDerivedRows<M extends Model>(
  { sql, database: { storage } }: Collection<M>,
  stored: readonly Readonly<M['raw']>[],
  wanted: readonly DerivedValues<M>[],
  keyOf: (values: DerivedValues<M>) => string,
): number {
  const missing = new Map(wanted.map((values) => [keyOf(values), values]));
  const updated_at = Date.now();
  const obsolete: string[] = [];
  let changes = 0;
  for (const row of stored) {
    const key = keyOf(row);
    const values = missing.get(key);
    // A second row of the same key finds nothing left either.
    missing.delete(key);
    if (!values) obsolete.push(row.id);
    else if (!says(row, values)) {
      sql.update(storage, row, { ...row, ...values, updated_at });
      changes++;
    }
  }
  if (obsolete.length > 0) sql.delete(storage, obsolete);
  for (const values of missing.values()) {
    sql.insert(storage, { id: generateId(), _status: 'synced', _changed: '', ...values, updated_at });
  }
  return changes + obsolete.length + missing.size;
}

function says(row: Readonly<AnyRow>, values: Readonly<Record<string, unknown>>): boolean {
  for (const name in values) if (row[name] !== values[name]) return false;
  return true;
}
