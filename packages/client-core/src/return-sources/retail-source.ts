/*
 * Reads a sale as it was opened and sets against it what live exchanges of the same shop have
 * already taken back. The id of any version leads to the bill number, and from there to the full
 * history, the opening header and the opening lines. Return lines may name any version of a sold
 * line, so quantities and money are gathered under the id of its opening line by way of
 * `openingIdByEventId`. The exchanges must be found before their quantities and points can be
 * summed, and both sums work from that one list.
 */
import { type Database, eq, notEq, type RowOf } from '@marwinto/object-store';
import { summarizeSalesExchangePointsFromFlows } from '@marwinto/shared/finance';
import { addQuantities, safeAdd } from '@marwinto/shared/money';
import { allocateSalesReportAmounts, type ReportExchange, type ReportLine } from '@marwinto/shared/reports';
import {
  indexOriginalSaleLines,
  originalSaleRefundMethod,
  type SaleLineVersion,
  type SalesSettlementMethod,
} from '@marwinto/shared/retail';
import type { OriginalSaleRow, RetailReturnSource as ReturnQuoteSource } from '@marwinto/shared/returns';
import {
  fetchByTenantAndFieldChunks,
  historyByBillNo,
  listHistoryByBillNo,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
} from '../database/index.ts';
import { queryPointsSummariesByBillNos, querySaleOrderPointsSummary } from '../reads/index.ts';
import type { ExchangeRow } from './linked-exchanges.ts';

/** A line as it was sold. */
export interface SoldLine extends OriginalSaleRow, ReportLine, SaleLineVersion {
  readonly quantity: number;
  readonly unitPrice: number;
  readonly sku: string;
  readonly productCode: string;
  /**
   * First key of the order in which the lines are handed out; equal values are settled by
   * `lineBusinessId`.
   */
  readonly sortOrder: number;
}

/** The goods of a sale that can still be returned, with their money and points. */
export interface RetailReturnSource extends ReturnQuoteSource<SoldLine> {
  /** The method of the refund; undefined when the sale wasn't paid in full. */
  readonly method: SalesSettlementMethod | undefined;
  /**
   * Taken from the opening event, like the refund method, so a later version of the sale doesn't
   * change it.
   */
  readonly customerId: string;
}

/** `orderId` is the row of any version of the sale. */
export function readRetailReturnSource(
  database: Database,
  tenantId: string,
  shopId: string,
  orderId: string,
): RetailReturnSource {
  const order = database.collection(SalesOrder).find(orderId);
  // The row is found by its id alone, so tenant and shop must be compared here before its bill
  // number is used for further reads. A deleted row is refused with the same message.
  if (order.tenantId !== tenantId || order.shopId !== shopId || order.isDeleted) {
    throw new Error('退货原单门店不符');
  }
  const scope = { tenantId, shopId };
  const { billNo } = order;
  // All versions are kept, not just the latest: the opening is usually superseded, and an exchange
  // may name the id of any version.
  const history = listHistoryByBillNo(database, SalesOrder, { tenantId, billNo }).filter(isLiveIn(shopId));
  // Payment and customer are read from this event. If a sale was opened with 36 paid of 36 and a
  // later version says 0 paid, the refund method still follows the opening.
  const opening = history.find((row) => row.event_type === 'created');
  if (!opening) throw new Error('未找到开单事件');

  const lineHistory = historyByBillNo(database, SalesOrderDetail, { tenantId, billNo }).rows();
  // Gives the lines as first sold, and a map from the id of every line version to the id of its
  // opening line. With versions red1 and red2 of one line, both ids lead to red1.
  const index = indexOriginalSaleLines(lineHistory.filter(isLiveIn(shopId)).map(toSoldLine));
  // Spreads the discount of the bill over its lines: lines of 30 and 10 with 4 off get a net of 27
  // and 9. No exchanges are passed, so `net` stays the full amount sold; returns are reported
  // beside it as `usedAmount`.
  const { orderDetails } = allocateSalesReportAmounts<SoldLine>({
    orders: [toReportOrder(opening)],
    orderDetails: index.openings,
    exchanges: [],
    outDetails: [],
    returnDetails: [],
  });
  // Takes the ids of all versions of header and lines, since with the opening ids alone an
  // exchange that names a later version would be missed.
  const exchanges = findExchangesOf(
    database,
    scope,
    history.map(({ id }) => id),
    [...index.openingIdByEventId.keys()],
  );
  const returned = sumReturned(database, scope, exchanges, index.openingIdByEventId);
  // `returned` is keyed by opening line id, which is also the `source.id` here. A line that never
  // came back has no entry and gets zeros.
  const lines = orderDetails
    .toSorted(({ source: left }, { source: right }) => compareLines(left, right))
    .map(({ source, netAmount }) => ({
      original: source,
      net: netAmount,
      ...(returned.get(source.id) ?? { usedQty: 0, usedAmount: 0 }),
    }));
  const points = querySaleOrderPointsSummary(database, { ...scope, billNo });
  return {
    openingIdByEventId: index.openingIdByEventId,
    method: originalSaleRefundMethod({
      finalAmount: opening.final_amount,
      paidAmount: opening.paid_amount,
      paymentMethod: opening.payment_method,
    }),
    customerId: opening.customer_id,
    originalPointsUsed: points.pointsUsed,
    originalPointsEarned: points.pointsEarned,
    originalLinesForPoints: lines.map(({ original, net }) => ({
      id: original.id,
      lineBusinessId: original.lineBusinessId,
      quantity: original.quantity,
      netAmount: net,
    })),
    priorActiveExchanges: pointsOfExchanges(database, scope, exchanges),
    priorActiveQtyByLine: new Map(
      lines.filter(({ usedQty }) => usedQty > 0).map(({ original, usedQty }) => [original.id, usedQty]),
    ),
    lines,
  };
}

