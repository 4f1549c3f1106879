/*
 * Builds the statement items of a supplier from purchase orders, returns, payments and flows.
 * Versions are first paired into snapshots, from which come the cancelled numbers and the order
 * numbers that decide whether a payment belongs to an order. Only then are cancelled documents
 * dropped and the rest turned into items, which are finally passed on together with the caller's
 * selection. An order tells the cash written with it, and other payments get items of their own,
 * so no payment is told twice.
 */
import { getOrderUnpaid } from '../documents/totals.ts';
import {
  type DocumentSettlementFacts,
  derivePurchaseOrderStatementFacts,
} from '../finance/settlement-facts.ts';
import { safeSubtract } from '../money/amount.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';
import {
  buildSnapshots,
  isEffective,
  mergeCancelledLinkedBillNos,
  resolveCreatedVsCurrentStatus,
  type StatementDocumentSnapshot,
  type StatementDocumentVersion,
} from './document-versions.ts';
import { finalizePartnerStatementItems, type StatementSelection } from './filters.ts';
import { buildFlowItems, type StatementFlows } from './flow-items.ts';
import {
  accountImpact,
  createStatementItem,
  labelledAmount,
  moneyImpact,
  type PartnerStatementItem,
} from './item.ts';
import {
  allocationsOfPayment,
  buildLinkedSettlementDocuments,
  isEmbeddedPayment,
  paymentLinks,
  resolveLinkedSettlementDescription,
  type SettlementLinkOptions,
  type StatementMoneyRow,
  type StatementSettlements,
  settlementOf,
  splitEmbeddedMoney,
} from './settlement-links.ts';

interface PurchaseVersion extends StatementDocumentVersion {
  readonly totalQuantity: number;
  readonly supplierName?: string | null;
}

export interface PurchaseOrderVersion extends PurchaseVersion {
  readonly finalAmount: number;
  readonly paidAmount: number;
  readonly paymentMethod?: string | null;
}

export interface PurchaseReturnVersion extends PurchaseVersion {
  readonly totalAmount: number;
}

export interface StatementPayment extends StatementMoneyRow {
  /**
   * Becomes the date of the payment's item, as billDate does for documents.
   */
  readonly paymentDate: Date;
}

/** The records from which a supplier's statement is built. Documents come with their first and their latest version. */
export interface SupplierStatementInput extends StatementFlows, StatementSettlements, StatementSelection {
  readonly purchaseOrders: readonly PurchaseOrderVersion[];
  readonly purchaseReturns: readonly PurchaseReturnVersion[];
  readonly payments: readonly StatementPayment[];
}

export function buildSupplierPartnerStatementItems(input: SupplierStatementInput): PartnerStatementItem[] {
  const orders = buildSnapshots(input.purchaseOrders);
  const returns = buildSnapshots(input.purchaseReturns);
  // Joins the caller's cancelled numbers with those found in the snapshots, so it needs the lists
  // before isEffective thins them out. Payments use the result to drop links to cancelled
  // documents.
  const cancelledLinkedBillNos = mergeCancelledLinkedBillNos(input.cancelledLinkedBillNos, [
    ...orders,
    ...returns,
  ]);
  // Cancelled orders are included on purpose: a payment written with one stays attached to it and
  // vanishes with it. Left out here, the order would release its payment as standalone money.
  const orderBillNos = new Set(orders.map(({ created }) => created.billNo));
  const { embedded, standalone } = splitEmbeddedMoney(input.payments, (payment) =>
    isEmbeddedPayment(payment, orderBillNos),
  );
  return finalizePartnerStatementItems(
    [
      ...orders.filter(isEffective).map((order) => {
        // Looked up by the number of the first version, under which the embedded payments are
        // grouped as well.
        const settlement = settlementOf(order.created.billNo, input, embedded);
        return buildPurchaseOrderStatement(order, derivePurchaseOrderStatementFacts(order, settlement));
      }),
      ...returns.filter(isEffective).map(buildPurchaseReturnStatement),
      ...standalone.map((payment) => {
        // Undefined when the ledger knows nothing of the payment; the links then come from the
        // numbers on the payment itself.
        const allocationByBillNo = allocationsOfPayment(payment, input.settlementAllocationsBySource);
        return buildPaymentStatement(payment, { cancelledLinkedBillNos, allocationByBillNo });
      }),
      ...buildFlowItems(input, 'supplier'),
    ],
    input,
  );
}

