/*
 * Builds the events on one partner's account, either as a list to show or as the summary of a
 * period with balances and totals. Both go through listItems, which picks the customer or the
 * supplier path. Each path reads its documents first, because the settlements are looked up by
 * their bill numbers, and then hands all rows to one shared item builder. The list gets quantity
 * texts afterwards, while the summary does without them and can add a customer's stored value.
 */
import type { Database } from '@marwinto/object-store';
import { calculateAssetPeriod } from '@marwinto/shared/finance';
import {
  buildPartnerStatementItems,
  type PartnerStatementItem,
  type PartnerStatementSummary,
  type StatementSelection,
  summarizePartnerStatementItems,
} from '@marwinto/shared/statements';
import { formatDocumentQuantityTotalsByBillNo } from '@marwinto/shared/units';
import {
  PurchaseOrderDetail,
  PurchaseReturnDetail,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrderDetail,
} from '../database/index.ts';
import { buildExchangeQuantityMap, loadScopedCustomerAssetFlows } from '../reads/index.ts';
import { readPartnerBalances } from './account-balances.ts';
import { readQuantityLines } from './document-lines.ts';
import type { PartnerReportScope } from './partner-scope.ts';
import {
  readArAdjustments,
  readPayments,
  readPurchaseOrders,
  readPurchaseReturns,
  readReceipts,
  readSalesExchanges,
  readSalesOrders,
  readWalletFlows,
} from './statement-rows.ts';
import { readStatementSettlements } from './statement-settlements.ts';

/**
 * The scope's own dates are left out because a request carries them in its filters. listItems puts
 * them back for the readers.
 */
export type StatementRequest = Omit<PartnerReportScope, 'startDate' | 'endDate'> & StatementSelection;

/** The last moment that a date can hold. */
const END_OF_TIME = new Date(8.64e15);

/** The documents whose quantity can be shown with its unit. An exchange has a quantity for each side. */
const WEIGHED_DOCUMENTS = {
  sales_order: SalesOrderDetail,
  purchase_order: PurchaseOrderDetail,
  purchase_return: PurchaseReturnDetail,
} as const;

/** The events on the account of one partner, the newest first. */
export function getPartnerStatements(database: Database, request: StatementRequest): PartnerStatementItem[] {
  return withQuantityTexts(database, request.tenantId, listItems(database, request));
}

function listItems(
  database: Database,
  { filters, searchText, limit, ...partner }: StatementRequest,
): PartnerStatementItem[] {
  // The dates are passed on twice, in the scope for the row readers and in the filters for the
  // item builder. Search text and limit reach the builder alone, so a small limit doesn't make the
  // readers fetch fewer rows.
  const scope = { ...partner, startDate: filters?.startDate, endDate: filters?.endDate };
  const selection = { filters, searchText, limit };
  return partner.partnerType === 'customer'
    ? getCustomerStatements(database, scope, selection)
    : getSupplierStatements(database, scope, selection);
}

function getCustomerStatements(
  database: Database,
  scope: PartnerReportScope,
  selection: StatementSelection,
): PartnerStatementItem[] {
  const { tenantId } = scope;
  const salesOrders = readSalesOrders(database, scope);
  const salesExchanges = readSalesExchanges(database, scope);
  const receipts = readReceipts(database, scope);
  // Needed for the settlements, as the credit documents and for the lines of both sides of an
  // exchange, so the numbers are made distinct once.
  const exchanged = distinctBillNos(salesExchanges);
  return buildPartnerStatementItems({
    ...selection,
    ...readStatementSettlements(database, {
      tenantId,
      direction: 'receipt',
      billNos: { sales_orders: distinctBillNos(salesOrders), sales_exchanges: exchanged },
      money: receipts,
      creditBillNos: exchanged,
    }),
    partnerType: 'customer',
    salesOrders,
    salesExchanges,
    receipts,
    exchangeQuantityByBillNo: buildExchangeQuantityMap(
      readQuantityLines(database, SalesExchangeReturnDetail, tenantId, exchanged),
      readQuantityLines(database, SalesExchangeOutDetail, tenantId, exchanged),
    ),
    walletFlows: readWalletFlows(database, scope),
    arFlows: readArAdjustments(database, scope),
  });
}