interface ShopScope {
  readonly tenantId: string;
  readonly shopId: string;
}

/**
 * For history rows already in memory. Unlike `liveIn` it lets superseded versions pass, because
 * the opening event is normally one of them.
 */
const isLiveIn = (shopId: string) => (row: { readonly is_deleted: boolean; readonly shop_id: string }) =>
  !row.is_deleted && row.shop_id === shopId;

/** A fixed order, so that all devices take a return from the same line first. */
function compareLines(left: SoldLine, right: SoldLine): number {
  // Ids are compared with `<` and not by locale, which could differ between devices. Two lines
  // with sort order 1 and ids blue and red come out as blue, red.
  if (left.sortOrder !== right.sortOrder) return left.sortOrder - right.sortOrder;
  return left.lineBusinessId < right.lineBusinessId ? -1 : 1;
}

/**
 * For queries on exchanges and their lines: just the current version counts, and a cancelled one
 * gives its goods back to the sale.
 */
const liveIn = (shopId: string) =>
  [
    eq('shop_id', shopId),
    eq('is_latest', true),
    eq('is_deleted', false),
    notEq('event_type', 'cancelled'),
  ] as const;

/** Some exchanges name the sale, others only its lines. */
function findExchangesOf(
  database: Database,
  scope: ShopScope,
  versionIds: readonly string[],
  lineIds: readonly string[],
): ExchangeRow[] {
  const live = liveIn(scope.shopId);
  const ofLines = fetchByTenantAndFieldChunks(
    database,
    SalesExchangeReturnDetail,
    scope.tenantId,
    'original_detail_id',
    lineIds,
    live,
  );
  const billNos = ofLines.map((line) => line.bill_no);
  // Headers found through their lines are queried with the same conditions, so a live line under a
  // cancelled header brings nothing in.
  const exchanges = [
    ...fetchByTenantAndFieldChunks(
      database,
      SalesExchange,
      scope.tenantId,
      'original_order_id',
      versionIds,
      live,
    ),
    ...fetchByTenantAndFieldChunks(database, SalesExchange, scope.tenantId, 'bill_no', billNos, live),
  ];
  // An exchange that names both the sale and its lines is found twice. Keeping one row for each
  // bill number stops its points from being counted double.
  return [...new Map(exchanges.map((row) => [row.bill_no, row])).values()];
}

/**
 * Both figures are positive, also the money.
 */
interface Returned {
  readonly usedQty: number;
  readonly usedAmount: number;
}

