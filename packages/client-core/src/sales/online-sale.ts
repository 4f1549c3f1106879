import type { Database } from '@marwinto/object-store';
import { formatDate, toDate } from '@marwinto/shared/calendar';
import type { RetailSaleResult } from '@marwinto/shared/server-api';
import type { SalesOrder } from '../database/index.ts';
import { type OnlineCancellation, toOnlineCancellation } from '../documents/index.ts';
import { assertNoLinkedSalesExchanges } from '../return-sources/index.ts';
import type { MaterializedItem } from '../sku-materialisation/index.ts';
import { buildSaleCommandInput, type OnlineTradeCommandClient } from '../trading/index.ts';
import type { SalesOrderCreateInput } from './create-input.ts';
import { salesOrderEvents } from './event-fields.ts';

/** A sale that the server has booked. Its rows come with the next synchronisation. */
export interface AcceptedSale {
  readonly id: string;
  readonly tenantId: string;
  readonly shopId: string;
  readonly billNo: string;
  readonly customerId: string;
  readonly customerName: string;
  readonly billDate: Date;
  readonly createdAt: Date;
  readonly totalAmount: number;
  readonly totalQuantity: number;
  readonly discountAmount: number;
  readonly pointsUsed: number;
  readonly pointsDiscountAmount: number;
  readonly pointsEarned: number;
  readonly finalAmount: number;
  readonly paidAmount: number;
  readonly status: string;
  readonly paymentMethod: string;
  readonly remark: string;
  readonly operatedBy: string;
  readonly createdBy: string;
  /** The data that a ticket prints. */
  readonly printSnapshot: RetailSaleResult['printSnapshot'];
}

export async function executeOnlineSaleCreate({
  onlineTrade,
  input,
  materializedItems,
}: {
  readonly onlineTrade: Pick<OnlineTradeCommandClient, 'executeCommand'>;
  readonly input: SalesOrderCreateInput;
  readonly materializedItems: readonly MaterializedItem[];
}): Promise<AcceptedSale> {
  const { clientRequestId, billDate } = input;
  const command = buildSaleCommandInput({
    ...input,
    businessDate: billDate && formatDate(billDate),
    items: materializedItems,
  });
  const result = await onlineTrade.executeCommand(input, 'retail.createSale', command, { clientRequestId });
  return toAcceptedSale(result, input);
}

function toAcceptedSale(result: RetailSaleResult, input: SalesOrderCreateInput): AcceptedSale {
  const { printSnapshot } = result;
  // The sale is booked, so an unreadable time must not make it look failed.
  const billDate = toDate(printSnapshot.billDate) ?? new Date();
  return {
    id: result.saleId,
    tenantId: input.tenantId,
    shopId: input.shopId,
    billNo: result.billNo,
    customerId: input.customerId,
    customerName: printSnapshot.customerName,
    billDate,
    createdAt: billDate,
    totalAmount: result.totalAmount,
    totalQuantity: result.totalQuantity,
    discountAmount: result.discount,
    pointsUsed: result.pointsRedeemed,
    pointsDiscountAmount: printSnapshot.pointsDiscountAmount ?? input.pointsDiscountAmount ?? 0,
    pointsEarned: result.pointsEarned,
    finalAmount: result.finalAmount,
    paidAmount: result.paidAmount,
    status: result.status,
    paymentMethod: printSnapshot.paymentMethod,
    remark: printSnapshot.remark ?? '',
    operatedBy: input.operatedBy,
    createdBy: input.operatedBy,
    printSnapshot,
  };
}

export type CancelledSale = OnlineCancellation<SalesOrder, (typeof salesOrderEvents.fields)[number]>;

export async function executeOnlineSaleCancel({
  database,
  onlineTrade,
  head,
  billNo,
  tenantId,
  cancelledBy,
  reason = '',
}: {
  readonly database: Database;
  readonly onlineTrade: Pick<OnlineTradeCommandClient, 'executeCommand'>;
  /** The latest version of the sale. */
  readonly head: SalesOrder;
  readonly billNo: string;
  readonly tenantId: string;
  readonly cancelledBy: string;
  readonly reason?: string | undefined;
}): Promise<CancelledSale> {
  assertNoLinkedSalesExchanges(database, head);
  const scope = { tenantId, shopId: head.shopId, operatedBy: cancelledBy };
  const command = { saleId: head.id, billNo, remark: reason || undefined };
  const result = await onlineTrade.executeCommand(scope, 'retail.cancelSale', command, { billNo });
  const answer = { ...result, id: result.saleId };
  return toOnlineCancellation(salesOrderEvents, head, answer, { operatedBy: cancelledBy, reason });
}
