/*
 * Lists a partner's documents as short entries with goods, amount and what is still open: sales
 * and exchanges for a customer, purchase orders and returns for a supplier. Each list function
 * reads the headers of the partner and period, then fetches the lines for all their bill numbers
 * together, and except for returns the settlement facts too. These become lookup functions by bill
 * number, which the mapping over the headers calls. The two lists are joined and sorted at the
 * end.
 */
import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { addQuantities, formatCurrencyCompact } from '@marwinto/shared/money';
import { formatDocumentQuantityTotalsByBillNo } from '@marwinto/shared/units';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import {
  PurchaseOrder,
  PurchaseOrderDetail,
  PurchaseReturn,
  PurchaseReturnDetail,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
} from '../../database/index.ts';
import {
  buildExchangeQuantityMap,
  type ExchangePieces,
  loadDocumentSettlementFactsBatch,
  readEffectiveRows,
} from '../../reads/index.ts';
import { sumDocuments } from '../../reports/index.ts';
import { type QuantityLine, readQuantityLines } from '../document-lines.ts';
import { documentScopeOf, type PartnerReportScope, periodConditions } from '../partner-scope.ts';

/** A document in short, with its unpaid amount. */
export interface PartnerBusinessDoc {
  /**
   * Event type and row id joined by a colon, such as sales_order:42, so that rows of two tables
   * can't share an id in the joined list.
   */
  readonly id: string;
  readonly eventType: 'sales_order' | 'sales_exchange' | 'purchase_order' | 'purchase_return';
  readonly partnerType: PartnerType;
  readonly billNo: string;
  readonly billDate: Date;
  /**
   * The final amount of an order, the net amount of an exchange or the total of a purchase return.
   */
  readonly primaryAmount: number;
  /**
   * Added up from the lines, except for an exchange, which takes the total quantity of its header.
   */
  readonly primaryQuantity: number;
  /**
   * Missing when the lines give no text, and not set for an exchange, which has exchangePieces
   * instead.
   */
  readonly weighedQuantityText?: string;
  readonly exchangePieces?: ExchangePieces;
  /**
   * What is still unpaid. For a purchase return it is 0.
   */
  readonly balanceAmount: number;
  readonly productBusinessIds: readonly string[];
  readonly title: string;
  readonly subtitle: string;
}

type Header = Pick<RowOf<SalesOrder>, 'id' | 'bill_no' | 'bill_date'>;

/** The documents of a partner, the newest first. Fails if one doesn't add up. */
export function getPartnerBusinessDocs(database: Database, scope: PartnerReportScope): PartnerBusinessDoc[] {
  const isCustomer = scope.partnerType === 'customer';
  // Called for its check alone, so the sums it returns are dropped. It stands first so that
  // nothing is listed from documents that fail it.
  sumDocuments(database, isCustomer ? 'sales' : 'purchases', documentScopeOf(scope));
  const documents = isCustomer
    ? [...listSalesOrders(database, scope), ...listSalesExchanges(database, scope)]
    : [...listPurchaseOrders(database, scope), ...listPurchaseReturns(database, scope)];
  // The sort is stable, so documents of the same moment keep the order in which the lists were
  // joined: orders come before exchanges or returns.
  return documents.sort((left, right) => right.billDate.getTime() - left.billDate.getTime());
}

function listSalesOrders(database: Database, scope: PartnerReportScope): PartnerBusinessDoc[] {
  const { tenantId, partnerId } = scope;
  const clauses = [eq('customer_id', partnerId), ...periodConditions('bill_date', scope)];
  const headers = readEffectiveRows(database, { model: SalesOrder, tenantId, clauses });
  const goodsOf = summarizeLines(readQuantityLines(database, SalesOrderDetail, tenantId, billNosOf(headers)));
  const unpaidOf = readUnpaid(database, tenantId, 'sales_orders', headers);
  // openAmountOf gives undefined once nothing is open, and only then does the subtitle fall back
  // to the label for a settled document.
  return headers.map((header) => ({
    ...describe(header, 'sales_order', 'customer'),
    ...goodsOf(header.bill_no),
    primaryAmount: header.final_amount,
    balanceAmount: unpaidOf(header.bill_no),
    title: '销售单',
    subtitle: openAmountOf('待收', unpaidOf(header.bill_no)) ?? '已结清',
  }));
}

function listSalesExchanges(database: Database, scope: PartnerReportScope): PartnerBusinessDoc[] {
  const { tenantId, partnerId } = scope;
  const clauses = [eq('customer_id', partnerId), ...periodConditions('bill_date', scope)];
  const headers = readEffectiveRows(database, { model: SalesExchange, tenantId, clauses });
  const billNos = billNosOf(headers);
  // The two sides of an exchange have their lines in separate tables. They are kept apart for the
  // pieces and joined only for the products.
  const returned = readQuantityLines(database, SalesExchangeReturnDetail, tenantId, billNos);
  const out = readQuantityLines(database, SalesExchangeOutDetail, tenantId, billNos);
  const pieces = buildExchangeQuantityMap(returned, out);
  // Only the product ids of this summary are used. Its quantity would add the pieces that came
  // back to those that went out: 2 returned and 3 handed out would show as 5.
  const goodsOf = summarizeLines([...returned, ...out]);
  const unpaidOf = readUnpaid(database, tenantId, 'sales_exchanges', headers);
  // An exchange for which no pieces were found shows 0 on both sides, so exchangePieces is set on
  // each of these entries.
  return headers.map((header) => ({
    ...describe(header, 'sales_exchange', 'customer'),
    productBusinessIds: goodsOf(header.bill_no).productBusinessIds,
    exchangePieces: pieces.get(header.bill_no) ?? { returnQuantity: 0, outQuantity: 0 },
    primaryAmount: header.net_amount,
    primaryQuantity: header.total_quantity,
    balanceAmount: unpaidOf(header.bill_no),
    title: '销售退换货',
    subtitle: openAmountOf('待收', unpaidOf(header.bill_no)) ?? exchangeKindOf(header),
  }));
}