/** The returned quantity of each sold line, and the money refunded for it. */
function sumReturned(
  database: Database,
  scope: ShopScope,
  exchanges: readonly ExchangeRow[],
  openingIdByEventId: ReadonlyMap<string, string>,
): Map<string, Returned> {
  const live = liveIn(scope.shopId);
  const billNos = exchanges.map((exchange) => exchange.bill_no);
  // The out lines go in too, although just `returnDetails` is read from the result, because the
  // totals and the discount in an exchange header cover both sides.
  const { returnDetails } = allocateSalesReportAmounts<ExchangeLine>({
    orders: [],
    orderDetails: [],
    exchanges: exchanges.map(toReportExchange),
    outDetails: fetchByTenantAndFieldChunks(
      database,
      SalesExchangeOutDetail,
      scope.tenantId,
      'bill_no',
      billNos,
      live,
    ).map(toReportLine),
    returnDetails: fetchByTenantAndFieldChunks(
      database,
      SalesExchangeReturnDetail,
      scope.tenantId,
      'bill_no',
      billNos,
      live,
    ).map((row) => ({
      ...toReportLine(row),
      originalDetailId: row.original_detail_id,
    })),
  });
  const returned = new Map<string, Returned>();
  for (const { source, netAmount } of returnDetails) {
    const openingId = openingIdByEventId.get(source.originalDetailId ?? '');
    // A returned line that belongs to no line of this sale counts against nothing.
    if (!openingId) continue;
    const { usedQty, usedAmount } = returned.get(openingId) ?? { usedQty: 0, usedAmount: 0 };
    // Returned lines carry a negative net amount, so the sign is turned: -9 adds 9 to
    // `usedAmount`. Several returns of one line add up under the same opening id.
    returned.set(openingId, {
      usedQty: addQuantities(usedQty, source.quantity),
      usedAmount: safeAdd(usedAmount, -netAmount),
    });
  }
  return returned;
}

/**
 * Yields one entry for each exchange, also for one without any points flow, which is summed from
 * an empty list.
 */
function pointsOfExchanges(database: Database, scope: ShopScope, exchanges: readonly ExchangeRow[]) {
  const billNos = exchanges.map((exchange) => exchange.bill_no);
  const flows = queryPointsSummariesByBillNos(database, { ...scope, billNos });
  return billNos.map((billNo) => {
    const { pointsRefunded, pointsClawedBack } = summarizeSalesExchangePointsFromFlows(
      flows.get(billNo) ?? [],
      billNo,
    );
    return { pointsRefunded, pointsClawedBack };
  });
}

/**
 * One type for both sides of an exchange; only return lines fill in `originalDetailId`.
 */
interface ExchangeLine extends ReportLine {
  readonly quantity: number;
  readonly originalDetailId?: string | null;
}

function toReportLine(
  row: RowOf<SalesOrderDetail> | RowOf<SalesExchangeOutDetail> | RowOf<SalesExchangeReturnDetail>,
) {
  return {
    tenantId: row.tenant_id,
    billNo: row.bill_no,
    lineBusinessId: row.line_business_id,
    amount: row.amount,
    quantity: row.quantity,
    isPackPrice: row.is_pack_price,
    packRatio: row.pack_ratio,
    packUnitName: row.pack_unit_name,
  };
}

/**
 * Code and sku can be null in the row, but `SoldLine` promises strings.
 */
function toSoldLine(row: RowOf<SalesOrderDetail>): SoldLine {
  return {
    ...toReportLine(row),
    id: row.id,
    eventType: row.event_type,
    skuBusinessId: row.sku_business_id,
    productBusinessId: row.product_business_id,
    productCode: row.product_code ?? '',
    sku: row.sku ?? '',
    colorName: row.color_name,
    sizeName: row.size_name,
    unitPrice: row.unit_price,
    sortOrder: row.sort_order,
  };
}

function toReportOrder(row: RowOf<SalesOrder>) {
  return {
    tenantId: row.tenant_id,
    billNo: row.bill_no,
    totalAmount: row.total_amount,
    discountAmount: row.discount_amount,
    finalAmount: row.final_amount,
  };
}

/**
 * `netAmount` keeps its sign: an exchange that only takes back goods worth 9 has -9.
 */
function toReportExchange(row: ExchangeRow): ReportExchange {
  return {
    tenantId: row.tenant_id,
    billNo: row.bill_no,
    outTotalAmount: row.out_total_amount,
    returnTotalAmount: row.return_total_amount,
    discountAmount: row.discount_amount,
    netAmount: row.net_amount,
  };
}
