/*
 * Builds what the writer's tests and benchmark start from: a real database file in a temporary
 * folder, a seller's write authority and the prepared rows of a cash sale. The three share the ids
 * below, so the rows of a sale match the tenant, shop and user in the authority unless a caller
 * changes one side. The rows are only prepared here; the caller stores them and closes the
 * database.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Database, generateId, type Model, type ModelClass, Storage } from '@marwinto/object-store';
import { createOfflineWritePolicy, type OfflineWritePolicyPorts } from '../offline-policy.ts';
import { PartnerArFlow, Receipt, StockMovement } from '../schema/ledgers.ts';
import { MOBILE_MODEL_CLASSES } from '../schema/registry.ts';
import { SalesOrder, SalesOrderDetail } from '../schema/sales-orders.ts';
import { schema } from '../schema/schema.ts';
import {
  authorizeRequiredUserSyncWrite,
  type SyncWriteContext,
  type UserWriteAuthority,
} from '../write-authority.ts';

export const TENANT = 'a0000000-0000-4000-8000-000000000001';
export const SHOP = 'a0000000-0000-4000-8000-000000000002';
export const OTHER_SHOP = 'a0000000-0000-4000-8000-000000000003';
export const SELLER = 'a0000000-0000-4000-8000-000000000004';
export const CUSTOMER = 'a0000000-0000-4000-8000-000000000005';

export interface TemporaryDatabase {
  readonly database: Database;
  readonly file: string;
  readonly close: () => void;
}

/** A database in a folder of its own. Both are gone after `close`. */
export function openTemporaryDatabase(): TemporaryDatabase {
  const folder = mkdtempSync(join(tmpdir(), 'client-core-'));
  const file = join(folder, 'catalog.db');
  const storage = new Storage({ file, schema });
  return {
    database: new Database(storage, MOBILE_MODEL_CLASSES),
    file,
    // The storage is closed first, because some systems refuse to delete a file that is open.
    // Without `force`, `rmSync` throws if the folder is already gone.
    close: () => {
      storage.close();
      rmSync(folder, { recursive: true });
    },
  };
}

/** A seller at the counter of `SHOP`. */
export async function authorizeSeller(
  context: Partial<SyncWriteContext> = {},
  ports: Partial<OfflineWritePolicyPorts> = {},
): Promise<UserWriteAuthority> {
  // `ports` is spread last, so a test can replace `pending` with a flag that it flips after the
  // authority has been issued.
  const policy = createOfflineWritePolicy({
    salesOnly: true,
    pending: () => false,
    isOffline: async () => false,
    ...ports,
  });
  return authorizeRequiredUserSyncWrite(await policy.assertOfflineWriteAllowed('sales.order.create'), {
    tenantId: TENANT,
    shopId: SHOP,
    userId: SELLER,
    permissions: ['sales.create'],
    ...context,
  });
}

export interface SoldSku {
  readonly skuId: string;
  readonly productId: string;
}

/** Every row of a counter sale that is paid in cash: two pieces of each SKU. */
export function prepareSale(database: Database, billNo: string, skus: readonly SoldSku[]): Model[] {
  const now = Date.now();
  const create = <M extends Model>(model: ModelClass<M>, row: Partial<M['raw']>) =>
    database
      .collection(model)
      .prepareCreateFromRaw({ tenant_id: TENANT, shop_id: SHOP, created_at: now, ...row });
  // A function, because each row needs an `event_id` of its own; a shared constant would give one
  // id to the order and its lines.
  const firstVersion = () => ({
    bill_no: billNo,
    sequence: 1,
    event_type: 'created' as const,
    event_id: generateId(),
    is_latest: true,
  });

  // Two pieces at 10 make 20 for each SKU, so two SKUs come to 40 in the order, the receipt and
  // the flows.
  const total = 20 * skus.length;
  const order = create(SalesOrder, {
    ...firstVersion(),
    customer_id: CUSTOMER,
    bill_date: now,
    total_quantity: 2 * skus.length,
    total_amount: total,
    final_amount: total,
    paid_amount: total,
    payment_method: 'cash',
    status: 'confirmed',
    operated_by: SELLER,
    created_by: SELLER,
  });
  // A detail and its movement stay side by side, so with two SKUs the rows at 1 and 3 of the
  // result are details. Tests spoil rows by these positions.
  const goods = skus.flatMap(({ skuId, productId }, index) => [
    create(SalesOrderDetail, {
      ...firstVersion(),
      order_id: order.id,
      line_business_id: generateId(),
      sort_order: index + 1,
      sku_business_id: skuId,
      product_business_id: productId,
      product_code: 'A1',
      sku: 'A1__红__M',
      color_name: '红',
      size_name: 'M',
      quantity: 2,
      unit_price: 10,
      amount: 20,
      final_amount: 20,
      unit_cost_snapshot: 5,
      total_cost: 10,
    }),
    create(StockMovement, {
      sku_business_id: skuId,
      sku: 'A1__红__M',
      type: 'sale',
      quantity: -2,
      reference_type: 'sales',
      reference_no: billNo,
      operated_by: SELLER,
      occurred_at: now,
      operated_at: now,
      unit_cost: 5,
      total_cost: -10,
      unit_price: 10,
    }),
  ]);
  const receipt = create(Receipt, {
    bill_no: `RCT-${billNo}`,
    customer_id: CUSTOMER,
    receipt_date: now,
    amount: total,
    payment_method: 'cash',
    reference_type: 'sales',
    reference_no: billNo,
    created_by: SELLER,
  });
  // The sale is paid at once, so the flows cancel out: with two SKUs, 40 as a receivable and -40
  // as a receipt.
  const flows = [total, -total].map((amount) =>
    create(PartnerArFlow, {
      partner_type: 'customer',
      partner_id: CUSTOMER,
      flow_type: amount > 0 ? 'receivable' : 'receipt',
      amount,
      reference_type: 'sales',
      reference_no: billNo,
      operated_by: SELLER,
      occurred_at: now,
      operated_at: now,
    }),
  );
  // Two SKUs give 1 + 4 + 1 + 2 = 8 rows; an empty list still gives the order, the receipt and two
  // flows.
  return [order, ...goods, receipt, ...flows];
}
