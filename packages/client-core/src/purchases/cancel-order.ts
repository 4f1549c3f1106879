/*
 * Describes how a purchase order is undone, as a set of callbacks for the shared cancellation
 * routine to run. Separate builders prepare the stock movements, the cancelled header, the
 * cancelled lines and the reversed money. The hook before the transaction reads what was paid with
 * the purchase and leaves it in a variable that the money builder uses later, so one configuration
 * serves one cancellation.
 */
import { buildPackDetailFieldsFromSnapshot } from '@marwinto/shared/pricing';
import { REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import { type DbWriteAuthority, PurchaseOrder, PurchaseOrderDetail } from '../database/index.ts';
import {
  assertLinesHaveEventIds,
  type CancellationConfig,
  prepareCancelledLines,
  prepareStockMovementOp,
} from '../documents/index.ts';
import { type PaidAtOnce, readPaidWithPurchase } from '../reads/index.ts';
import type { PurchaseOrderDependencies } from './create-order.ts';
import { purchaseOrderDetailEvents, purchaseOrderEvents } from './event-fields.ts';

export interface PurchaseOrderCancelParams {
  readonly tenantId: string;
  readonly billNo: string;
  readonly cancelledBy: string;
  readonly reason?: string | undefined;
  readonly permissions?: readonly string[] | undefined;
  /** Another order replaces this one: its money is taken back on its own day, as if it had never moved. */
  readonly isReopened?: boolean | undefined;
}

/** The cancellation of a purchase, which takes back its goods and the money that came with it. */
export function purchaseCancellation(
  { database, eventStore, money }: PurchaseOrderDependencies,
  { tenantId, billNo, cancelledBy, reason = '', isReopened }: PurchaseOrderCancelParams,
  authority: DbWriteAuthority,
): CancellationConfig<PurchaseOrder, PurchaseOrderDetail> {
  // Set by beforeTransaction and read by buildMoneyFlowReversal, so the hook has to run first.
  // Without it the reversal would get neither a paid amount nor a payment method.
  let paid: PaidAtOnce | undefined;
  return {
    model: PurchaseOrder,
    detailModels: [PurchaseOrderDetail],
    billNo,
    tenantId,
    cancelledBy,
    authority,
    // The line check stands first, so a throw there ends the hook before the payment is read.
    beforeTransaction: (_, details) => {
      assertLinesHaveEventIds([...details.values()].flat(), 'PurchaseOrderService', 'purchase_order_details');
      paid = readPaidWithPurchase(database, { tenantId, billNo });
    },
    // The goods go out at the amount they came in for, not at today's cost: a line of 3 pieces
    // stored with amount 30 leaves with total cost 30. The movement type is that of a return to
    // the supplier; the reference type tells the two apart.
    buildStockReturnOps: (lines, { cancelledAt, ...document }) =>
      lines.map((line) =>
        prepareStockMovementOp(database, {
          ...document,
          ...buildPackDetailFieldsFromSnapshot(line),
          skuBusinessId: line.skuBusinessId,
          sku: line.sku ?? '',
          type: STOCK_MOVEMENT_TYPES.PURCHASE_RETURN,
          quantity: line.quantity,
          totalCost: line.amount,
          referenceType: REFERENCE_TYPES.PURCHASE_CANCELLATION,
          referenceNo: billNo,
          occurredAt: cancelledAt,
        }),
      ),
    buildHeaderCancelOps: (order, { cancelledAt }) =>
      purchaseOrderEvents.prepareCancel(eventStore, order, {
        operatedBy: cancelledBy,
        reason,
        cancelledAt,
      }),
    buildDetailCancelOps: (lines, orderId) =>
      prepareCancelledLines(purchaseOrderDetailEvents, eventStore, lines, { orderId }),
    // An order dated Monday and cancelled on Thursday has its money reversed on Thursday, but on
    // Monday if it is being reopened. The stock movements take the cancellation time in both
    // cases.
    buildMoneyFlowReversal: (order, { cancelledAt, ...document }) =>
      money.purchaseMoneyFlow({
        ...document,
        action: 'cancel',
        supplierId: order.supplierId,
        supplierName: order.supplierName,
        finalAmount: order.finalAmount,
        paidAmount: paid?.amount,
        paymentMethod: paid?.paymentMethod,
        billDate: isReopened ? order.billDate : cancelledAt,
        remark: `订单作废红冲 (单号：${billNo})`,
      }),
  };
}
