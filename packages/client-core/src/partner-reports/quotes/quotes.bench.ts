import { performance } from 'node:perf_hooks';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { report, summarise } from '@marwinto/tools/bench';
import { openShop } from '@marwinto/tools/shop';
import { InventoryProjectionService } from '../../projections/index.ts';
import { loadSaleProductQuoteBatch } from './index.ts';

/** The quotes that a cashier waits for when the customer of a bill changes, in a shop with years of history. */

const PRODUCTS_OF_A_BILL = 20;
const BILLS = 200;

interface Partner {
  readonly id: string;
  readonly shopId: string;
}

const { database, tenantId, close } = openShop({ skus: 100_000, movements: 1_000_000 });
const { storage } = database;
await new InventoryProjectionService(database).initialBuildForTenant(tenantId);
const products = storage
  .all<{ id: string }>(
    `select business_id as id from products where is_latest = 1 and is_deleted = 0 and status = 'active'`,
    [],
  )
  .map(({ id }) => id);

const [busiest, ...customers] = busiestPartners('sales_orders', 'customer_id');
measureQuotes('customer', 'a customer', customers);
// Most sales are the walk-in customer's. With a phone of his own he counts as one who comes many times a day.
storage.run(`update customers set phone = '1' where id = ?`, [busiest?.id ?? '']);
measureQuotes('customer', 'a customer with 10,000 sales', busiest ? [busiest] : [], 40);
measureQuotes('supplier', 'a supplier', busiestPartners('purchase_orders', 'supplier_id'));
close();

function busiestPartners(table: string, column: string): readonly Partner[] {
  return storage.all<Partner>(
    `select ${column} as id, shop_id as shopId from ${table} group by 1, 2 order by count(*) desc limit 100`,
    [],
  );
}

function measureQuotes(
  partnerType: PartnerType,
  name: string,
  partners: readonly Partner[],
  maxMs = 20,
): void {
  const times = Array.from({ length: BILLS }, (_, bill) => {
    const { id: customerId, shopId = '' } = partners[bill % partners.length] ?? { id: '' };
    const start = (bill * PRODUCTS_OF_A_BILL) % (products.length - PRODUCTS_OF_A_BILL);
    const productIds = products.slice(start, start + PRODUCTS_OF_A_BILL);
    const scope = { online: true, tenantId, shopId, userId: '', permissions: ['*'] };
    const from = performance.now();
    loadSaleProductQuoteBatch(database, scope, { partnerType, customerId, productIds });
    return performance.now() - from;
  });
  report(`quote ${PRODUCTS_OF_A_BILL} products to ${name}`, summarise(times), { maxMs });
}
