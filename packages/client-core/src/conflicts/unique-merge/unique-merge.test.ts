/*
 * Runs merges against a fresh test database and checks the rows, sync states, notices and cart
 * messages that result. Waiting rows are stored first, then conflicts built by `twins` go through
 * `handleMergeConflicts`, and the outcome is read back by column or id. The cases cover
 * attributes, new and known partners, revived rows and conflicts that can't be merged.
 */
import type { Database } from '@marwinto/object-store';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { readUnseenSyncNotices } from '../../sync/notices/index.ts';
import { type RewireCartMap, setRewireCartHandler } from '../products/references/index.ts';
import { columnOf, idsIn, storeWaiting, TENANT } from '../testing/rows.ts';
import { handleMergeConflicts } from './index.ts';

let database: Database;
beforeEach(() => {
  database = openTestDatabase();
});

/**
 * The default id `server` makes several conflicts aim at one server row unless a test overrides
 * it. `tenantId` is in camelCase on purpose of the lookup, which accepts both styles, and matches
 * the tenant of the stored rows.
 */
const twins = (table: string, localId: string, server: object = {}) =>
  ({
    type: 'unique_constraint_merge',
    table,
    localId,
    serverRecord: { id: 'server', tenantId: TENANT, name: '红', ...server },
  }) as const;

it('moves all that names the local twin to the server’s row', async () => {
  await storeWaiting(database, {
    colors: [{ id: 'one' }, { id: 'two' }],
    sizes: [{ id: 'size' }],
    product_skus: [
      { id: 'a', color_id: 'one', size_id: 'size' },
      { id: 'b', color_id: 'two', _status: 'synced' },
    ],
  });
  // Two colours collapse into one row while the size goes to another, so SKU `a` depends on two
  // merges at once and must get both new ids.
  const conflicts = [twins('colors', 'one'), twins('colors', 'two'), twins('sizes', 'size', { id: 'M' })];
  expect(await handleMergeConflicts(database, conflicts)).toEqual({ merged: 3, errors: [] });
  expect(idsIn(database)).toMatchObject({ colors: ['server'], sizes: ['M'] });
  expect(columnOf(database, 'colors', '_status')).toEqual({ server: 'synced' });
  expect(columnOf(database, 'product_skus', 'color_id')).toEqual({ a: 'server', b: 'server' });
  expect(columnOf(database, 'product_skus', 'size_id')).toMatchObject({ a: 'M' });
  // `b` was synced before; its new colour makes it wait for the next push.
  expect(columnOf(database, 'product_skus', '_status')).toMatchObject({ b: 'updated' });
});

// `new` exists only here, while `known` has status `updated` and so was on the server before. The
// server's row is already stored as deleted, which takes the adoption through an update instead of
// a create.
it('leaves a partner whom the server knows his past, and takes no opening balance along', async () => {
  await storeWaiting(database, {
    customers: [
      { id: 'new' },
      { id: 'known', _status: 'updated' },
      { id: 'server', _status: 'synced', is_deleted: true },
    ],
    sales_orders: [
      { id: 'a', customer_id: 'known' },
      { id: 'b', customer_id: 'known', _status: 'synced' },
    ],
    partner_ar_flows: [
      { id: 'open', partner_id: 'new', reference_no: 'OPEN' },
      { id: 'flow', partner_id: 'new', reference_no: 'SO-A' },
    ],
  });
  const conflicts = [twins('customers', 'new'), twins('customers', 'known')];
  expect(await handleMergeConflicts(database, conflicts)).toEqual({ merged: 2, errors: [] });
  // `new` is deleted along with its opening balance, `known` remains.
  expect(idsIn(database)).toMatchObject({ customers: ['known', 'server'], partner_ar_flows: ['flow'] });
  // Order `a` had not been pushed and moves; `b` is synced and keeps its partner.
  expect(columnOf(database, 'sales_orders', 'customer_id')).toEqual({ a: 'server', b: 'known' });
  expect(columnOf(database, 'partner_ar_flows', 'partner_id')).toEqual({ flow: 'server' });
  // The one notice is about the lost opening balance of `new`. `known` is not replaced and loses
  // no balance, so nothing is said about him.
  expect(readUnseenSyncNotices(database, { tenantId: TENANT, shopId: '' })).toHaveLength(1);
});

it('says under which name a new partner stands whom another till has created too', async () => {
  await storeWaiting(database, {
    customers: [
      { id: 'mine', name: '王姐', phone: '139', address: '' },
      { id: 'same', name: '红', phone: '139' },
    ],
  });
  const server = { name: '红', phone: '139', address: '东街' };
  // Both customers give way to the same row, but `same` agrees with the server in the fields he
  // has filled in, so he gets no notice.
  await handleMergeConflicts(database, [
    twins('customers', 'mine', server),
    twins('customers', 'same', server),
  ]);
  const notices = readUnseenSyncNotices(database, { tenantId: TENANT, shopId: '' });
  expect(notices.map(({ label, reason }) => `${label}：${reason}`)).toEqual([
    '王姐：其他设备已建立同一往来单位「红」，本机填写的资料未保存，请核对',
  ]);
});

it('tells open bills which partner remains', async () => {
  const told: RewireCartMap[] = [];
  setRewireCartHandler((maps) => told.push(...maps));
  // The handler outlives a single test, so it is removed again to keep later merges from reporting
  // into this list.
  onTestFinished(() => setRewireCartHandler(undefined));
  await storeWaiting(database, { customers: [{ id: 'mine' }, { id: 'known', _status: 'updated' }] });
  await handleMergeConflicts(database, [twins('customers', 'mine'), twins('customers', 'known')]);
  // `known` is missing from the maps because he stays in the database and carts can go on naming
  // him.
  expect(told).toEqual([{ partnerIdMap: new Map([['mine', 'server']]) }]);
});

it('brings a deleted row back that was created again, and says what it can’t merge', async () => {
  await storeWaiting(database, { suppliers: [{ id: 'local', name: '红' }] });
  // One conflict that can be merged and two that fail while being read: an empty server id and a
  // table that doesn't exist. The failures must not hold up the first.
  const conflicts = [
    twins('suppliers', 'local', { isDeleted: true }),
    twins('suppliers', 'x', { id: '' }),
    twins('nonsense', 'x'),
  ];
  expect(await handleMergeConflicts(database, conflicts)).toEqual({
    merged: 1,
    errors: ['Missing serverRecord.id for suppliers/x', 'Unknown table nonsense for x'],
  });
  // The server's record was deleted but the local twin is not, so the row is stored as live, with
  // `is_deleted` marked as the change to push.
  expect(database.collectionNamed('suppliers').query().rows()).toMatchObject([
    { id: 'server', is_deleted: false, _status: 'updated', _changed: 'is_deleted' },
  ]);
});