function listPurchaseOrders(database: Database, scope: PartnerReportScope): PartnerBusinessDoc[] {
  const { tenantId, partnerId } = scope;
  const clauses = [eq('supplier_id', partnerId), ...periodConditions('bill_date', scope)];
  const headers = readEffectiveRows(database, { model: PurchaseOrder, tenantId, clauses });
  const lines = readQuantityLines(database, PurchaseOrderDetail, tenantId, billNosOf(headers));
  const goodsOf = summarizeLines(lines);
  const unpaidOf = readUnpaid(database, tenantId, 'purchase_orders', headers);
  return headers.map((header) => ({
    ...describe(header, 'purchase_order', 'supplier'),
    ...goodsOf(header.bill_no),
    primaryAmount: header.final_amount,
    balanceAmount: unpaidOf(header.bill_no),
    title: '进货单',
    subtitle: openAmountOf('待付', unpaidOf(header.bill_no)) ?? '已结清',
  }));
}

/**
 * No settlement facts are read for returns. The whole total is shown as a deduction from what is
 * owed to the supplier, so nothing on the return itself stays open.
 */
function listPurchaseReturns(database: Database, scope: PartnerReportScope): PartnerBusinessDoc[] {
  const { tenantId, partnerId } = scope;
  const clauses = [eq('supplier_id', partnerId), ...periodConditions('bill_date', scope)];
  const headers = readEffectiveRows(database, { model: PurchaseReturn, tenantId, clauses });
  const lines = readQuantityLines(database, PurchaseReturnDetail, tenantId, billNosOf(headers));
  const goodsOf = summarizeLines(lines);
  return headers.map((header) => ({
    ...describe(header, 'purchase_return', 'supplier'),
    ...goodsOf(header.bill_no),
    primaryAmount: header.total_amount,
    balanceAmount: 0,
    title: '采购退货单',
    subtitle: `冲减应付 ${formatCurrencyCompact(header.total_amount)}`,
  }));
}

function billNosOf(headers: readonly Header[]): string[] {
  return headers.map(({ bill_no }) => bill_no);
}

/**
 * Generic in the event type so that the result keeps the exact literal, which PartnerBusinessDoc
 * demands, instead of a plain string. The stored date becomes a Date here, and the final sort
 * relies on that.
 */
function describe<Event extends PartnerBusinessDoc['eventType']>(
  { id, bill_no: billNo, bill_date }: Header,
  eventType: Event,
  partnerType: PartnerType,
) {
  return { id: `${eventType}:${id}`, eventType, partnerType, billNo, billDate: new Date(bill_date) };
}

/** Returns the unpaid amount of a document by its number, money that was linked to it later included. */
function readUnpaid(
  database: Database,
  tenantId: string,
  table: 'sales_orders' | 'sales_exchanges' | 'purchase_orders',
  headers: Parameters<typeof loadDocumentSettlementFactsBatch>[0]['headers'],
): (billNo: string) => number {
  const facts = loadDocumentSettlementFactsBatch({
    database,
    tenantId,
    table,
    headers,
    includeEmbeddedCash: false,
  });
  // A document without facts counts as having nothing unpaid, so it is shown as settled rather
  // than failing the whole list.
  return (billNo) => facts.get(billNo)?.unpaid ?? 0;
}

/**
 * Groups and formats the lines once and returns a lookup by bill number, so that the lines aren't
 * searched again for each header. The lines may belong to many documents.
 */
function summarizeLines(lines: readonly QuantityLine[]) {
  const byBillNo = Map.groupBy(lines, ({ billNo }) => billNo);
  const texts = formatDocumentQuantityTotalsByBillNo(lines);
  return (billNo: string) => {
    const ofBill = byBillNo.get(billNo) ?? [];
    const weighedQuantityText = texts.get(billNo);
    // A line without a product id adds an empty array, which flatMap drops, and the Set removes
    // repeats: P1, none, P1, P2 becomes P1, P2. A document without lines gets an empty list of
    // products.
    return {
      primaryQuantity: addQuantities(...ofBill.map(({ quantity }) => quantity)),
      ...(weighedQuantityText && { weighedQuantityText }),
      productBusinessIds: [...new Set(ofBill.flatMap(({ productId }) => productId || []))],
    };
  };
}

/**
 * Zero and negative amounts both give undefined, so a caller can supply its own text with ??. An
 * amount is never shown as open unless it is above zero.
 */
function openAmountOf(label: string, unpaid: number): string | undefined {
  return unpaid > 0 ? `${label} ${formatCurrencyCompact(unpaid)}` : undefined;
}

/**
 * Used when nothing is open on the exchange. Nothing handed out makes it a return, and this is
 * tested first, so an exchange with both totals 0 is a return too. With 300 handed out, 100
 * returned makes it a return with replacement, while 0 returned makes it a plain supply of goods.
 */
function exchangeKindOf(exchange: RowOf<SalesExchange>): string {
  if (exchange.out_total_amount === 0) return '退货';
  return exchange.return_total_amount > 0 ? '退货并换出' : '补货';
}
