import { getOrderUnpaid } from '../documents/totals.ts';
import {
  type DocumentSettlementFacts,
  deriveSalesExchangeStatementFacts,
  deriveSalesOrderStatementFacts,
} from '../finance/settlement-facts.ts';
import { safeAdd, safeSubtract } from '../money/amount.ts';
import { STORED_VALUE_METHOD, STORED_VALUE_TOP_UP, topUpReceiptLabel } from '../retail/settlement.ts';
import type { SalesExchangePieceCounts } from '../units/quantity-totals.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';
import {
  buildSnapshots,
  isEffective,
  mergeCancelledLinkedBillNos,
  resolveCreatedVsCurrentStatus,
  resolveSettlementDescription,
  type StatementDocumentSnapshot,
  type StatementDocumentVersion,
} from './document-versions.ts';
import { finalizePartnerStatementItems, type StatementSelection } from './filters.ts';
import { buildFlowItems, type StatementFlows } from './flow-items.ts';
import {
  accountImpact,
  buildSignedAccountImpact,
  buildSignedMoneyImpact,
  createStatementItem,
  moneyImpact,
  type PartnerStatementItem,
  type StatementLinkedDocument,
} from './item.ts';
import {
  allocationsOfReceipt,
  buildLinkedSettlementDocuments,
  isEmbeddedReceipt,
  receiptLinks,
  resolveLinkedSettlementDescription,
  type SettlementLinkOptions,
  type StatementMoneyRow,
  type StatementSettlements,
  settlementOf,
  splitEmbeddedMoney,
} from './settlement-links.ts';

interface SaleVersion extends StatementDocumentVersion {
  readonly paidAmount: number;
  readonly paymentMethod?: string | null;
  readonly customerName?: string | null;
}

export interface SalesOrderVersion extends SaleVersion {
  readonly finalAmount: number;
  readonly totalQuantity: number;
}

export interface SalesExchangeVersion extends SaleVersion {
  /** Negative when the shop pays the difference. */
  readonly netAmount: number;
  readonly returnTotalAmount: number;
  readonly outTotalAmount: number;
}

export interface StatementReceipt extends StatementMoneyRow {
  readonly receiptDate: Date;
  readonly receiptKind?: string | null;
}

/** The records from which a customer's statement is built. Documents come with their first and their latest version. */
export interface CustomerStatementInput extends StatementFlows, StatementSettlements, StatementSelection {
  readonly salesOrders: readonly SalesOrderVersion[];
  readonly salesExchanges: readonly SalesExchangeVersion[];
  readonly receipts: readonly StatementReceipt[];
  readonly exchangeQuantityByBillNo?: ReadonlyMap<string, SalesExchangePieceCounts>;
}

export function buildCustomerPartnerStatementItems(input: CustomerStatementInput): PartnerStatementItem[] {
  const sales = buildSnapshots(input.salesOrders);
  const exchanges = buildSnapshots(input.salesExchanges);
  const documents = [...sales, ...exchanges];
  const cancelledLinkedBillNos = mergeCancelledLinkedBillNos(input.cancelledLinkedBillNos, documents);
  const billNos = new Set(documents.map(({ created }) => created.billNo));
  const { embedded, standalone } = splitEmbeddedMoney(input.receipts, (receipt) =>
    isEmbeddedReceipt(receipt, billNos),
  );
  const { settlementAllocationsBySource, exchangeQuantityByBillNo } = input;
  return finalizePartnerStatementItems(
    [
      ...sales.filter(isEffective).map((sale) => {
        const settlement = settlementOf(sale.created.billNo, input, embedded);
        return buildSalesOrderStatement(sale, deriveSalesOrderStatementFacts(sale, settlement));
      }),
      ...exchanges.filter(isEffective).map((exchange) => {
        const { billNo } = exchange.created;
        const settlement = settlementOf(billNo, input, embedded);
        const credited = [...(settlementAllocationsBySource?.get(billNo) ?? [])]
          .map(([target, amount]) => ({ billNo: target, amount }))
          .filter((link) => link.amount > 0 && !cancelledLinkedBillNos.has(link.billNo));
        return buildSalesExchangeStatement(exchange, {
          facts: deriveSalesExchangeStatementFacts(exchange, settlement),
          pieceCounts: exchangeQuantityByBillNo?.get(billNo),
          credited,
        });
      }),
      ...standalone.map((receipt) => {
        const allocationByBillNo = allocationsOfReceipt(receipt, settlementAllocationsBySource);
        return buildReceiptStatement(receipt, { cancelledLinkedBillNos, allocationByBillNo });
      }),
      ...buildFlowItems(input, 'customer'),
    ],
    input,
  );
}

/** Shows the sale as it was made, and what is open of it now. */
export function buildSalesOrderStatement(
  { created, current }: StatementDocumentSnapshot<SalesOrderVersion>,
  facts: DocumentSettlementFacts,
): PartnerStatementItem {
  const { billNo, finalAmount: total } = created;
  const unpaid = getOrderUnpaid({ finalAmount: current.finalAmount, paidAmount: facts.settled });
  const byStoredValue = isPaidFromStoredValue({ created, current });
  return createStatementItem({
    ...describeSale(created, 'sales_order', '销售'),
    description: resolveSettlementDescription(unpaid),
    settlementStatus: resolveCreatedVsCurrentStatus(unpaid, total),
    ...(facts.embeddedCash > 0 && { moneyImpact: moneyImpact(facts.embeddedCash, true) }),
    goodsImpact: { label: '出库', quantity: created.totalQuantity, direction: 'out' },
    referenceType: REFERENCE_TYPES.SALES,
    referenceNo: billNo,
    ...(byStoredValue
      ? {
          arDelta: 0,
          balanceSettled: facts.balanceSettled,
          ...(total !== 0 && { storedValueDelta: -Math.abs(total) }),
        }
      : { arDelta: facts.netArDelta, accountImpact: accountImpact(total, true) }),
  });
}

