import { type Database, generateId } from '@marwinto/object-store';
import { calculateNextSequence } from '@marwinto/shared/documents';
import { describe, expect, it } from 'vitest';
import {
  authorizeCancelSyncWrite,
  createOfflineWritePolicy,
  SalesOrder,
  SalesOrderDetail,
  StockMovement,
} from '../database/index.ts';
import { prepareSale, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { salesOrderDetailEvents, salesOrderEvents } from '../sales/index.ts';
import { EventStore } from './event-store.ts';
import { BaseOrderService, type CancellationConfig, DuplicateBillNoError } from './order-service.ts';
import { prepareStockMovementOp } from './stock-side-effect.ts';

const BILL = 'SO-1';
const policy = createOfflineWritePolicy({
  salesOnly: true,
  pending: () => false,
  isOffline: async () => false,
});

async function openShopWithSale(): Promise<Database> {
  const database = openTestDatabase();
  const skus = [1, 2].map(() => ({ skuId: generateId(), productId: generateId() }));
  await database.write(() => database.batch(prepareSale(database, BILL, skus)));
  return database;
}

async function cancellationOf(
  store: EventStore,
  database: Database,
  changes: Partial<CancellationConfig<SalesOrder, SalesOrderDetail>> = {},
): Promise<CancellationConfig<SalesOrder, SalesOrderDetail>> {
  const permit = await policy.assertOfflineWriteAllowed('sales.order.cancel');
  return {
    model: SalesOrder,
    detailModels: [SalesOrderDetail],
    billNo: BILL,
    tenantId: TENANT,
    cancelledBy: SELLER,
    authority: authorizeCancelSyncWrite(permit, { tenantId: TENANT, userId: SELLER, permissions: ['*'] }),
    buildStockReturnOps: (details, { shopId, operatedBy, cancelledAt }) =>
      details.map((line) =>
        prepareStockMovementOp(database, {
          tenantId: TENANT,
          shopId,
          skuBusinessId: line.skuBusinessId,
          sku: line.sku,
          type: 'sale_return',
          quantity: line.quantity,
          totalCost: line.totalCost,
          referenceType: 'sales_cancellation',
          referenceNo: line.billNo,
          operatedBy,
          occurredAt: cancelledAt,
        }),
      ),
    buildHeaderCancelOps: (current, { operatedBy, cancelledAt }) =>
      salesOrderEvents.prepareCancel(store, current, { operatedBy, cancelledAt, reason: '开错' }),
    buildDetailCancelOps: (details, orderId) => ({
      cancelOps: salesOrderDetailEvents.prepareEvents(
        store,
        details.map((line) => ({
          ...salesOrderDetailEvents.snapshot(line),
          orderId,
          sequence: calculateNextSequence(line.sequence),
          eventType: 'cancelled',
          eventId: generateId(),
          prevEventId: line.eventId,
        })),
      ),
      deactivateOps: store.prepareDeactivateOps(details),
    }),
    buildMoneyFlowReversal: () => null,
    ...changes,
  };
}

describe('a cancellation', () => {
  it('writes the header, the lines and the stock together, once', async () => {
    const database = await openShopWithSale();
    const store = new EventStore(database);
    const service = new BaseOrderService(database, store);
    const cancelled = await service.cancelOrder(await cancellationOf(store, database));

    expect(cancelled).toMatchObject({ sequence: 2, status: 'cancelled', cancelledReason: '开错' });
    expect(store.getPreviousLatest(SalesOrder, BILL, TENANT)).toEqual([cancelled]);
    const lines = store.getPreviousLatest(SalesOrderDetail, BILL, TENANT);
    expect(lines.map(({ orderId, eventType }) => [orderId, eventType])).toEqual([
      [cancelled.id, 'cancelled'],
      [cancelled.id, 'cancelled'],
    ]);
    const movements = database.collection(StockMovement).query().rows();
    expect(movements.map((row) => row.quantity).sort()).toEqual([-2, -2, 2, 2]);
    expect(new Set(movements.map((row) => row.shop_id))).toEqual(new Set([SHOP]));
    expect(movements.at(-1)?.occurred_at).toBe(cancelled.cancelledAt?.getTime());

    await expect(service.cancelOrder(await cancellationOf(store, database))).rejects.toThrow('订单不可作废');
  });

  it('that is refused leaves the document as it was', async () => {
    const database = await openShopWithSale();
    const store = new EventStore(database);
    const config = await cancellationOf(store, database, {
      beforeTransaction: (current, details) => {
        const lines = details.get('sales_order_details')?.length;
        throw new Error(`${current.billNo} with ${lines} lines stays`);
      },
    });
    await expect(new BaseOrderService(database, store).cancelOrder(config)).rejects.toThrow(
      'SO-1 with 2 lines stays',
    );
    expect(store.getLatestState(SalesOrder, BILL, TENANT)).toMatchObject({ sequence: 1, isLatest: true });
  });
});

it('a bill number stays taken when its document is cancelled', async () => {
  const database = await openShopWithSale();
  const store = new EventStore(database);
  const service = new BaseOrderService(database, store);
  await service.cancelOrder(await cancellationOf(store, database));
  expect(() => service.checkDuplicateBillNo(SalesOrder, BILL, TENANT)).toThrow(DuplicateBillNoError);
  expect(() => service.checkDuplicateBillNo(SalesOrder, 'SO-2', TENANT)).not.toThrow();
});
