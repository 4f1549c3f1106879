import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import {
  calculateExchangePointsPlan,
  type ExchangePointsPlan,
  getAllocatableSalesExchangeReturnCredit,
} from '@marwinto/shared/finance';
import {
  compileCancelExchangeLedger,
  compileExchangeLedger,
  type LedgerLineItem,
} from '@marwinto/shared/ledger';
import { addQuantities, safeAdd, safeSubtract, sumLineAmounts } from '@marwinto/shared/money';
import {
  evaluateRetailReturnRefundPolicy,
  expandMultiLineSkuReturnItems,
  quoteRetailReturn,
  quoteRetailReturnPoints,
} from '@marwinto/shared/returns';
import type { TradeLine, V2EndpointInput, V2EndpointOutput } from '@marwinto/shared/server-api';
import type { SyncRecord } from '@marwinto/shared/sync';
import { exchangeRows } from '@marwinto/tools/shop';
import { businessRefusal } from '../http/refusal.ts';
import { readAssetBalance } from './assets.ts';
import type { Counter, TradingCustomer } from './counter.ts';
import { evaluateExchange } from './linked-exchanges.ts';
import { allocateReturnCredit, readAllocations } from './return-credit.ts';
import { byTheRules } from './rules.ts';
import { movedLineOf, outcomeOf } from './sales.ts';
import { readSoldGoods, type SoldGoods } from './sold-goods.ts';

type ExchangeInput = V2EndpointInput<'retail.createExchange'>;

const NO_POINTS = { pointsRefunded: 0, pointsClawedBack: 0 };

export function createExchange(
  counter: Counter,
  input: ExchangeInput,
): V2EndpointOutput<'retail.createExchange'> {
  const { backend, tenantId, policy } = counter;
  const { discount, paidAmount, paymentMethod, remark } = input;
  const customer = counter.customer(input.customerId);
  const sold = input.originalOrderId ? findSoldGoods(counter, input.originalOrderId, customer) : undefined;
  const bill = counter.bill('EX', 'sales_exchanges', input.businessDate);
  const returnedLines = sold ? assignToSoldLines(counter, sold, input) : input.returnItems;
  const returnItems = counter.goods(returnedLines).map((item) => withOriginalCost(item, sold));
  const outItems = counter.goods(input.outItems);

  const netAmount = safeSubtract(
    sumLineAmounts(outItems),
    safeAdd(...returnItems.map((item) => item.amount ?? sumLineAmounts([item])), discount),
  );
  const points = planPoints(counter, { customer, sold, returnedLines, outItems, discount });
  const ledger = byTheRules(() =>
    compileExchangeLedger({
      ...bill,
      operatedAt: new Date(backend.now()),
      customerId: customer.id,
      customerName: customer.name,
      walkIn: customer.walkIn,
      paymentMethod,
      paidAmount,
      discountAmount: discount,
      remark,
      returnItems,
      outItems,
      retailEnabled: policy.retailEnabled,
      storedValueEverEnabled: policy.retailEverEnabled,
      storedValueBalance: readAssetBalance(backend, counter.holder(customer), 'stored_value'),
      originalOrderMethod: sold?.refundMethod,
      hasOriginalOrder: sold !== undefined,
      pointsRefunded: points.pointsRefunded,
      pointsClawback: points.pointsClawedBack,
      pointsEarned: points.pointsEarned,
      returnCreditAllocations: allocateReturnCredit(counter, {
        amount: getAllocatableSalesExchangeReturnCredit({ isCancelled: false, netAmount, paidAmount }),
        customerId: customer.id,
        preferredBillNo: sold && String(sold.sale.billNo),
      }),
    }),
  );
  const originalOrderId = sold ? String(sold.sale.id) : null;
  const { header, rows } = exchangeRows(counter.write, bill, { customer, ledger, originalOrderId, remark });
  counter.save(rows);
  const stored = counter.document('sales_exchanges', bill.billNo, '');
  const verdict = evaluateExchange(backend, tenantId, stored);
  if (!verdict.ok) throw businessRefusal(verdict.message);
  if (sold) requireRefundWithinSale(counter, { sold, customer, exchange: stored, returnedLines });

  const { totals } = ledger;
  return {
    exchangeId: header.id,
    billNo: bill.billNo,
    netAmount: totals.netAmount,
    paidAmount: totals.paidAmount,
    ...points,
    status: header.status,
    printSnapshot: {
      billDate: bill.billDate.toISOString(),
      customerName: customer.name,
      paymentMethod: ledger.paymentMethod,
      remark: remark ?? null,
      returnAmount: totals.totalReturnAmount,
      outAmount: totals.totalOutAmount,
      discount: totals.discountAmount,
    },
  };
}

export function cancelExchange(
  counter: Counter,
  { billNo, remark }: { readonly billNo: string; readonly remark?: string | undefined },
): V2EndpointOutput<'retail.cancelExchange'> {
  const exchange = counter.document('sales_exchanges', billNo, `未找到退换货单 ${billNo}`);
  if (isDocumentTerminalCancelled(exchange)) {
    return { exchangeId: String(exchange.id), ...outcomeOf(exchange) };
  }
  const customer = counter.customer(String(exchange.customerId));
  const returned = counter.lines('sales_exchange_return_details', billNo).map(movedLineOf);
  const out = counter.lines('sales_exchange_out_details', billNo).map(movedLineOf);
  const entry = counter.entry(billNo);
  const ledger = byTheRules(() =>
    compileCancelExchangeLedger({
      ...entry,
      customerId: customer.id,
      customerName: customer.name,
      cancelledBy: entry.operatedBy,
      cancelledAt: entry.billDate,
      netAmount: Number(exchange.netAmount),
      paidAmount: Number(exchange.paidAmount),
      paymentMethod: String(exchange.paymentMethod ?? ''),
      storedValueBalance: readAssetBalance(counter.backend, counter.holder(customer), 'stored_value'),
      returnDetails: returned,
      outDetails: out,
      returnCreditDeallocations: readAllocations(counter, billNo),
    }),
  );
  const voided = counter.void('sales_exchanges', exchange, remark);
  counter.save(counter.write.ledger(entry, ledger));
  return { exchangeId: String(voided.id), ...outcomeOf(voided) };
}