interface ExchangeContext {
  readonly facts: DocumentSettlementFacts;
  readonly pieceCounts?: SalesExchangePieceCounts;
  /** The documents that the credit for returned goods has settled. */
  readonly credited?: readonly { readonly billNo: string; readonly amount: number }[];
}

export function buildSalesExchangeStatement(
  { created, current }: StatementDocumentSnapshot<SalesExchangeVersion>,
  { facts, pieceCounts, credited = [] }: ExchangeContext,
): PartnerStatementItem {
  const { billNo, netAmount: net } = created;
  const goods = describeExchangedGoods(created);
  const credit = net < 0 ? safeAdd(...credited.map(({ amount }) => amount)) : 0;
  const open = getOrderUnpaid({ finalAmount: current.netAmount, paidAmount: facts.settled });
  const unpaid = credit > 0 ? Math.min(0, safeAdd(open, credit)) : open;
  const byStoredValue = isPaidFromStoredValue({ created, current });
  return createStatementItem({
    ...describeSale(created, 'sales_exchange', '退换货'),
    description: describeExchange({ net, unpaid, credit, goods: goods.label }),
    settlementStatus: net === 0 ? 'not_involved' : resolveCreatedVsCurrentStatus(unpaid, net),
    moneyImpact: buildSignedMoneyImpact(facts.embeddedCash),
    goodsImpact: {
      ...goods,
      ...(pieceCounts ?? { returnQuantity: 0, outQuantity: 0 }),
      returnAmount: created.returnTotalAmount,
      outAmount: created.outTotalAmount,
    },
    balanceSettled: facts.balanceSettled,
    linkedDocuments: credited.map(
      (link): StatementLinkedDocument => ({
        ...link,
        label: labelOfSale(link.billNo),
      }),
    ),
    referenceType: REFERENCE_TYPES.SALES_EXCHANGE_OUT,
    referenceNo: billNo,
    ...(byStoredValue
      ? { arDelta: 0, ...(net !== 0 && { storedValueDelta: -net }) }
      : { arDelta: facts.netArDelta, accountImpact: buildSignedAccountImpact(net) }),
  });
}

function describeSale(
  { billNo, billDate, remark, customerName }: SaleVersion,
  eventType: 'sales_order' | 'sales_exchange',
  badgeLabel: string,
) {
  return {
    id: `${eventType}:${billNo}`,
    eventType,
    eventKind: 'business',
    eventDate: billDate,
    partnerType: 'customer',
    eventNo: billNo,
    badgeLabel,
    remark: remark ?? undefined,
    searchParts: [billNo, remark, customerName, badgeLabel],
  } as const;
}

function isPaidFromStoredValue({ created, current }: StatementDocumentSnapshot<SaleVersion>): boolean {
  return [created, current].some(({ paymentMethod }) => paymentMethod === STORED_VALUE_METHOD);
}

function describeExchangedGoods({ returnTotalAmount: returned, outTotalAmount: out }: SalesExchangeVersion) {
  if (returned > 0 && out > 0) return { label: '退货并换出', direction: 'both' } as const;
  if (out === 0) return { label: '退货入库', direction: 'in' } as const;
  return { label: returned === 0 ? '补货出库' : '货品变动', direction: 'out' } as const;
}

function describeExchange(exchange: {
  readonly net: number;
  readonly unpaid: number;
  readonly credit: number;
  readonly goods: string;
}): string {
  if (exchange.net === 0) return exchange.goods;
  const isOffset = exchange.credit > 0 && exchange.unpaid === 0;
  return isOffset ? '已冲抵欠款' : resolveSettlementDescription(exchange.unpaid);
}

function labelOfSale(billNo: string): string {
  return billNo.startsWith('EX-') ? '退换货单' : '销售单';
}

export function buildReceiptStatement(
  receipt: StatementReceipt,
  options: SettlementLinkOptions = {},
): PartnerStatementItem {
  const { id, billNo, amount, receiptDate, receiptKind, referenceType, referenceNo, remark } = receipt;
  const links = buildLinkedSettlementDocuments(receiptLinks(receipt), options, labelOfSale);
  const { linkedDocuments, hasOnlyCancelledLinks } = links;
  const isRefund = amount < 0;
  const topUpLabel = topUpReceiptLabel(receiptKind, amount);
  const standaloneLabel = topUpLabel ? `储值${topUpLabel}` : '独立收款';
  return createStatementItem({
    id: `receipt:${id}`,
    eventType: 'receipt',
    eventKind: 'settlement',
    eventDate: receiptDate,
    partnerType: 'customer',
    eventNo: billNo,
    badgeLabel: topUpLabel ?? (isRefund ? '退款' : '收款'),
    description: resolveLinkedSettlementDescription(
      linkedDocuments.length,
      hasOnlyCancelledLinks,
      remark,
      standaloneLabel,
    ),
    settlementStatus: 'settled',
    moneyImpact: moneyImpact(amount, !isRefund, isRefund ? 'danger' : 'success'),
    linkedDocuments,
    receiptKind: receiptKind ?? undefined,
    referenceType: referenceType ?? undefined,
    referenceNo: referenceNo ?? undefined,
    remark: remark ?? undefined,
    searchParts: [billNo, referenceNo, remark, topUpLabel, '收款'],
    ...(receiptKind === STORED_VALUE_TOP_UP
      ? { arDelta: 0, storedValueDelta: amount }
      : { arDelta: safeSubtract(0, amount), accountImpact: accountImpact(amount, isRefund) }),
  });
}
