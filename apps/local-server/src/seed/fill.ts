import { Backend } from '../backend.ts';
import { Assets } from '../media/assets.ts';
import { RowStore } from '../store/index.ts';
import { writeDemoBusiness } from './demo-business.ts';
import { writeNewBusiness } from './new-business.ts';

/** The share that is written, from 0 to 1. */
export type SeedProgress = number;

export interface SeedOptions {
  readonly isEmpty: boolean;
  /** The folder of the pictures. */
  readonly mediaFolder: string;
  readonly onProgress?: ((progress: SeedProgress) => void) | undefined;
}

/** Each row takes a millisecond of its own, and all of them must lie before the first change that a till makes. */
const TIME_FOR_ROWS_MS = 60 * 60 * 1000;

/** Gives a new database its first business, in one transaction: after an interruption the database is still new. */
export function fillDatabase(
  { database, random, now }: Pick<Backend, 'database' | 'random' | 'now'>,
  { isEmpty, mediaFolder, onProgress = () => undefined }: SeedOptions,
): void {
  const rows = new RowStore(database, () => now() - TIME_FOR_ROWS_MS);
  const past = new Backend({ database, rows, random, now });
  past.write(undefined, () => {
    if (isEmpty) writeNewBusiness(past);
    else writeDemoBusiness(past, new Assets(past, { folder: mediaFolder, baseUrl: () => '' }), onProgress);
  });
  if (!isEmpty) onProgress(1);
}
