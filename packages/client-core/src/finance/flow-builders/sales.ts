/*
 * Prepares the rows for sales, exchanges and receipts from customers. Sales and exchanges first
 * become plain ledger rows through the shared ledger functions, and prepareMoneyRows then turns
 * these into database rows in a fixed order. Manual and linked receipts are built directly: a
 * receipt row, followed by a flow that lowers what the customer owes. A top-up grants stored value
 * in place of that flow.
 */
import type { Model } from '@marwinto/object-store';
import { normalizeReceiptSourceBillNo } from '@marwinto/shared/documents';
import {
  buildFinanceLinkedReceiptDisplayRemark,
  cancelAwareRefType,
  formatBoundedLinkedReferenceNo,
  withCancel,
} from '@marwinto/shared/finance';
import {
  type CompiledLedger,
  compileSaleMoneyRows,
  exchangeMoneyRows,
  exchangeStoredValueFlows,
  type LedgerEvent,
} from '@marwinto/shared/ledger';
import { STORED_VALUE_METHOD, STORED_VALUE_TOP_UP } from '@marwinto/shared/retail';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import {
  prepareCompiledArFlowOps,
  prepareCompiledAssetFlowOps,
  prepareCompiledReceiptOps,
} from '../ledger-writer.ts';
import { BaseFlowOperations, type MoneyEvent, markedRemark } from './base.ts';
import { computeLinkedOrderAllocations, type OrderAllocationLine } from './linked-allocations.ts';
import type { With } from './params.ts';

type MoneyRows = Pick<CompiledLedger, 'receipts' | 'arFlows' | 'assetFlows'>;

export class SalesFlowOperations extends BaseFlowOperations {
  /** The money rows of a sale whose ledger wasn't compiled together with its goods. */
  prepareSaleMoneyFlow(params: With<'customerId' | 'finalAmount'>): Model[] {
    const event = this.eventOf(params);
    // The total goes in without its sign, since the action gives the direction: 100 with cancel
    // yields a receivable of -100. The remark goes in unmarked, because the rows of a cancelled
    // sale come back with the mark already on them.
    const money = compileSaleMoneyRows(ledgerEvent(params, event), {
      action: event.action,
      customerName: params.customerName ?? '',
      finalAmount: Math.abs(params.finalAmount),
      paidAmount: params.paidAmount ?? 0,
      paymentMethod: params.paymentMethod ?? '',
      remark: params.remark ?? '',
    });
    return this.prepareMoneyRows(money, params.referenceNo);
  }

  /** The money rows of an exchange whose ledger wasn't compiled together with its goods. */
  prepareSalesExchangeMoneyFlow(params: With<'customerId' | 'netAmount'>): Model[] {
    const { netAmount, paidAmount = 0, paymentMethod, referenceNo } = params;
    const event = this.eventOf(params);
    const ofLedger = ledgerEvent(params, event);
    // An exchange settled from stored value touches neither receipts nor receivables, only the
    // customer's stored value.
    if (paymentMethod === STORED_VALUE_METHOD) {
      // The stored value flow of a cancelled exchange stops counting with the exchange, and needs no reversal.
      const assetFlows = event.action === 'cancel' ? [] : exchangeStoredValueFlows(ofLedger, netAmount);
      return this.prepareMoneyRows({ receipts: [], arFlows: [], assetFlows }, referenceNo);
    }
    // The net amount keeps its sign, as -20 means that the customer gets money back. Unlike for a
    // sale, the remark has to be marked before it goes in.
    const money = exchangeMoneyRows(ofLedger, event.action, {
      customerName: params.customerName ?? '',
      netAmount,
      paidAmount,
      paymentMethod,
      remark: markedRemark(params.remark, event.action),
    });
    return this.prepareMoneyRows({ ...money, assetFlows: [] }, referenceNo);
  }

