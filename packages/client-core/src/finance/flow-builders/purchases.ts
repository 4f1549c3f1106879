/*
 * Prepares the rows for purchases, purchase returns and payments to suppliers. The shop's debt to
 * a supplier counts as negative, so a purchase adds a negative payable flow and a payment a
 * positive one. Manual and linked payments differ only in remark and reference and meet in
 * preparePaymentAndFlow. Every flow goes through supplierFlow to the sign check of the base class.
 */
import type { Model } from '@marwinto/object-store';
import {
  buildFinanceLinkedPaymentDisplayRemark,
  cancelAwareRefType,
  type FlowAction,
  formatBoundedLinkedReferenceNo,
  MoneyDirection,
  withCancel,
} from '@marwinto/shared/finance';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { BaseFlowOperations, type MoneyEvent, markedRemark } from './base.ts';
import { computeLinkedOrderAllocations, type OrderAllocationLine } from './linked-allocations.ts';
import type { With } from './params.ts';

/** The purposes that the flows' remarks state, when the flows are made and when they are taken back. */
const PURPOSES = {
  create: { payable: '应付增加', paid: '实付冲销', returned: '冲减应付' },
  cancel: { payable: '应付减少', paid: '实付回退', returned: '应付恢复' },
} as const satisfies Record<FlowAction, unknown>;

export class PurchaseFlowOperations extends BaseFlowOperations {
  preparePurchaseMoneyFlow(params: With<'supplierId' | 'finalAmount'>): Model[] {
    const event = this.eventOf(params);
    const { action } = event;
    // The payable, the payment and its flow share this type, which differs between a purchase and
    // its cancellation.
    const referenceType = cancelAwareRefType(REFERENCE_TYPES.PURCHASE, action);
    const remarkOf = (purpose: string) => markedRemark(`进货单 ${params.billNo} ${purpose}`, action);
    const payable = this.supplierFlow(params, event, {
      flowType: 'payable',
      amount: MoneyDirection.SupplierPayable(params.finalAmount, action),
      referenceType,
      remark: remarkOf(PURPOSES[action].payable),
    });
    const { paidAmount = 0 } = params;
    // Without a positive paid amount the purchase is entirely on credit, and the payable stands
    // alone.
    if (paidAmount <= 0) return [payable];

    const amount = MoneyDirection.SupplierPayment(paidAmount, action);
    // The payment carries the user's remark, while the flows state their purpose. The event's time
    // replaces billDate so that payment and flows agree on it.
    const payment = this.preparePaymentOp({
      ...params,
      billDate: event.occurredAt,
      paidAmount: amount,
      referenceType,
      remark: markedRemark(params.remark, action),
    });
    const paid = { flowType: 'payment', amount, referenceType, remark: remarkOf(PURPOSES[action].paid) };
    return [payable, payment, this.supplierFlow(params, event, paid)];
  }

  /** A purchase return moves no money: the shop only owes the supplier less. */
  preparePurchaseReturnMoneyFlow(params: With<'supplierId' | 'totalAmount'>): Model[] {
    const event = this.eventOf(params);
    const { action } = event;
    // Uses the payment type although no payment row exists, because a return lowers the debt just
    // as a payment does. Cancelling a return of 80 gives -80.
    const flow = this.supplierFlow(params, event, {
      flowType: 'payment',
      amount: MoneyDirection.SupplierPayment(params.totalAmount, action),
      referenceType: cancelAwareRefType(REFERENCE_TYPES.PURCHASE_RETURN, action),
      remark: markedRemark(`采购退货单 ${params.billNo} ${PURPOSES[action].returned}`, action),
    });
    return [flow];
  }

  prepareManualPaymentMoneyFlow(params: With<'supplierId' | 'amount'>): Model[] {
    // Only the flow gets this default; the payment row keeps the user's remark, or an empty one.
    const remark = params.remark || `手动付款: ${params.supplierName ?? ''}`;
    return this.preparePaymentAndFlow(params, remark);
  }

  computeLinkedPaymentAllocations(params: With<'linkedOrders' | 'amount'>): OrderAllocationLine[] {
    // Takes the amount as it stands, whatever the action, and prepares no rows.
    return computeLinkedOrderAllocations(params.linkedOrders, params.amount);
  }

  prepareLinkedPaymentFinancialOps(params: With<'supplierId' | 'linkedOrders' | 'amount'>): Model[] {
    const linkedBillNos = params.linkedOrders.map(({ billNo }) => billNo);
    const remark = params.remark || buildFinanceLinkedPaymentDisplayRemark(linkedBillNos);
    const referenceNo = formatBoundedLinkedReferenceNo(linkedBillNos, params.billNo);
    // The payment lists the linked documents as its reference, but the flow still refers to
    // billNo. The remark goes to both rows.
    return this.preparePaymentAndFlow({ ...params, referenceNo, remark }, remark);
  }

  private preparePaymentAndFlow(params: With<'supplierId' | 'amount'>, flowRemark: string): Model[] {
    const event = this.eventOf(params);
    // Payment and flow take the same signed amount, 60 and 60 or -60 and -60 when cancelled,
    // unlike receipts, whose flow has the opposite sign.
    const amount = withCancel(params.amount, event.action);
    const referenceType = cancelAwareRefType(REFERENCE_TYPES.MANUAL_PAYMENT, event.action);
    const payment = this.preparePaymentOp({
      ...params,
      billDate: event.occurredAt,
      paidAmount: amount,
      referenceType,
    });
    const flow = { flowType: 'payment', amount, referenceType, remark: flowRemark };
    return [payment, this.supplierFlow(params, event, flow)];
  }

  private supplierFlow(
    params: With<'supplierId'>,
    event: MoneyEvent,
    flow: {
      readonly flowType: string;
      readonly amount: number;
      readonly referenceType: string;
      readonly remark: string;
    },
  ): Model {
    // The supplier id is required here, since a flow without its partner would belong to no
    // balance.
    return this.arFlowOf(params, event, { partnerType: 'supplier', partnerId: params.supplierId }, flow);
  }
}
