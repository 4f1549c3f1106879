/*
 * Runs the query helpers against small sets of stored rows in a test database. Rows are stored in
 * raw form, with near misses among them: deleted, superseded or owned by another tenant. The
 * expected results then show which of these a helper leaves out and in what order it returns the
 * rest. The last two tests cover working through chunks and the key-value storage on top of the
 * database.
 */
import { eq, generateId } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import { createDatabaseLocalStorage } from './local-storage.ts';
import {
  fetchByTenantAndFieldChunks,
  fetchColorsByIds,
  fetchInFieldChunks,
  fetchSuppliersByIds,
  findLatestByBusinessId,
  findLatestByBusinessIdIncludingDeleted,
  findLatestHeaderByBillNo,
  findOptionalById,
  forEachChunk,
  listHistoryByBillNo,
  listLatestDetailsByBillNo,
} from './queries.ts';
import { Color, Product } from './schema/catalogue.ts';
import { Supplier } from './schema/partners.ts';
import { SalesOrder, SalesOrderDetail } from './schema/sales-orders.ts';
import { storeRows } from './schema/testing/memory-database.ts';
import { TENANT } from './testing/shop.ts';
import { openTestDatabase } from './testing/test-database.ts';

describe('queries', () => {
  it('rows are found by any number of values, each once', async () => {
    const database = openTestDatabase();
    // The first name goes to another tenant and the second is deleted; the two counts below differ
    // by these rows.
    const names = Array.from({ length: 450 }, (_, index) => `色${index}`);
    await storeRows(
      database,
      Color,
      names.map((name, index) => ({
        name,
        tenant_id: index === 0 ? 'other' : TENANT,
        is_deleted: index === 1,
      })),
    );
    // 455 values for 450 rows: the empty, missing, repeated and unknown ones must add nothing.
    const wanted = [...names, '', null, undefined, names[0], '没有'];
    // No tenant or condition is given, so the foreign and the deleted row count as well.
    expect(fetchInFieldChunks(database, Color, 'name', wanted)).toHaveLength(450);
    // 450 less the foreign row and the deleted one.
    expect(
      fetchByTenantAndFieldChunks(database, Color, TENANT, 'name', wanted, [eq('is_deleted', false)]),
    ).toHaveLength(448);
    // With no usable value left the answer is empty, not the whole table.
    expect(fetchInFieldChunks(database, Color, 'name', ['', null])).toEqual([]);
  });

  it('colours are found while they live, suppliers for ever', async () => {
    const database = openTestDatabase();
    // Deleted as it stands; the colour with id 2 overrides that, while the supplier with id 2
    // changes the tenant instead.
    const row = { id: '1', tenant_id: TENANT, is_deleted: true };
    await storeRows(database, Color, [row, { ...row, id: '2', is_deleted: false }]);
    await storeRows(database, Supplier, [row, { ...row, id: '2', tenant_id: 'other' }]);
    expect(fetchColorsByIds(database, TENANT, ['1', '2']).map(({ id }) => id)).toEqual(['2']);
    // The deleted supplier is still found, the one of the other tenant is not.
    expect(fetchSuppliersByIds(database, TENANT, ['1', '2']).map(({ id }) => id)).toEqual(['1']);
    const colors = database.collection(Color);
    expect(findOptionalById(colors, '2', eq('tenant_id', TENANT))?.id).toBe('2');
    // A matching id is not enough: the extra condition has to hold too.
    expect(findOptionalById(colors, '2', eq('tenant_id', 'other'))).toBeNull();
  });

  it('a document is read as it is now, or with its history', async () => {
    const database = openTestDatabase();
    const key = { tenantId: TENANT, billNo: 'SO-1' };
    const row = { tenant_id: TENANT, bill_no: 'SO-1' };
    // Sequence 2 alone is latest, alive and of this tenant. The others each miss one of these: 1
    // is superseded, 3 deleted, 4 foreign.
    await storeRows(database, SalesOrder, [
      { ...row, sequence: 2, is_latest: true },
      { ...row, sequence: 1 },
      { ...row, sequence: 3, is_latest: true, is_deleted: true },
      { ...row, sequence: 4, is_latest: true, tenant_id: 'other' },
    ]);
    await storeRows(database, SalesOrderDetail, [
      { ...row, sequence: 5, sort_order: 2, is_latest: true },
      { ...row, sequence: 9, sort_order: 1, is_latest: true },
      { ...row, sequence: 1, sort_order: 1 },
    ]);
    expect(findLatestHeaderByBillNo(database, SalesOrder, key)?.sequence).toBe(2);
    expect(findLatestHeaderByBillNo(database, SalesOrder, { ...key, billNo: 'SO-2' })).toBeNull();
    // History takes in superseded and deleted versions and sorts by sequence, though 2 was stored
    // before 1.
    expect(listHistoryByBillNo(database, SalesOrder, key).map(({ sequence }) => sequence)).toEqual([1, 2, 3]);
    // Details follow `sort_order`, so 9 comes before 5. The row with sequence 1 shares the sort
    // order of 9 but is not the latest.
    expect(
      listLatestDetailsByBillNo(database, SalesOrderDetail, key).map(({ sequence }) => sequence),
    ).toEqual([9, 5]);
  });

  it('the head of a deleted product is found only by who asks for it', async () => {
    const database = openTestDatabase();
    // Latest and deleted at once, so the two lookups below differ in nothing but how they treat
    // deletion.
    const head = { tenant_id: TENANT, business_id: generateId(), is_latest: true, is_deleted: true };
    await storeRows(database, Product, [head]);
    expect(findLatestByBusinessId(database, Product, TENANT, head.business_id)).toBeNull();
    expect(findLatestByBusinessIdIncludingDeleted(database, Product, TENANT, head.business_id)).toMatchObject(
      head,
    );
  });

  it('chunks are worked off one after the other', async () => {
    const log: unknown[] = [];
    await forEachChunk([1, 2, 3], 2, async (chunk) => {
      log.push(chunk);
      // Gives up the turn in the middle of a chunk. If the chunks were not awaited, `[3]` would be
      // logged before the first 'done'.
      await Promise.resolve();
      log.push('done');
    });
    expect(log).toEqual([[1, 2], 'done', [3], 'done']);
  });

  it('texts are kept in the file', async () => {
    const storage = createDatabaseLocalStorage(openTestDatabase());
    expect(await storage.getItem('a')).toBeNull();
    await storage.setItem('a', '值');
    expect(await storage.getItem('a')).toBe('值');
    await storage.removeItem('a');
    // A removed key reads as null, just like one that was never set.
    expect(await storage.getItem('a')).toBeNull();
  });
});
