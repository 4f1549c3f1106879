import { type Database, generateId } from '@marwinto/object-store';
import { compileCancelSaleLedger } from '@marwinto/shared/ledger';
import { buildPackDetailFieldsFromSnapshot } from '@marwinto/shared/pricing';
import {
  authorizeCancelSyncWrite,
  type dbWriteTransaction,
  type OfflineWritePermit,
  SalesOrder,
  SalesOrderDetail,
} from '../../database/index.ts';
import type { BaseOrderService, EventStore } from '../../documents/index.ts';
import { applyCompiledLedgerToWdb, prepareCompiledStockMovementOps } from '../../finance/index.ts';
import { salesOrderDetailEvents, salesOrderEvents } from '../event-fields.ts';
import { assertNoLinkedSalesExchanges } from '../return-sources/index.ts';

export interface SalesOrderCancelParams {
  readonly billNo: string;
  readonly tenantId: string;
  readonly cancelledBy: string;
  readonly reason?: string | undefined;
  readonly permissions?: readonly string[] | undefined;
}

type CancellationLedger = ReturnType<typeof compileCancelSaleLedger>;

/** Takes back the goods of a sale and the money that came with it, in one write. Later receipts stay. */
export function executeLocalSaleCancel(
  {
    database,
    eventStore,
    orders,
  }: {
    readonly database: Database;
    readonly eventStore: EventStore;
    readonly orders: Pick<BaseOrderService, 'cancelOrder'>;
  },
  {
    params,
    permit,
    writer,
  }: {
    readonly params: SalesOrderCancelParams;
    readonly permit: OfflineWritePermit;
    readonly writer: typeof dbWriteTransaction;
  },
): Promise<SalesOrder> {
  const { billNo, tenantId, cancelledBy, reason = '', permissions = [] } = params;
  let paidWithSale = 0;
  let details: readonly SalesOrderDetail[] = [];
  let ledger: CancellationLedger | undefined;
  const ledgerOf = (order: SalesOrder, cancelledAt: Date) => {
    ledger ??= compileCancellation(order, details, { cancelledBy, cancelledAt, paidWithSale });
    return ledger;
  };
  let current: SalesOrder;

  return orders.cancelOrder<SalesOrder, SalesOrderDetail>({
    model: SalesOrder,
    detailModels: [SalesOrderDetail],
    billNo,
    tenantId,
    cancelledBy,
    writer,
    authority: authorizeCancelSyncWrite(permit, { tenantId, userId: cancelledBy, permissions }),
    beforeTransaction: (order) => {
      assertNoLinkedSalesExchanges(database, { tenantId, billNo });
      current = order;
      const versions = eventStore.getEventHistory(SalesOrder, billNo, tenantId);
      const opening = versions.find((version) => version.event_type === 'created');
      paidWithSale = Math.max(0, opening?.paid_amount ?? 0);
    },
    buildStockReturnOps: (lines, { cancelledAt }) => {
      details = lines;
      const { stockMovements } = ledgerOf(current, cancelledAt);
      return prepareCompiledStockMovementOps(database, stockMovements, cancelledAt);
    },
    buildHeaderCancelOps: (order, { cancelledAt }) =>
      salesOrderEvents.prepareCancel(eventStore, order, { operatedBy: cancelledBy, reason, cancelledAt }),
    buildDetailCancelOps: (lines, orderId) => prepareCancelDetailOps(eventStore, lines, orderId),
    buildMoneyFlowReversal: (order, { cancelledAt }) => {
      const { stockMovements: _moved, ...money } = ledgerOf(order, cancelledAt);
      return applyCompiledLedgerToWdb(database, money, { operatedAt: new Date() });
    },
  });
}

function compileCancellation(
  order: SalesOrder,
  lines: readonly SalesOrderDetail[],
  cancellation: { readonly cancelledBy: string; readonly cancelledAt: Date; readonly paidWithSale: number },
): CancellationLedger {
  const { billNo, customerId } = order;
  if (!customerId) throw new Error(`Sales order ${billNo} is missing customerId`);
  return compileCancelSaleLedger({
    tenantId: order.tenantId,
    shopId: order.shopId,
    billNo,
    customerId,
    customerName: order.customerName ?? '',
    cancelledBy: cancellation.cancelledBy,
    cancelledAt: cancellation.cancelledAt,
    finalAmount: order.finalAmount,
    embeddedPaidAmount: cancellation.paidWithSale,
    paymentMethod: order.paymentMethod,
    details: lines
      .filter((line) => line.isLatest)
      .map((line) => ({
        skuBusinessId: line.skuBusinessId,
        sku: line.sku ?? '',
        quantity: line.quantity,
        unitCost: line.unitCostSnapshot ?? 0,
        totalCost: line.totalCost === null ? undefined : Math.abs(line.totalCost),
        ...buildPackDetailFieldsFromSnapshot(line),
      })),
  });
}

function prepareCancelDetailOps(eventStore: EventStore, lines: readonly SalesOrderDetail[], orderId: string) {
  const current = lines.filter((line) => line.isLatest);
  const versions = current.map((line) => {
    if (!line.eventId) {
      throw new Error('[SalesOrderService] sales_order_details cancel requires detail eventId');
    }
    return {
      ...salesOrderDetailEvents.snapshot(line),
      sequence: line.sequence + 1,
      eventType: 'cancelled',
      orderId,
      isLatest: true,
      eventId: generateId(),
      prevEventId: line.eventId,
    } as const;
  });
  return {
    cancelOps: salesOrderDetailEvents.prepareEvents(eventStore, versions),
    deactivateOps: eventStore.prepareDeactivateOps(current),
  };
}
