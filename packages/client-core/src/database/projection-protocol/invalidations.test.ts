/*
 * Checks how source rows turn into projection changes and how the changes of a batch are combined.
 * The first group passes raw rows, singly or as before and after, and compares the scopes they
 * yield. The second passes handmade changes to groupInvalidations, up to the byte limit. Where a
 * row can't be placed or the scopes outgrow the limit, an empty list with the flag for a full
 * rebuild is expected.
 */
import { describe, expect, it } from 'vitest';
import { groupInvalidations, PROJECTION_HINT_MAX_BYTES } from './changed-scopes.ts';
import {
  inventoryProjectionInvalidations,
  type ProjectionInvalidation,
  type ProjectionScope,
  projectionInvalidationForRaw,
  projectionScopeKey,
} from './invalidations.ts';

const movement = { tenant_id: 't', shop_id: 's', sku_business_id: 'k', quantity: -2, remark: null };
const sku = { tenant_id: 't', business_id: 'k', product_business_id: 'p', sku: 'A1__红__M' };
const flow = { tenant_id: 't', shop_id: 's', partner_id: 'c', partner_type: 'customer' };

describe('a source row', () => {
  // Each key is a JSON array that starts with the type and ends with the id. The shop comes
  // second, and null marks a place that the scope leaves open.
  it.each<[string, Record<string, unknown>, string[]]>([
    ['stock_movements', movement, ['["movement","s",null,"k"]']],
    ['products', { tenant_id: 't', business_id: 'p' }, ['["product",null,null,"p"]']],
    ['product_skus', sku, ['["sku",null,null,"k"]', '["product",null,null,"p"]']],
    ['partner_ar_flows', flow, ['["partner","s","customer","c"]']],
    // A row that does not say where it belongs may belong anywhere.
    ['stock_movements', { ...movement, sku_business_id: null }, []],
    ['products', { tenant_id: 't', business_id: '' }, []],
    ['product_skus', { ...sku, product_business_id: null }, []],
    ['partner_ar_flows', { ...flow, partner_type: 'employee' }, []],
  ])('of %s %j changes %j', (table, row, keys) => {
    const invalidation = projectionInvalidationForRaw(table, row);
    expect(invalidation?.scopes.map(projectionScopeKey)).toEqual(keys);
    // An empty list of keys thus stands for a full rebuild, not for a row without effect.
    expect(invalidation?.fullRebuild).toBe(keys.length === 0);
  });

  it('needs a tenant', () => {
    expect(() => projectionInvalidationForRaw('products', { id: '7', business_id: 'p' })).toThrow(
      'Projection source products/7 is missing tenant_id',
    );
    // colors feeds no projection, so its row needs no tenant and gives undefined.
    expect(projectionInvalidationForRaw('colors', { id: '7' })).toBeUndefined();
  });

  it('that changes counts where it was and where it is', () => {
    // Collects the ids from all resulting changes in order, without removing repeats.
    const changesOf = (table: string, before: object, change: object) =>
      inventoryProjectionInvalidations(table, { ...before }, { ...before, ...change }).flatMap(({ scopes }) =>
        scopes.map(({ id }) => id),
      );
    expect(changesOf('stock_movements', movement, { remark: '退' })).toEqual([]);
    // The stock leaves k and arrives at k2, so both have to be added up again.
    expect(changesOf('stock_movements', movement, { sku_business_id: 'k2' })).toEqual(['k', 'k2']);
    // The row before gives k and p, the row after k and p2. The repeated k goes only when the
    // batch is grouped.
    expect(changesOf('product_skus', sku, { product_business_id: 'p2' })).toEqual(['k', 'p', 'k', 'p2']);
    // Flows of partners don't touch the inventory, even when the partner changes.
    expect(changesOf('partner_ar_flows', flow, { partner_id: 'c2' })).toEqual([]);
  });
});

describe('the changes of a batch', () => {
  const changeOf = (
    scopes: readonly ProjectionScope[],
    more: Partial<ProjectionInvalidation> = {},
  ): ProjectionInvalidation => ({ kind: 'inventory', tenantId: 't', scopes, ...more });
  const product = (id: string): ProjectionScope => ({ type: 'product', id });

  it('are merged by projection and tenant', () => {
    // Product 2 occurs twice for inventory and is kept once. The full rebuild of partnerAccount
    // absorbs the product that follows it, and tenant u gets a group of its own.
    const groups = groupInvalidations([
      changeOf([product('1'), product('2')]),
      changeOf([], { kind: 'partnerAccount', fullRebuild: true }),
      changeOf([product('2'), product('3')]),
      changeOf([product('1')], { tenantId: 'u' }),
      changeOf([product('2')], { kind: 'partnerAccount' }),
    ]);
    expect(groups).toEqual([
      {
        kind: 'inventory',
        tenantId: 't',
        scopes: [product('1'), product('2'), product('3')],
        isFullRebuild: false,
      },
      { kind: 'partnerAccount', tenantId: 't', scopes: [], isFullRebuild: true },
      { kind: 'inventory', tenantId: 'u', scopes: [product('1')], isFullRebuild: false },
    ]);
  });

  it('are listed up to a size', () => {
    // The bytes of a scope besides its id: 26 for the JSON and one that is added per entry, 27 in
    // all.
    const frame = JSON.stringify(product('')).length + 1;
    // Each scope may take 131,072 bytes, which leaves 131,045 for its id.
    const half = PROJECTION_HINT_MAX_BYTES / 2 - frame;
    // A Chinese character takes three bytes.
    const fitting = [product(`${'色'.repeat(10)}${'a'.repeat(half - 30)}`), product('b'.repeat(half))];
    // Two halves fill the limit exactly, and only a larger sum leads to a rebuild.
    const [atTheLimit] = groupInvalidations([changeOf(fitting)]);
    expect(atTheLimit?.scopes).toHaveLength(2);
    // Even a scope with an empty id needs its frame, which takes the sum past the limit.
    const [beyond] = groupInvalidations([changeOf(fitting), changeOf([product('')])]);
    expect(beyond).toMatchObject({ scopes: [], isFullRebuild: true });
  });
});