  /** `automatic`: the receipt is taken back because the sale that it paid was voided. */
  prepareManualReceiptMoneyFlow(params: With<'customerId' | 'amount'>, automatic = false): Model[] {
    const event = this.eventOf(params);
    const amount = withCancel(params.amount, event.action);
    // The automatic flag changes only this type. The amount is negated by the action, so a caller
    // that sets the flag must also pass cancel.
    const referenceType = automatic
      ? REFERENCE_TYPES.AUTO_RECEIPT_CANCELLATION
      : cancelAwareRefType(REFERENCE_TYPES.MANUAL_RECEIPT, event.action);
    // Keeps the user's remark or an empty one; the defaults below are for the flows only.
    const receipt = this.prepareReceiptOp({
      ...params,
      billDate: event.occurredAt,
      paidAmount: amount,
      referenceType,
    });
    const customerName = params.customerName ?? '';
    // Any other receipt pays off debt and needs a receivable flow. A top-up leaves the debt alone
    // and raises the stored value.
    if (params.receiptKind !== STORED_VALUE_TOP_UP) {
      const remark = params.remark || `手动收款: ${customerName}`;
      return [receipt, this.receivedFlow(params, event, { amount, referenceType, remark })];
    }
    // The stored value of a cancelled top-up stops counting with its receipt, and needs no reversal.
    if (event.action === 'cancel') return [receipt];
    // Passes both times of the event, so that the grant and its receipt carry the same business
    // time. The amount is as the caller gave it, since a cancellation has returned before.
    const grant = this.prepareStoredValueFlowOp({
      tenantId: params.tenantId,
      shopId: params.shopId,
      customerId: params.customerId,
      flowType: 'grant',
      amount,
      referenceType,
      referenceNo: normalizeReceiptSourceBillNo(params.billNo),
      remark: params.remark || `储值充值: ${customerName}`,
      operatedBy: params.operatedBy,
      occurredAt: event.occurredAt,
      operatedAt: event.operatedAt,
    });
    return [receipt, grant];
  }

  computeLinkedReceiptAllocations(params: With<'linkedOrders' | 'amount'>): OrderAllocationLine[] {
    return computeLinkedOrderAllocations(params.linkedOrders, params.amount);
  }

  prepareLinkedReceiptFinancialOps(params: With<'customerId' | 'linkedOrders' | 'amount'>): Model[] {
    const event = this.eventOf(params);
    // For a cancelled receipt of 25 this is -25, and receivedFlow turns it into a flow of 25 that
    // restores the debt.
    const amount = withCancel(params.amount, event.action);
    const referenceType = cancelAwareRefType(REFERENCE_TYPES.MANUAL_RECEIPT, event.action);
    const linkedBillNos = params.linkedOrders.map(({ billNo }) => billNo);
    const remark = params.remark || buildFinanceLinkedReceiptDisplayRemark(linkedBillNos);
    const receipt = this.prepareReceiptOp({
      ...params,
      billDate: event.occurredAt,
      paidAmount: amount,
      referenceType,
      referenceNo: formatBoundedLinkedReferenceNo(linkedBillNos, params.billNo),
      remark,
    });
    return [receipt, this.receivedFlow(params, event, { amount, referenceType, remark })];
  }

  private receivedFlow(
    params: With<'customerId'>,
    event: MoneyEvent,
    received: { readonly amount: number; readonly referenceType: string; readonly remark: string },
  ): Model {
    const customer = { partnerType: 'customer', partnerId: params.customerId } as const;
    // Here 'cancel' serves only to negate, whatever the event's action is. The amount already has
    // the receipt's sign, so 50 received becomes -50, and -50 taken back becomes 50.
    const amount = withCancel(received.amount, 'cancel');
    // The amount must come after the spread, or the receipt's sign would overwrite the negated
    // one.
    return this.arFlowOf(params, event, customer, { ...received, flowType: 'receipt', amount });
  }

  /** Prepares the flow of the document's total first, then those of the money that came with it. */
  private prepareMoneyRows(
    { receipts, arFlows, assetFlows }: MoneyRows,
    referenceNo: string | null | undefined,
  ): Model[] {
    // The caller's reference replaces that of the receipts only; an empty one keeps what the
    // ledger row has.
    const named = receipts.map((row) => ({ ...row, referenceNo: referenceNo || row.referenceNo }));
    // Relies on the ledger listing the flow of the total first. When there are no receivable
    // flows, the empty default vanishes in flat() and leaves no gap in the result.
    const [total = [], ...settled] = prepareCompiledArFlowOps(this.database, arFlows);
    // A cancelled sale of 100 with 30 paid thus gives the receivable of -100, the receipt row of
    // -30 and the flow of 30.
    return [
      ...prepareCompiledAssetFlowOps(this.database, assetFlows),
      total,
      ...prepareCompiledReceiptOps(this.database, named),
      ...settled,
    ].flat();
  }
}

/**
 * The event's time stands in for billDate, so an absent bill date is already resolved. The action
 * isn't part of the result, and callers hand it over separately.
 */
function ledgerEvent(params: With<'customerId'>, { occurredAt, operatedAt }: MoneyEvent): LedgerEvent {
  const { tenantId, shopId, customerId, billNo, operatedBy } = params;
  return { tenantId, shopId, customerId, billNo, operatedBy, billDate: occurredAt, operatedAt };
}
