import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  DocumentListPage,
  ExchangeLineSummary,
  ListOptions,
  SalesExchangeListItem,
} from '@marwinto/shared/bridge';
import { DEFAULT_PAYMENT_METHOD, summarizeSalesExchangePointsFromFlows } from '@marwinto/shared/finance';
import {
  fetchByTenantAndFieldChunks,
  type SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
} from '../../database/index.ts';
import { buildDocumentSettlementTarget } from '../../finance/index.ts';
import {
  buildSalesExchangeListQuery,
  fetchDocumentListPage,
  isCancelledRow,
  loadDocumentSettlementFactsBatch,
  loadLineGoods,
  queryPointsSummariesByBillNos,
  resolveAdminDayRange,
  resolveAdminListWindow,
} from '../../reads/index.ts';
import { confirmedRetailMode } from '../../trading/index.ts';

type LineRow = RowOf<SalesExchangeReturnDetail> | RowOf<SalesExchangeOutDetail>;

/** The shop's exchanges, the newest first. Who may not see sales sees none. */
export async function listSalesExchangesPage(
  database: Database,
  scope: CatalogScope,
  keyword = '',
  options: ListOptions = {},
): Promise<DocumentListPage<SalesExchangeListItem>> {
  const { tenantId, shopId, permissions } = scope;
  const window = resolveAdminListWindow(options);
  if (!matchesPermission(permissions, 'sales.view')) return emptyPage(window.offset);
  const query = buildSalesExchangeListQuery(tenantId, {
    ...resolveAdminDayRange(options.startDay, options.endDay),
    shopId,
    searchQuery: keyword,
    hideVoided: options.hideVoided,
    allowAsciiPinyin: true,
  });
  if (!query) return emptyPage(window.offset);
  const { rows, ...page } = await fetchDocumentListPage(database, query, window);
  const exchanges = rows as readonly RowOf<SalesExchange>[];
  return { ...page, items: exchanges.length === 0 ? [] : toItems(database, scope, exchanges) };
}

function emptyPage(nextOffset: number): DocumentListPage<SalesExchangeListItem> {
  return { items: [], hasMore: false, nextOffset };
}

function toItems(
  database: Database,
  scope: CatalogScope,
  exchanges: readonly RowOf<SalesExchange>[],
): SalesExchangeListItem[] {
  const { tenantId, shopId, permissions } = scope;
  const billNos = exchanges.map((exchange) => exchange.bill_no);
  const returned = readLines(database, SalesExchangeReturnDetail, scope, billNos);
  const out = readLines(database, SalesExchangeOutDetail, scope, billNos);
  const goodsOf = loadLineGoods(database, tenantId, [...returned, ...out]);
  const summarize = (row: LineRow): ExchangeLineSummary => ({
    ...goodsOf(row),
    quantity: row.quantity,
    unitPrice: row.unit_price,
    amount: row.amount,
  });
  const returnedByBill = Map.groupBy(returned, (row) => row.bill_no);
  const outByBill = Map.groupBy(out, (row) => row.bill_no);
  const facts = loadDocumentSettlementFactsBatch({
    database,
    table: 'sales_exchanges',
    tenantId,
    headers: exchanges,
    includeEmbeddedCash: false,
  });
  const points = queryPointsSummariesByBillNos(database, { tenantId, shopId, billNos });
  const isRetail = confirmedRetailMode(tenantId);
  const mayVoid = matchesPermission(permissions, 'sales.return');

  return exchanges.map((exchange) => {
    const { bill_no: billNo, event_type: eventType, net_amount: netAmount } = exchange;
    const { settled = exchange.paid_amount, unpaid = 0 } = facts.get(billNo) ?? {};
    const isSynced = exchange._status === 'synced';
    const isBlocked = isRetail || netAmount <= 0;
    const settlementTarget = exchange.customer_id
      ? buildDocumentSettlementTarget('sales_exchanges', exchange, scope, unpaid, isBlocked)
      : undefined;
    return {
      billNo,
      customerId: exchange.customer_id,
      customerName: exchange.customer_name || '散客',
      billDate: exchange.bill_date,
      returnTotalAmount: exchange.return_total_amount,
      outTotalAmount: exchange.out_total_amount,
      netAmount,
      totalQuantity: exchange.total_quantity,
      discountAmount: exchange.discount_amount,
      paidAmount: settled,
      unpaidAmount: unpaid,
      ...(settlementTarget && { settlementTarget }),
      paymentMethod: exchange.payment_method || DEFAULT_PAYMENT_METHOD,
      eventType,
      cancelled: isCancelledRow(exchange),
      synced: isSynced,
      canVoid: mayVoid && eventType === 'created' && isSynced,
      ...pickPoints(summarizeSalesExchangePointsFromFlows(points.get(billNo) ?? [], billNo)),
      remark: exchange.remark ?? '',
      returnLines: (returnedByBill.get(billNo) ?? []).map(summarize),
      exchangeLines: (outByBill.get(billNo) ?? []).map(summarize),
    };
  });
}

function pickPoints({
  pointsRefunded,
  pointsClawedBack,
  pointsEarned,
}: ReturnType<typeof summarizeSalesExchangePointsFromFlows>) {
  return { pointsRefunded, pointsClawedBack, pointsEarned };
}

function readLines(
  database: Database,
  model: typeof SalesExchangeReturnDetail | typeof SalesExchangeOutDetail,
  { tenantId, shopId }: CatalogScope,
  billNos: readonly string[],
): LineRow[] {
  return fetchByTenantAndFieldChunks<SalesExchangeReturnDetail | SalesExchangeOutDetail>(
    database,
    model,
    tenantId,
    'bill_no',
    billNos,
    [eq('shop_id', shopId), eq('is_latest', true), eq('is_deleted', false)],
  ).sort((left, right) => left.sort_order - right.sort_order);
}
