/*
 * Checks fetchProductSalesQuantity against a test database with one valid order, one cancelled
 * order and one exchange.
 */
import { expect, it } from 'vitest';
import {
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
} from '../database/index.ts';
import { SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { fetchProductSalesQuantity } from './product-sales.ts';
import { line, order } from './testing/documents.ts';

it('counts what was sold and exchanged, less what came back', async () => {
  const database = openTestDatabase();
  await storeCurrentRows(database, SalesOrder, order('1', 1), order('2', 1, { status: 'cancelled' }));
  await storeCurrentRows(database, SalesExchange, { bill_no: '3', status: 'confirmed' });
  const ofSku = (billNo: string, sku: string, quantity: number) =>
    line(billNo, quantity, quantity, { sku_business_id: sku });
  const { total_cost: _, ...other } = ofSku('1', 'P-2', 1);
  // The line of product Q has the SKU P-2 on purpose: if lines were chosen by SKU alone, P-2 would
  // come to 3.
  await storeCurrentRows(database, SalesOrderDetail, ofSku('1', 'P-1', 2.5), ofSku('2', 'P-1', 9), {
    ...other,
    product_business_id: 'Q',
  });
  await storeCurrentRows(database, SalesExchangeOutDetail, ofSku('3', 'P-2', 2));
  await storeCurrentRows(database, SalesExchangeReturnDetail, ofSku('3', 'P-1', 0.5));
  const product = { tenantId: TENANT, shopId: SHOP, productBusinessId: 'P' };
  // P-1 has 2.5 sold less 0.5 returned, which is 2; the 9 of the cancelled order don't count. P-2
  // has the 2 handed out in the exchange. Together that makes 4.
  expect(fetchProductSalesQuantity(database, product)).toEqual({ total: 4, bySku: { 'P-1': 2, 'P-2': 2 } });
});
