import { describe, expect, it } from 'vitest';
import { SHOP, TENANT } from '../database/testing/shop.ts';
import { InventoryProjectionService } from '../projections/index.ts';
import { queryShopTotalStockSummary } from '../reports/total-stock.ts';
import { queryInStockProductBrowsePage, queryInStockProductBusinessIds } from './in-stock.ts';
import { SearchableShop } from './testing/catalogue.ts';

async function openStockedShop() {
  const shop = await SearchableShop.with(
    { code: 'a', created_at: 5, category_id: 'tops' },
    { code: 'c', created_at: 7 },
    { code: 'b', created_at: 7, category_id: 'skirts' },
    { code: 'even', specs: ['红/M', '蓝/M'] },
    { code: 'kilos', created_at: 9, measure_unit: 'kg', status: 'inactive' },
    { code: 'oversold' },
    { code: 'none' },
  );
  for (const code of ['a', 'b', 'c']) await shop.move(`${code} 均色/均码`, 2);
  await shop.move('even 红/M', 5);
  await shop.move('even 蓝/M', -5);
  await shop.move('kilos 均色/均码', 0.5);
  await shop.move('oversold 均色/均码', -1);
  return shop.database;
}

describe('the products in stock', () => {
  it('are the same before and after the balances are built', async () => {
    const database = await openStockedShop();
    const scope = { tenantId: TENANT, shopId: SHOP, filters: {} };
    const read = () => {
      const pageAt = (offset: number) =>
        queryInStockProductBrowsePage(database, { ...scope, offset, limit: 3 });
      const only = (rest: object) =>
        queryInStockProductBusinessIds(database, { ...scope, ...rest }).toSorted();
      return {
        pages: [pageAt(0), pageAt(3), pageAt(4)],
        active: only({ filters: { status: 'active' } }),
        otherStatus: only({ filters: { status: 'all' } }),
        categories: only({ filters: { categoryIds: ['tops', 'skirts'], categoryId: 'none' } }),
        candidates: only({
          candidateProductBusinessIds: ['a', 'b', 'even'],
          supplierProductIds: new Set(['b', 'c']),
        }),
        nobody: only({ supplierProductIds: new Set() }),
        oversold: only({ isOversold: true }),
        total: queryShopTotalStockSummary(database, TENANT, SHOP),
      };
    };
    const expected = {
      pages: [
        { productBusinessIds: ['kilos', 'b', 'c'], consumedRows: 3, hasMore: true },
        { productBusinessIds: ['a'], consumedRows: 1, hasMore: false },
        { productBusinessIds: [], consumedRows: 0, hasMore: false },
      ],
      active: ['a', 'b', 'c'],
      otherStatus: ['a', 'b', 'c', 'kilos'],
      categories: ['a', 'b'],
      candidates: ['b'],
      nobody: [],
      oversold: ['oversold'],
      total: { totalStock: 5.5, totalStockUnit: 'mixed' },
    };
    expect(read()).toEqual(expected);
    await new InventoryProjectionService(database).initialBuildForTenant(TENANT);
    expect(read()).toEqual(expected);
  });

  it('are totalled in their common unit', async () => {
    const shop = await SearchableShop.with({ code: 'a', base_unit_name: '双' }, 'b');
    expect(queryShopTotalStockSummary(shop.database, TENANT)).toEqual({ totalStock: 0 });
    await shop.move('a 均色/均码', 3);
    expect(queryShopTotalStockSummary(shop.database, TENANT)).toEqual({ totalStock: 3, baseUnitName: '双' });
    expect(queryShopTotalStockSummary(shop.database, '')).toEqual({ totalStock: 0 });
  });
});
