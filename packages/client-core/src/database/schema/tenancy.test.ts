import type { Database } from '@marwinto/object-store';
import { beforeEach, expect, it } from 'vitest';
import { Draft, OperationLog, Role } from './tenancy.ts';
import { openMemoryDatabase, storeRows } from './testing/memory-database.ts';

let database: Database;

beforeEach(() => {
  database = openMemoryDatabase();
});

it.each([
  ['["sales.create","*"]', ['sales.create', '*']],
  ['', []],
  ['sales.create', []],
  ['{"sales":true}', []],
])('reads the permissions of a role from %j', async (permissions, expected) => {
  const [role] = await storeRows(database, Role, [{ permissions }]);
  expect(role?.permissionsArray).toEqual(expected);
});

it.each([
  ['{"_remark":"删除客户: 王"}', { _remark: '删除客户: 王' }],
  [null, undefined],
  ['', undefined],
  ['{"_remark":', undefined],
])('reads the changes of a log entry from %j', async (changes, expected) => {
  const [entry] = await storeRows(database, OperationLog, [{ changes }]);
  expect(entry?.parsedChanges).toEqual(expected);
});

it('gives a new log entry its changes as JSON and the time at which it is listed', () => {
  const before = Date.now();
  const entry = database.collection(OperationLog).prepareCreate((log) => {
    log.setChanges({ _remark: '新建客户' });
  });
  expect(entry.changes).toBe('{"_remark":"新建客户"}');
  expect(entry.operatedAt.getTime()).toBeGreaterThanOrEqual(before);
});

it('trims what is set on a draft', () => {
  const draft = database.collection(Draft).prepareCreate((fields) => {
    fields.conflictStatus = ' pending ';
    fields.serverHead = ' 3 ';
  });
  expect(draft.raw).toMatchObject({ conflict_status: 'pending', server_version: '3' });
});
