import type { Database } from '@marwinto/object-store';
import type { SyncChangeSet } from '@marwinto/shared/sync';
import { describe, expect, it } from 'vitest';
import { PartnerArFlow, Product, StockMovement } from '../../database/index.ts';
import { storeRows } from '../../database/schema/testing/memory-database.ts';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { buildProjectionDeleteContext } from './delete-context.ts';
import { stagePullProjectionInvalidationInWriter } from './stage-invalidation.ts';

const tenant_id = 't';
const product = { id: 'p1', tenant_id, business_id: 'p', is_latest: true, code: 'A', category_id: 'c' };
const movement = { id: 'm1', tenant_id, shop_id: 's', sku_business_id: 'k', quantity: 2 };
const flow = { id: 'f1', tenant_id, shop_id: 's', partner_type: 'customer', partner_id: 'c' } as const;

async function openShop(): Promise<Database> {
  const database = openTestDatabase();
  await storeRows(database, Product, [
    product,
    { ...product, id: 'p2', business_id: 'removed here', _status: 'deleted' },
  ]);
  await storeRows(database, StockMovement, [movement]);
  await storeRows(database, PartnerArFlow, [flow]);
  return database;
}

async function stage(database: Database, changes: Partial<SyncChangeSet[string]>, table: string) {
  const whole = { [table]: { created: [], updated: [], deleted: [], ...changes } };
  const options = { isInitialPull: false, affectedTenantIds: [tenant_id] };
  const staged = await database.write(() =>
    stagePullProjectionInvalidationInWriter(database, whole, options),
  );
  const scopes = staged.receipts.map(({ kind, scopes }) => [kind, ...scopes.map(({ id }) => id)]);
  return { ...staged, scopes };
}

describe('a pull', () => {
  it.each<[string, string, Partial<SyncChangeSet[string]>, readonly string[][]]>([
    ['another name', 'products', { updated: [{ ...product, description: 'new' }] }, []],
    ['another category', 'products', { updated: [{ ...product, category_id: 'd' }] }, [['inventory', 'p']]],
    ['a product removed here', 'products', { updated: [{ ...product, id: 'p2', code: 'B' }] }, []],
    ['a product that no row can hold', 'products', { updated: [{ ...product, cost_price: 'much' }] }, []],
    ['a row of no tenant', 'products', { created: [{ id: 'p3', business_id: 'x' }] }, []],
    ['an unknown deletion', 'products', { deleted: ['p9'] }, []],
    ['a deletion', 'stock_movements', { deleted: ['m1'] }, [['inventory', 'k']]],
    [
      'a flow of another partner now',
      'partner_ar_flows',
      { updated: [{ ...flow, partner_id: 'd' }] },
      [['partnerAccount', 'c', 'd']],
    ],
    [
      'a flow of no shop',
      'partner_ar_flows',
      { created: [{ ...flow, id: 'f2', shop_id: null }] },
      [['partnerAccount']],
    ],
    ['other tables', 'customers', { created: [{ id: 'c', tenant_id }] }, []],
  ])('makes out of date what it changes: %s', async (_, table, changes, expected) => {
    const { scopes } = await stage(await openShop(), changes, table);
    expect(scopes).toEqual(expected);
  });

  it('says what it takes away', async () => {
    const { replacedRows } = await stage(await openShop(), { deleted: ['f1'] }, 'partner_ar_flows');
    expect(buildProjectionDeleteContext(replacedRows)).toEqual({
      inventory: {
        stockMovementScopes: [],
        skuScopesByTenant: {},
        productScopesByTenant: {},
        rebuildTenantIds: [],
      },
      partnerAccount: {
        partnerScopes: [{ tenantId: 't', shopId: 's', partnerType: 'customer', partnerId: 'c' }],
        rebuildTenantIds: [],
      },
    });
  });

  it('has everything added up anew when it is the first', async () => {
    const database = openTestDatabase();
    const staged = await database.write(() =>
      stagePullProjectionInvalidationInWriter(
        database,
        {},
        { isInitialPull: true, affectedTenantIds: ['a', 'b'] },
      ),
    );
    expect(staged.receipts.map(({ kind, tenantId, fullRebuild }) => [tenantId, kind, fullRebuild])).toEqual([
      ['a', 'inventory', true],
      ['a', 'partnerAccount', true],
      ['b', 'inventory', true],
      ['b', 'partnerAccount', true],
    ]);
    expect(staged.replacedRows).toEqual([]);
  });
});
