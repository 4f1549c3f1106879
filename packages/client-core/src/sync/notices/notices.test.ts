import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import {
  acknowledgeSyncNotices,
  addSyncNotices,
  noticeOfRow,
  readUnseenSyncNotices,
  writeWithSyncNotices,
} from './notices.ts';

it('tells each user once what was given up, and keeps the newest', async () => {
  const database = openTestDatabase();
  const scope = { tenantId: 't', shopId: 's' };
  const row = { _status: 'created', _changed: '', tenant_id: 't' } as const;
  const sale = noticeOfRow(
    'sales_order_details',
    { ...row, id: 'a', shop_id: 's', bill_no: 'SO-1' },
    '无权开单',
  );
  const customer = noticeOfRow('customers', { ...row, id: 'b', name: '王芳' }, '手机号已存在', 'archive');
  const elsewhere = { ...sale, shopId: 'other' };
  addSyncNotices(database, [sale, customer, elsewhere, sale]);
  addSyncNotices(database, [sale, { ...sale, reason: '又被拒绝' }]);
  const unseen = () =>
    readUnseenSyncNotices(database, scope)
      .map(({ label, reason }) => `${label}：${reason}`)
      .sort();
  expect(unseen()).toEqual(['王芳：手机号已存在', '销售单 SO-1：又被拒绝', '销售单 SO-1：无权开单']);
  acknowledgeSyncNotices(database, scope, ['a']);
  expect(readUnseenSyncNotices(database, scope)).toMatchObject([{ id: 'b', archiveId: 'archive' }]);
  expect(readUnseenSyncNotices(database, { ...scope, shopId: 'other' })).toHaveLength(2);

  const many = Array.from({ length: 150 }, (_, index) => ({ ...sale, id: `n${index}` }));
  await sleep(2); // The next notices get a later time.
  addSyncNotices(database, many);
  expect(readUnseenSyncNotices(database, scope).map(({ id }) => id)).toEqual([
    'b',
    ...many.slice(50).map(({ id }) => id),
  ]);
});

it('tells what a write gives up before a program can end, but not of a write that fails', () => {
  const database = openTestDatabase();
  const scope = { tenantId: 't', shopId: '' };
  const notice = { ...scope, id: 'a', label: '销售单 SO-1', reason: '无权开单' };
  const told = () => readUnseenSyncNotices(database, scope).length;
  const fail = () => {
    expect(told()).toBe(1);
    throw new Error('disk full');
  };
  expect(() => writeWithSyncNotices(database, [notice], fail)).toThrow('disk full');
  expect(told()).toBe(0);
  writeWithSyncNotices(database, [notice], () => expect(told()).toBe(1));
  expect(told()).toBe(1);
});

it('speaks neither English nor in ids', () => {
  const database = openTestDatabase();
  const row = { _status: 'created', _changed: '', tenant_id: 't' } as const;
  const violation = 'insert violates foreign key constraint "fk_customer"';
  addSyncNotices(database, [
    noticeOfRow('customers', { ...row, id: 'a', name: '王芳' }, violation),
    noticeOfRow('operation_logs', { ...row, id: '5e231fc0' }, '没有权限'),
  ]);
  expect(readUnseenSyncNotices(database, { tenantId: 't', shopId: '' })).toMatchObject([
    { label: '王芳', reason: '服务器未接受，本机的这次修改已撤回' },
    { label: '操作记录', reason: '没有权限' },
  ]);
});
