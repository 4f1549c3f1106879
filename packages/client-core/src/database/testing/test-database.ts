import type { Database } from '@marwinto/object-store';
import { onTestFinished } from 'vitest';
import { openTemporaryDatabase } from './shop.ts';

/** The whole schema in a file of its own, for one test. */
export function openTestDatabase(): Database {
  const { database, close } = openTemporaryDatabase();
  onTestFinished(close);
  return database;
}
