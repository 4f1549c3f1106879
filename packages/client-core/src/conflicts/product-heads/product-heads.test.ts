/*
 * Checks that a product, or an SKU, keeps a single head when the server and this device hold it
 * under different ids. Most cases store local rows, pass server rows through the pull helper and
 * then read single columns back, keyed by row id. The last table of cases skips the pull and runs
 * the local dedupe on two heads that are already stored. Dependent rows are checked as well, since
 * SKUs and stock alerts name a head by its row id.
 */
import { type AnyRow, applyRemoteChanges, type Database } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import type { PulledChanges } from '../../sync/helpers/index.ts';
import { columnOf, storeWaiting, TENANT } from '../testing/rows.ts';
import { dedupeLocalProductHeads, reconcileProductLwwPullChanges } from './index.ts';

/** A row of the product "p", as the server has it. */
const head = (id: string, values: Partial<AnyRow> = {}) => ({
  id,
  tenant_id: TENANT,
  business_id: 'p',
  is_latest: true,
  _status: 'synced' as const,
  ...values,
});

/** Stores rows of the server as a pull does. */
async function pull(
  database: Database,
  rows: Readonly<Record<string, readonly Partial<AnyRow>[]>>,
  fullBackfillTables: readonly string[] = [],
): Promise<void> {
  // Rows of the server carry no local sync state, so the two status columns that head() or a case
  // may set are dropped. Everything is sent as updated, also rows that are new here.
  const changes: PulledChanges = Object.fromEntries(
    Object.entries(rows).map(([table, updated]) => [
      table,
      { created: [], updated: updated.map(({ _status, _changed, ...row }) => row), deleted: [] },
    ]),
  );
  // Both calls get the same object. Reconciling changes it in place, for instance by adding stock
  // alerts to its deletions, so it has to come before the changes are applied.
  await reconcileProductLwwPullChanges(database, changes, fullBackfillTables);
  await database.write(() => applyRemoteChanges(database, changes));
}

describe('a pulled head under another id', () => {
  it('takes the place of the known one, and the SKUs follow it without a change of their own', async () => {
    const database = openTestDatabase();
    await storeWaiting(database, {
      products: [head('a', { code: 'A1' })],
      product_skus: [head('k', { business_id: 'sku', product_business_id: 'p', product_id: 'a' })],
    });
    await pull(database, { products: [head('b', { code: 'A2' })] });
    expect(columnOf(database, 'products', 'code')).toEqual({ b: 'A2' });
    // The id a is replaced by b, and the SKU is rewired by an invisible update. That is why its
    // status stays synced below and nothing is pushed for it.
    expect(columnOf(database, 'product_skus', 'product_id')).toEqual({ k: 'b' });
    expect(columnOf(database, 'product_skus', '_status')).toEqual({ k: 'synced' });
  });

  it('takes over what was edited here, which still has to be pushed', async () => {
    const database = openTestDatabase();
    const edited = {
      _status: 'updated' as const,
      _changed: 'retail_price,sequence',
      retail_price: 12,
      sequence: 3,
    };
    await storeWaiting(database, { products: [head('a', { code: 'A1', ...edited })] });
    await pull(database, { products: [head('b', { code: 'A2', retail_price: 10, sequence: 7 })] });
    // Only retail_price is carried over, so 12 wins over the pulled 10. The sequence was edited
    // too, but it belongs to the row itself: the server's 7 stays and the name drops out of
    // _changed. The code was not edited here, so A2 comes from the server.
    expect(database.collectionNamed('products').query().rows()).toMatchObject([
      { id: 'b', code: 'A2', retail_price: 12, sequence: 7, _status: 'updated', _changed: 'retail_price' },
    ]);
  });

  it('counts once: the later row holds', async () => {
    const database = openTestDatabase();
    // Both rows have the same tenant and business id. The map of newest rows keeps the last one
    // for a key, so b is applied and a is consumed; the order in the pull decides, not
    // last_modified.
    await pull(database, { products: [head('a', { code: 'A1' }), head('b', { code: 'A2' })] });
    expect(columnOf(database, 'products', 'code')).toEqual({ b: 'A2' });
  });
});

