/*
 * Runs the restock recommendations once over a small catalogue in which each product stands for
 * one case, and compares the whole ranked list. Stock, supplier links, sales and an exchange are
 * stored first, and the service is asked last, since it works out demand from those rows.
 */
import { expect, it } from 'vitest';
import {
  ProductSupplier,
  SalesExchange,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
} from '../database/index.ts';
import { SHOP, TENANT } from '../database/testing/shop.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { ProductSearchService } from '../search/index.ts';
import { SearchableShop } from '../search/testing/catalogue.ts';
import { PurchaseRestockService } from './restock.ts';

it('recommends what sells and runs out before what lies on the shelf', async () => {
  const shop = await SearchableShop.with('多销', '售罄', '将尽', '退回', '滞销', '缺货', '别家');
  await shop.add({ code: '米', measure_unit: 'kg' });
  await shop.add({ code: '下架', status: 'inactive' });
  const { database } = shop;
  // 售罄 and 缺货 get no stock at all. 别家 has no link to the supplier below and so must not be
  // recommended.
  const stock = { 多销: 50, 将尽: 2, 滞销: 1, 退回: 9, 米: 0.2 };
  for (const [code, quantity] of Object.entries(stock)) await shop.move(`${code} 均色/均码`, quantity);
  for (const product_business_id of ['多销', '售罄', '将尽', '退回', '滞销', '缺货', '米', '下架']) {
    await storeCurrentRows(database, ProductSupplier, { product_business_id, supplier_id: '甲' });
  }
  const order = { bill_no: 'SO-1', status: 'confirmed' };
  const cancelled = { bill_no: 'SO-2', status: 'cancelled' };
  await storeCurrentRows(database, SalesOrder, order, cancelled);
  const line = (product_business_id: string, quantity: number, others = {}) => ({
    bill_no: 'SO-1',
    product_business_id,
    quantity,
    ...others,
  });
  // One day outside the default window of 30 days, so these five pieces don't count as recent.
  const longAgo = { created_at: Date.now() - 31 * 86_400_000 };
  await storeCurrentRows(
    database,
    SalesOrderDetail,
    line('多销', 10),
    line('售罄', 3),
    line('下架', 9),
    line('将尽', 3),
    line('米', 0.5),
    line('退回', 1),
    line('滞销', 5, longAgo),
    line('缺货', 5, { bill_no: 'SO-2' }),
  );
  // The exchange takes back two of 退回 against one sold, which leaves -1. A product with such a sum
  // isn't treated as selling.
  await storeCurrentRows(database, SalesExchange, { bill_no: 'SE-1', status: 'confirmed' });
  await storeCurrentRows(database, SalesExchangeReturnDetail, line('退回', 2, { bill_no: 'SE-1' }));

  const service = new PurchaseRestockService(
    database,
    (tenant) => new ProductSearchService(database, tenant),
  );
  const recommend = (limit?: number) =>
    service.getRecommendations({ tenantId: TENANT, shopId: SHOP, supplierId: '甲', limit });
  // The order follows the priorities: 1203 for 售罄, 1103 for 将尽 (2 in stock, threshold 2), 1100.5
  // for 米, 1010 for 多销, then 200 for 缺货, 100 for 滞销 and -1 for 退回. 米 is sold by weight, so its 0.2
  // is held against half of 0.5 and not against a whole piece.
  expect(
    recommend().map(({ productCode, recentSalesQuantity, recommendationReason }) => [
      productCode,
      recentSalesQuantity,
      recommendationReason,
    ]),
  ).toEqual([
    ['售罄', 3, 'recent_sales_out_of_stock'],
    ['将尽', 3, 'recent_sales_low_stock'],
    ['米', 0.5, 'recent_sales_low_stock'],
    ['多销', 10, 'recent_sales_supplier_pick'],
    ['缺货', 0, 'supplier_catalog'],
    ['滞销', 0, 'supplier_catalog'],
    ['退回', -1, 'supplier_catalog'],
  ]);
  expect(recommend(2)).toHaveLength(2);
});
