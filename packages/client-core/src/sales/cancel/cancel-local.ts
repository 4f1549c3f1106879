import type { Database } from '@marwinto/object-store';
import { type CancelSaleLedgerInput, compileCancelSaleLedger } from '@marwinto/shared/ledger';
import { buildPackDetailFieldsFromSnapshot } from '@marwinto/shared/pricing';
import {
  authorizeCancelSyncWrite,
  type dbWriteTransaction,
  type OfflineWritePermit,
  SalesOrder,
  SalesOrderDetail,
} from '../../database/index.ts';
import {
  assertLinesHaveEventIds,
  type BaseOrderService,
  type EventStore,
  prepareCancelledLines,
} from '../../documents/index.ts';
import { applyCompiledLedgerToWdb, prepareCompiledStockMovementOps } from '../../finance/index.ts';
import { readPaidWithSale } from '../../reads/index.ts';
import { assertNoLinkedSalesExchanges } from '../../return-sources/index.ts';
import { salesOrderDetailEvents, salesOrderEvents } from '../event-fields.ts';
import type { TradeCancelParams } from '../trade-service.ts';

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
    readonly params: TradeCancelParams;
    readonly permit: OfflineWritePermit;
    readonly writer: typeof dbWriteTransaction;
  },
): Promise<SalesOrder> {
  const { billNo, tenantId, cancelledBy, reason = '', permissions = [], isReopened } = params;
  let paidWithSale = 0;
  let details: readonly SalesOrderDetail[] = [];
  let ledger: CancellationLedger | undefined;
  const ledgerOf = (order: SalesOrder, cancelledAt: Date) => {
    const moneyDate = isReopened ? order.billDate : undefined;
    ledger ??= compileCancellation(order, details, { cancelledBy, cancelledAt, paidWithSale, moneyDate });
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
      paidWithSale = readPaidWithSale(database, order.raw).amount;
    },
    buildStockReturnOps: (lines, { cancelledAt }) => {
      details = lines;
      const { stockMovements } = ledgerOf(current, cancelledAt);
      return prepareCompiledStockMovementOps(database, stockMovements, cancelledAt);
    },
    buildHeaderCancelOps: (order, { cancelledAt }) =>
      salesOrderEvents.prepareCancel(eventStore, order, { operatedBy: cancelledBy, reason, cancelledAt }),
    buildDetailCancelOps: (lines, orderId) => {
      const current = lines.filter((line) => line.isLatest);
      assertLinesHaveEventIds(current, 'SalesOrderService', 'sales_order_details');
      return prepareCancelledLines(salesOrderDetailEvents, eventStore, current, { orderId });
    },
    buildMoneyFlowReversal: (order, { cancelledAt }) => {
      const { stockMovements: _moved, ...money } = ledgerOf(order, cancelledAt);
      return applyCompiledLedgerToWdb(database, money, { operatedAt: new Date() });
    },
  });
}

function compileCancellation(
  order: SalesOrder,
  lines: readonly SalesOrderDetail[],
  cancellation: Pick<CancelSaleLedgerInput, 'cancelledBy' | 'cancelledAt' | 'moneyDate'> & {
    readonly paidWithSale: number;
  },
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
    moneyDate: cancellation.moneyDate,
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