it.each([
  ['a deleted SKU', 'k'],
  ['a SKU whose deletion comes under another id', 'k2'],
])('%s takes its alerts along, and edits of it', async (_, deletedId) => {
  const database = openTestDatabase();
  const alert = { sku_id: 'k', tenant_id: TENANT };
  await storeWaiting(database, {
    product_skus: [
      head('k', { _status: 'updated', _changed: 'retail_price', retail_price: 9 }),
      head('other', { business_id: 'q' }),
    ],
    stock_alerts: [
      { id: 'known', ...alert, _status: 'synced' },
      { id: 'new', ...alert },
      { id: 'other', ...alert, sku_id: 'other' },
    ],
  });
  // Under its own id, k loses its pending edit and takes the deletion. Under k2, the local k is
  // folded away and its edit isn't transplanted, because the incoming head is deleted. The alert
  // "known" goes with the pulled deletions and "new" is destroyed locally.
  await pull(database, { product_skus: [head(deletedId, { is_deleted: true })] });
  expect(columnOf(database, 'product_skus', '_status')).toEqual({ [deletedId]: 'synced', other: 'synced' });
  expect(columnOf(database, 'stock_alerts', 'id')).toEqual({ other: 'other' });
});

it('a full pull removes heads that it no longer brings, and nothing else', async () => {
  const database = openTestDatabase();
  // The synced head "gone" is missing from the pull and is removed, while "new" was created here
  // and the server can't know it. The sale is missing from a full pull too, but its table holds no
  // product heads.
  await storeWaiting(database, {
    products: [
      head('gone', { business_id: 'gone' }),
      head('brought'),
      head('new', { business_id: 'new', _status: 'created' }),
    ],
    sales_orders: [{ id: 'sale', is_latest: true, _status: 'synced' }],
  });
  const tables = ['products', 'product_skus', 'sales_orders'];
  await pull(database, { products: [head('brought')], sales_orders: [] }, tables);
  expect(Object.keys(columnOf(database, 'products', 'id')).sort()).toEqual(['brought', 'new']);
  expect(columnOf(database, 'sales_orders', 'id')).toEqual({ sale: 'sale' });
});

// Each case gives the rows a and b, and then the survivor's id with its retail_price. Between
// synced rows, 2 beats 1 by age, and with equal ages b is the larger id. A created row ranks
// before an updated one, so a wins although b is newer, and takes its price of 5. A synced
// deletion wins before any ranking, so the older a stays.
it.each<[string, readonly Partial<AnyRow>[], Readonly<Record<string, unknown>>]>([
  ['the newest', [{ last_modified: 1 }, { last_modified: 2 }], { b: null }],
  ['the larger id of two equals', [{}, {}], { b: null }],
  [
    'the one that is still to be pushed, with the edits of the other',
    [
      { last_modified: 1, _status: 'created' },
      { last_modified: 2, _status: 'updated', _changed: 'retail_price', retail_price: 5 },
    ],
    { a: 5 },
  ],
  ['the deleted one', [{ last_modified: 1, is_deleted: true }, { last_modified: 2 }], { a: null }],
])('of two heads that a first pull has brought stays %s', async (_, [first, second], kept) => {
  const database = openTestDatabase();
  // The unique index that forbids two heads is made after the pull.
  database.storage.run('drop index idx_products_tenant_business_live');
  // One SKU names each head, so whichever head loses, one of them has to be rewired.
  await storeWaiting(database, {
    products: [head('a', first), head('b', second)],
    product_skus: ['a', 'b'].map((id) => head(`of-${id}`, { business_id: id, product_id: id })),
  });
  await dedupeLocalProductHeads(database);
  expect(columnOf(database, 'products', 'retail_price')).toEqual(kept);
  // The expectation has a single key, the survivor's id, and both SKUs must name it afterwards.
  const [winner] = Object.keys(kept);
  expect(columnOf(database, 'product_skus', 'product_id')).toEqual({ 'of-a': winner, 'of-b': winner });
});