function findSoldGoods(counter: Counter, orderId: string, customer: TradingCustomer): SoldGoods {
  const version = counter.backend.rows.get('sales_orders', counter.tenantId, orderId);
  const message = '原销售单不可用，不能办理关联退换货';
  if (!version) throw businessRefusal(message);
  const sale = counter.document('sales_orders', String(version.billNo), message);
  return readSoldGoods(counter, sale, customer);
}

/** One item may come from several lines of the sale: then it becomes as many. */
function assignToSoldLines(
  { policy }: Counter,
  { source, openings, refundMethod, latestLines }: SoldGoods,
  input: ExchangeInput,
): TradeLine[] {
  const expanded = byTheRules(() =>
    expandMultiLineSkuReturnItems({
      outItems: input.outItems,
      returnItems: input.returnItems,
      discount: input.discount,
      retailEnabled: policy.retailEnabled,
      retailEverEnabled: policy.retailEverEnabled,
      originalOrderMethod: refundMethod,
      paymentMethod: input.paymentMethod,
      quoteLines: source.lines,
      openingIdByEventId: source.openingIdByEventId,
      openingsBySku: Map.groupBy(openings, ({ skuBusinessId }) => skuBusinessId),
    }),
  );
  if (!expanded.ok) throw businessRefusal(expanded.message);
  return expanded.items.map((item) => {
    const [opening] = openings.filter(({ skuBusinessId }) => skuBusinessId === item.skuBusinessId);
    const openingId = item.originalDetailId
      ? source.openingIdByEventId.get(item.originalDetailId)
      : opening?.id;
    const line = latestLines.get(openingId ?? '');
    return line ? { ...item, originalDetailId: String(line.id) } : item;
  });
}

/** Goods come back at what they left for. */
function withOriginalCost(item: LedgerLineItem, sold: SoldGoods | undefined): LedgerLineItem {
  const openingId = sold?.source.openingIdByEventId.get(item.originalDetailId ?? '');
  const line = sold?.latestLines.get(openingId ?? '');
  if (!line) return item;
  const originalLineCost = {
    totalCost: Math.abs(Number(line.totalCost ?? 0)),
    baseQty: Number(line.quantity),
  };
  return { ...item, originalLineCost };
}

function planPoints(
  { policy }: Counter,
  exchange: {
    readonly customer: TradingCustomer;
    readonly sold: SoldGoods | undefined;
    readonly returnedLines: readonly TradeLine[];
    readonly outItems: readonly LedgerLineItem[];
    readonly discount: number;
  },
): ExchangePointsPlan {
  const { customer, sold, returnedLines, outItems } = exchange;
  return calculateExchangePointsPlan({
    rules: policy.pointsRules,
    hasOriginalOrder: sold !== undefined,
    walkIn: customer.walkIn,
    effectivePointsEnabled: policy.pointsEnabled,
    outTotalAmount: sumLineAmounts(outItems),
    exchangeDiscountAmount: exchange.discount,
    returnPointsPlan: sold
      ? quoteRetailReturnPoints(sold.source, returnedQuantities(sold, returnedLines))
      : NO_POINTS,
  });
}

function returnedQuantities(sold: SoldGoods, lines: readonly TradeLine[]): ReadonlyMap<string, number> {
  const quantities = new Map<string, number>();
  for (const { original, quantity } of byTheRules(() => quoteRetailReturn(sold.source, lines))) {
    quantities.set(original.id, addQuantities(quantities.get(original.id) ?? 0, quantity));
  }
  return quantities;
}

/** However often goods of a sale come back, no more money goes out for them than came in. */
function requireRefundWithinSale(
  counter: Counter,
  exchange: {
    readonly sold: SoldGoods;
    readonly customer: TradingCustomer;
    readonly exchange: SyncRecord;
    readonly returnedLines: readonly TradeLine[];
  },
): void {
  const { policy } = counter;
  const { exchange: stored, returnedLines } = exchange;
  const sold = readSoldGoods(counter, exchange.sold.sale, exchange.customer);
  const { openingIdByEventId } = sold.source;
  const verdict = byTheRules(() =>
    evaluateRetailReturnRefundPolicy({
      originalOrder: sold.originalOrder,
      originalOpeningDetails: sold.openings,
      openingIdByEventId,
      touchedOpeningIds: returnedLines.flatMap(
        ({ originalDetailId }) => openingIdByEventId.get(originalDetailId ?? '') ?? [],
      ),
      activeExchanges: sold.exchanges,
      activeReturnDetails: sold.returnedLines,
      activeOutDetails: sold.exchangedLines,
      retailEnabled: policy.retailEnabled,
      retailEverEnabled: policy.retailEverEnabled,
      originalOrderMethod: sold.refundMethod,
      paymentMethod: String(stored.paymentMethod),
      netAmount: Number(stored.netAmount),
      paidAmount: Number(stored.paidAmount),
    }),
  );
  if (!verdict.ok) throw businessRefusal(verdict.message);
}
