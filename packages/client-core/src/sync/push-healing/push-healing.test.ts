/*
 * Fills a test database with rows in chosen sync states, runs the healing and restoring functions
 * on them, and reads the outcome back with SQL. The first test covers rows that can't be pushed at
 * all, the second single changes that the server has refused.
 */
import { generateId } from '@marwinto/object-store';
import { expect, it } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { markPushDeniedLocalChangesAsSynced } from './healing.ts';
import { restoreRejectedDeletes, restoreRejectedUpdatesFromServer } from './restores.ts';

const tenant_id = generateId();

function openWith(rows: Readonly<Record<string, readonly object[]>>) {
  const database = openTestDatabase();
  return database
    .write(() =>
      database.batch(
        Object.entries(rows).flatMap(([table, records]) =>
          records.map((row) => database.collectionNamed(table).prepareCreateFromRaw({ tenant_id, ...row })),
        ),
      ),
    )
    .then(() => ({
      database,
      // Reading from storage checks what was really written, not just the models in memory.
      // Booleans come back as numbers, hence `is_deleted: 0` below.
      rowsOf: (table: string) =>
        database.storage.all(`select id, _status, _changed, name, is_deleted from ${table} order by id`),
    }));
}

it('rows that the server takes from nobody stop waiting for it', async () => {
  const { database, rowsOf } = await openWith({
    shops: [
      { id: 'a', _status: 'created' },
      { id: 'b', _status: 'updated', _changed: 'name' },
      { id: 'c', _status: 'deleted' },
    ],
    customers: [{ id: 'd', _status: 'created' }],
  });
  // Only a and b count: c is deleted, and customers may be pushed, so d goes on waiting.
  expect(await markPushDeniedLocalChangesAsSynced(database)).toBe(2);
  expect(rowsOf('shops').map(({ _status, _changed }) => [_status, _changed])).toEqual([
    ['synced', ''],
    ['synced', ''],
    ['deleted', ''],
  ]);
  expect(rowsOf('customers')).toMatchObject([{ _status: 'created' }]);
  // A second run finds nothing left to mark.
  expect(await markPushDeniedLocalChangesAsSynced(database)).toBe(0);
});

it('what the server refuses is as it was, and waits no longer', async () => {
  const { database, rowsOf } = await openWith({
    customers: [
      { id: 'a', name: '王芳', _status: 'updated', _changed: 'is_deleted', is_deleted: true },
      { id: 'b', name: '李雷', _status: 'deleted' },
      { id: 'c', name: '改过', _status: 'updated', _changed: 'name' },
    ],
  });
  // a is deleted by its flag and b by its status, and both come back. x doesn't exist and fails
  // alone, without stopping the others.
  const deletes = await restoreRejectedDeletes(database, { customers: ['a', 'b', 'x'], colors: [] });
  expect(deletes).toMatchObject({ restored: 2, failures: [{ tableName: 'customers', id: 'x' }] });

  const serverRecord = { tenantId: tenant_id, name: '韩梅', tags: ['熟客'], noColumn: 1 };
  // c is overwritten and d, unknown here, is created. e has no server copy and is skipped without
  // counting as a failure, while the unknown table of f is one.
  const updates = await restoreRejectedUpdatesFromServer(database, [
    { tableName: 'customers', id: 'c', serverRecord },
    { tableName: 'customers', id: 'd', serverRecord },
    { tableName: 'customers', id: 'e' },
    { tableName: 'nowhere', id: 'f', serverRecord },
  ]);
  expect(updates).toMatchObject({ restored: 2, failures: [{ tableName: 'nowhere', id: 'f' }] });
  const settled = { _status: 'synced', _changed: '', is_deleted: 0 };
  // The full comparison also shows that no row e was made.
  expect(rowsOf('customers')).toEqual([
    { id: 'a', name: '王芳', ...settled },
    { id: 'b', name: '李雷', ...settled },
    { id: 'c', name: '韩梅', ...settled },
    { id: 'd', name: '韩梅', ...settled },
  ]);
});
