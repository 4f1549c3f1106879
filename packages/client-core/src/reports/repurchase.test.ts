/*
 * Checks which products count as bought before by one customer in one shop, seen from a fixed
 * moment. Every test starts with a fresh database, fills it through sell, which stores a bill and
 * its lines, and asks through bought, which holds shop, customer and moment constant. A test
 * therefore differs only in the rows it stores.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { SalesOrder, SalesOrderDetail } from '../database/index.ts';
import { CUSTOMER, OTHER_SHOP, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { findRepurchasedProducts } from './repurchase.ts';

const NOW = 1000;
let database: ReturnType<typeof openTestDatabase>;
beforeEach(() => {
  database = openTestDatabase();
});

/**
 * The product takes the bill number as its id unless a line says otherwise, so a bill's name can
 * be asked for as a product. The shop of the order passes on to its lines, because both are
 * filtered by shop.
 */
async function sell(
  billNo: string,
  order: Partial<SalesOrder['raw']> = {},
  ...lines: readonly Partial<SalesOrderDetail['raw']>[]
): Promise<void> {
  const event = { bill_no: billNo, created_at: 10, sequence: 1, event_type: 'created' as const };
  await storeCurrentRows(database, SalesOrder, { ...event, customer_id: CUSTOMER, ...order });
  const shop_id = order.shop_id ?? SHOP;
  const rows = lines.map((line) => ({ ...event, shop_id, product_business_id: billNo, ...line }));
  await storeCurrentRows(database, SalesOrderDetail, ...rows);
}

const bought = (...productBusinessIds: string[]) =>
  findRepurchasedProducts(database, {
    tenantId: TENANT,
    shopId: SHOP,
    customerId: CUSTOMER,
    productBusinessIds,
    cutoffTime: NOW,
  });

describe('what a customer buys again', () => {
  it('is what he bought here and kept', async () => {
    await sell('shirt', {}, {});
    await sell('of another shop', { shop_id: OTHER_SHOP }, {});
    await sell('of another customer', { customer_id: 'somebody' }, {});
    await sell('cancelled', { status: 'cancelled' }, {});
    // Sales must lie before the cutoff, so one made at exactly 1000 is already too late.
    await sell('sold just now', { created_at: NOW }, { created_at: NOW });
    const products = ['shirt', 'of another shop', 'of another customer', 'cancelled', 'sold just now'];
    expect(bought(...products)).toEqual(new Set(['shirt']));
  });

  it('goes by each line as it was then', async () => {
    const removal = { sequence: 2, event_type: 'cancelled' as const };
    const [early, late] = [{ line_business_id: 'early' }, { line_business_id: 'late' }];
    // The removal at 20 comes before the cutoff of 1000, so the last version seen is the cancelled
    // one. The other removal, at 1001, isn't seen yet, and that line still counts.
    await sell('removed', {}, early, { ...early, ...removal, created_at: 20 });
    await sell('removed later', { sequence: 2 }, late, { ...late, ...removal, created_at: NOW + 1 });
    expect(bought('removed', 'removed later')).toEqual(new Set(['removed later']));
  });

  it('is found far back', async () => {
    await sell('shirt', { bill_date: 1 }, {});
    // These 120 newer bills push the shirt to place 121, past the first read of 100, so it is
    // found only if the search goes on to a second.
    for (let sale = 0; sale < 120; sale++) await sell(`other ${sale}`, { bill_date: 2 }, {});
    expect(bought('shirt', 'never')).toEqual(new Set(['shirt']));
  });
});