/** Shows the order as it was made, and what is open of it now. */
export function buildPurchaseOrderStatement(
  { created, current }: StatementDocumentSnapshot<PurchaseOrderVersion>,
  { settled, embeddedCash, netArDelta }: DocumentSettlementFacts,
): PartnerStatementItem {
  // Measured against the current total and everything settled so far, including payments with
  // items of their own: 1000 with 300 and 500 settled leaves 200.
  const unpaid = getOrderUnpaid({ finalAmount: current.finalAmount, paidAmount: settled });
  // Amount and quantity are those of the first version, while description and status tell the
  // present state. An order made for 100 and now at 80 shows an impact of 100 and, if nothing is
  // paid, 80 open. The money impact counts only cash written with the order and is left out when
  // there is none.
  return createStatementItem({
    ...describePurchase(created, 'purchase_order', '进货'),
    description: unpaid > 0 ? labelledAmount('待付', unpaid) : '已结清',
    settlementStatus: resolveCreatedVsCurrentStatus(unpaid, created.finalAmount),
    accountImpact: accountImpact(created.finalAmount, true),
    ...(embeddedCash > 0 && { moneyImpact: moneyImpact(embeddedCash, false) }),
    arDelta: netArDelta,
    goodsImpact: { label: '入库', quantity: created.totalQuantity, direction: 'in' },
    referenceType: REFERENCE_TYPES.PURCHASE,
  });
}

export function buildPurchaseReturnStatement({
  created,
}: StatementDocumentSnapshot<PurchaseReturnVersion>): PartnerStatementItem {
  // A return lowers what the shop owes. The description and arDelta both use the amount of this
  // impact, so the three can't drift apart: a return of 120 reads as ¥120 and changes the balance
  // by -120.
  const credit = accountImpact(created.totalAmount, false);
  return createStatementItem({
    ...describePurchase(created, 'purchase_return', '采购退货'),
    description: labelledAmount('冲减应付', credit.amount),
    settlementStatus: 'settled',
    accountImpact: credit,
    arDelta: safeSubtract(0, credit.amount),
    goodsImpact: { label: '退货出库', quantity: created.totalQuantity, direction: 'out' },
    referenceType: REFERENCE_TYPES.PURCHASE_RETURN,
  });
}

function describePurchase(
  { billNo, billDate, remark, supplierName }: PurchaseVersion,
  eventType: 'purchase_order' | 'purchase_return',
  badgeLabel: string,
) {
  // The event type in front of the number keeps the ids of orders, returns and payments apart. The
  // return type stays inferred, because the literal types of as const are needed where the callers
  // spread it.
  return {
    id: `${eventType}:${billNo}`,
    eventType,
    eventKind: 'business',
    eventDate: billDate,
    partnerType: 'supplier',
    eventNo: billNo,
    badgeLabel,
    referenceNo: billNo,
    remark: remark ?? undefined,
    searchParts: [billNo, remark, supplierName, badgeLabel],
  } as const;
}

export function buildPaymentStatement(
  payment: StatementPayment,
  options: SettlementLinkOptions = {},
): PartnerStatementItem {
  const { id, billNo, amount, paymentDate, referenceType, referenceNo, remark } = payment;
  // Each link gets the same label, whatever its number. Without options, no link counts as
  // cancelled and none has an amount.
  const links = buildLinkedSettlementDocuments(paymentLinks(payment), options, () => '进货单');
  const { linkedDocuments, hasOnlyCancelledLinks } = links;
  // The sign of the amount alone marks money that came back; it turns both directions round. A
  // payment of -30 raises the account, brings money in and has an arDelta of 30, while one of 500
  // has -500.
  const isRefund = amount < 0;
  return createStatementItem({
    id: `payment:${id}`,
    eventType: 'payment',
    eventKind: 'settlement',
    eventDate: paymentDate,
    partnerType: 'supplier',
    eventNo: billNo,
    badgeLabel: isRefund ? '收回付款' : '付款',
    description: resolveLinkedSettlementDescription(
      linkedDocuments.length,
      hasOnlyCancelledLinks,
      remark,
      '独立付款',
    ),
    settlementStatus: 'settled',
    accountImpact: accountImpact(amount, isRefund),
    moneyImpact: moneyImpact(amount, isRefund, isRefund ? 'danger' : 'success'),
    arDelta: safeSubtract(0, amount),
    linkedDocuments,
    referenceType: referenceType ?? undefined,
    referenceNo: referenceNo ?? undefined,
    remark: remark ?? undefined,
    searchParts: [billNo, referenceNo, remark, '付款'],
  });
}
