/*
 * Supplies the report tests with a fixed day, a session scope and builders of bill rows. `order`
 * and `line` fill in an ordinary row, and `change` is spread last, so a test can override any
 * field, the derived ones included.
 */
import type { Database } from '@marwinto/object-store';
import type { CatalogScope } from '@marwinto/shared/bridge';
import type { SalesOrder } from '../../database/index.ts';
import { SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { InventoryProjectionService } from '../../projections/index.ts';

/** The day that the tests report on. */
export const DAY = '2026-03-05';
/**
 * A date and time without a zone is read as local time, so noon falls on `DAY` wherever the tests
 * run.
 */
export const NOON = new Date(`${DAY}T12:00:00`).getTime();
export const LAST_MOMENT = new Date(`${DAY}T23:59:59.999`).getTime();

export const scopeOf = (permissions: readonly string[]): CatalogScope => ({
  online: false,
  tenantId: TENANT,
  shopId: SHOP,
  userId: SELLER,
  permissions,
});

export const runtimeOf = (database: Database) => ({ inventory: new InventoryProjectionService(database) });

type Order = Partial<SalesOrder['raw']>;

/**
 * `total` serves as both total and final amount, so a discount needs its own `final_amount` in
 * `change`.
 */
export const order = (bill_no: string, total: number, change: Order = {}): Order => ({
  bill_no,
  bill_date: NOON,
  status: 'confirmed',
  total_amount: total,
  discount_amount: 0,
  final_amount: total,
  ...change,
});

/** A line whose pieces have cost 5 each. */
export const line = (bill_no: string, amount: number, quantity: number, change: object = {}) => ({
  bill_no,
  line_business_id: `${bill_no}-${amount}`,
  product_business_id: 'P',
  sku_business_id: 'P-1',
  quantity,
  amount,
  total_cost: quantity * 5,
  ...change,
});
