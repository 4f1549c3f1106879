/*
 * Checks that a migration is cut down to the tables the server knows.
 */
import { describe, expect, it } from 'vitest';
import { filterMigrationForSyncPull } from './pull-migration.ts';

describe('a pull after a migration', () => {
  const columns = [{ table: 'products', columns: ['axis1_label'] }];
  const local = { table: 'drafts', columns: ['kind'] };

  it.each([
    [{ from: 27, tables: ['drafts'], columns: [local] }, undefined],
    [
      { from: 5, tables: ['drafts'], columns: [] },
      { from: 5, tables: [], columns: [] },
    ],
    [
      { from: 27, tables: ['receipts', 'drafts'], columns: [local, ...columns] },
      { from: 27, tables: ['receipts'], columns },
    ],
  ])('asks of %j only for what the server has', (migration, sent) => {
    // With nothing left over, 27 to 27 gives undefined, but from 5 the empty lists are still sent,
    // because that starting version alone calls for a backfill.
    expect(filterMigrationForSyncPull(migration, 27)).toEqual(sent);
  });
});
