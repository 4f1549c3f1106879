import { describe, expect, it } from 'vitest';
import { PartnerArFlow, Product, ProductSku, StockMovement } from '../database/index.ts';
import { OTHER_SHOP, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { InventoryProjectionService, PartnerAccountProjectionService } from '../projections/index.ts';
import {
  type PartnerAccountScope,
  queryPartnerAccountBalance,
  queryPartnerAccountBalances,
} from './partner-accounts.ts';
import {
  queryInventoryBySkuBusinessIds,
  queryMutationAuthoritativeSkuBalancesGroupedByShop,
  queryNonZeroSkuInventoryBalances,
} from './stock-quantities.ts';

async function openStockedShop() {
  const database = openTestDatabase();
  await storeCurrentRows(database, Product, { business_id: 'product', code: 'A1' });
  await storeCurrentRows(
    database,
    ProductSku,
    { business_id: 'red', product_business_id: 'product' },
    { business_id: 'blue', product_business_id: 'product' },
  );
  await storeCurrentRows(
    database,
    StockMovement,
    { sku_business_id: 'red', quantity: 10.1, type: 'purchase' },
    { sku_business_id: 'red', quantity: -3.2, type: 'sale' },
    { sku_business_id: 'red', quantity: -99, type: 'sale', is_deleted: true },
    { sku_business_id: 'red', quantity: 4, type: 'purchase', shop_id: OTHER_SHOP },
    { sku_business_id: 'blue', quantity: -3, type: 'sale' },
    { sku_business_id: 'blue', quantity: 3, type: 'sale_return', reference_type: 'sales_cancellation' },
    { sku_business_id: 'gone', quantity: 7, type: 'purchase' },
  );
  return database;
}

describe('the stock', () => {
  it('is the same before and after the balances are built, but for deleted goods', async () => {
    const database = await openStockedShop();
    const read = () =>
      Object.fromEntries(
        queryInventoryBySkuBusinessIds(database, TENANT, SHOP, ['red', 'blue', 'gone', 'red']),
      );
    const inStock = () =>
      queryNonZeroSkuInventoryBalances(database, TENANT, SHOP).map(({ skuBusinessId }) => skuBusinessId);

    expect(read()).toEqual({ red: 6.9, blue: 0, gone: 7 });
    expect(inStock().sort()).toEqual(['gone', 'red']);
    await new InventoryProjectionService(database).initialBuildForTenant(TENANT);
    expect(read()).toEqual({ red: 6.9, blue: 0, gone: 0 });
    expect(inStock()).toEqual(['red']);
    expect(queryNonZeroSkuInventoryBalances(database, TENANT)).toHaveLength(2);
  });

  it('for a decision comes from the movements of every shop', async () => {
    const database = await openStockedShop();
    const byShop = queryMutationAuthoritativeSkuBalancesGroupedByShop(database, TENANT, ['red', 'blue']);
    expect(byShop).toEqual(
      new Map([
        [
          SHOP,
          new Map([
            ['red', 6.9],
            ['blue', 0],
          ]),
        ],
        [OTHER_SHOP, new Map([['red', 4]])],
      ]),
    );
  });

  it('of no shop is none', () => {
    expect(queryInventoryBySkuBusinessIds(openTestDatabase(), TENANT, '', ['red'])).toEqual(
      new Map([['red', 0]]),
    );
  });
});

it('what partners owe is the same before and after the balances are built', async () => {
  const database = openTestDatabase();
  await storeCurrentRows(
    database,
    PartnerArFlow,
    { partner_type: 'customer', partner_id: 'zhang', amount: 100 },
    { partner_type: 'customer', partner_id: 'zhang', amount: -30.1 },
    { partner_type: 'customer', partner_id: 'zhang', amount: 900, is_deleted: true },
    { partner_type: 'customer', partner_id: 'zhang', amount: 5, shop_id: OTHER_SHOP },
    { partner_type: 'customer', partner_id: 'li', amount: 1 },
    { partner_type: 'supplier', partner_id: 'zhang', amount: -100 },
  );
  const read = (scope: Partial<PartnerAccountScope>) =>
    Object.fromEntries(
      queryPartnerAccountBalances(database, { tenantId: TENANT, partnerType: 'customer', ...scope }),
    );
  const check = () => {
    expect(read({})).toEqual({ zhang: 74.9, li: 1 });
    expect(read({ shopId: SHOP, partnerId: 'zhang' })).toEqual({ zhang: 69.9 });
    expect(read({ partnerType: 'supplier' })).toEqual({ zhang: 100 });
    const unknown = { tenantId: TENANT, shopId: SHOP, partnerType: 'customer', partnerId: 'wang' } as const;
    expect(queryPartnerAccountBalance(database, unknown)).toBe(0);
  };
  check();
  await new PartnerAccountProjectionService(database).initialBuildForTenant(TENANT);
  check();
});