function getSupplierStatements(
  database: Database,
  scope: PartnerReportScope,
  selection: StatementSelection,
): PartnerStatementItem[] {
  // Only the orders are looked up for settlements here. Purchase returns go to the builder as they
  // are read.
  const purchaseOrders = readPurchaseOrders(database, scope);
  const payments = readPayments(database, scope);
  return buildPartnerStatementItems({
    ...selection,
    ...readStatementSettlements(database, {
      tenantId: scope.tenantId,
      direction: 'payment',
      billNos: { purchase_orders: distinctBillNos(purchaseOrders) },
      money: payments,
    }),
    partnerType: 'supplier',
    purchaseOrders,
    purchaseReturns: readPurchaseReturns(database, scope),
    payments,
    walletFlows: readWalletFlows(database, scope),
    arFlows: readArAdjustments(database, scope),
  });
}

/**
 * Keeps the first occurrence of each number and the order of reading: A1, A2, A1 becomes A1, A2.
 */
function distinctBillNos(documents: readonly { readonly billNo: string }[]): string[] {
  return [...new Set(documents.map(({ billNo }) => billNo))];
}

/** Reads the lines of those documents alone that are shown. */
function withQuantityTexts(
  database: Database,
  tenantId: string,
  items: readonly PartnerStatementItem[],
): PartnerStatementItem[] {
  // The keys join event type and bill number, as in sales_order:A1, so that equal numbers of
  // different document types stay apart. They are looked up by item.id below, so an item gets a
  // text only if its id has this same form.
  const texts = new Map<string, string>(
    Object.entries(WEIGHED_DOCUMENTS).flatMap(([eventType, model]) => {
      // For these types the eventNo of an item is used as its bill number.
      const ofType = items.filter((item) => item.eventType === eventType).map(({ eventNo }) => eventNo);
      const lines = readQuantityLines(database, model, tenantId, ofType);
      return [...formatDocumentQuantityTotalsByBillNo(lines)].map(
        ([billNo, text]) => [`${eventType}:${billNo}`, text] as const,
      );
    }),
  );
  // An item that gets a text is copied rather than changed. One without goodsImpact or without a
  // text passes through as the same object.
  return items.map((item) => {
    const weighedQuantityText = texts.get(item.id);
    return item.goodsImpact && weighedQuantityText
      ? { ...item, goodsImpact: { ...item.goodsImpact, weighedQuantityText } }
      : item;
  });
}

/** The balances come from the account, the totals from what is listed. Its goods are told by their lines, not in a text. */
export function getStatementSummary(database: Database, scope: PartnerReportScope): PartnerStatementSummary {
  const { startDate, endDate, ...partner } = scope;
  const { tenantId, partnerId, partnerType, shopId } = partner;
  // Neither a limit nor a search text is passed, so the totals aren't cut down to one page or one
  // search.
  const periodItems = listItems(database, { ...partner, filters: { startDate, endDate } });
  // Suppliers aren't asked for stored value; their empty list leaves storedValueSummary out below.
  // The flows are loaded without the dates, which go to calculateAssetPeriod instead.
  const storedValue =
    partnerType === 'customer'
      ? loadScopedCustomerAssetFlows(database, tenantId, partnerId, shopId, 'stored_value')
      : [];
  // The totals are spread after the balances, so they would win if both held a field of the same
  // name. A customer without stored-value flows gets no storedValueSummary at all rather than one
  // of zeros. A missing start date counts as 1970 and a missing end date as END_OF_TIME, so an
  // open period still has two bounds.
  return {
    ...readPartnerBalances(database, scope),
    periodItems,
    ...summarizePartnerStatementItems(periodItems),
    ...(storedValue.length > 0 && {
      storedValueSummary: calculateAssetPeriod(
        storedValue,
        'stored_value',
        startDate ?? new Date(0),
        endDate ?? END_OF_TIME,
      ),
    }),
  };
}
