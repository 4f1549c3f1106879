import type { Database, RowOf } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  DocumentListPage,
  ListOptions,
  SalesExchangeListItem,
} from '@marwinto/shared/bridge';
import {
  DEFAULT_PAYMENT_METHOD,
  summarizeSalesExchangePointsFromFlows,
  toVoidedMoney,
} from '@marwinto/shared/finance';
import {
  type SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
} from '../../database/index.ts';
import { buildDocumentSettlementTarget } from '../../finance/index.ts';
import {
  buildSalesExchangeListQuery,
  isCancelledRow,
  loadDocumentSettlementFactsBatch,
  loadListedLines,
  queryPointsSummariesByBillNos,
  readDeskListPage,
  resolveAdminDayRange,
} from '../../reads/index.ts';
import { confirmedRetailMode } from '../../tenant-settings/index.ts';

type LineRow = RowOf<SalesExchangeReturnDetail> | RowOf<SalesExchangeOutDetail>;

/** The shop's exchanges, the newest first. A user who may not see sales gets none. */
export async function listSalesExchangesPage(
  database: Database,
  scope: CatalogScope,
  keyword = '',
  options: ListOptions = {},
): Promise<DocumentListPage<SalesExchangeListItem>> {
  const { tenantId, shopId, permissions } = scope;
  const query = matchesPermission(permissions, 'sales.view')
    ? buildSalesExchangeListQuery(tenantId, {
        ...resolveAdminDayRange(options.startDay, options.endDay),
        shopId,
        permissions,
        searchQuery: keyword,
        hideVoided: options.hideVoided,
        allowAsciiPinyin: true,
      })
    : undefined;
  return readDeskListPage(database, query, options, (exchanges: readonly RowOf<SalesExchange>[]) =>
    toItems(database, scope, exchanges),
  );
}

function toItems(
  database: Database,
  scope: CatalogScope,
  exchanges: readonly RowOf<SalesExchange>[],
): SalesExchangeListItem[] {
  const { tenantId, shopId, permissions } = scope;
  const billNos = exchanges.map((exchange) => exchange.bill_no);
  const bills = { tenantId, shopId, billNos };
  const returnLinesOf = loadListedLines(database, SalesExchangeReturnDetail, bills, describeTradedLine);
  const outLinesOf = loadListedLines(database, SalesExchangeOutDetail, bills, describeTradedLine);
  const facts = loadDocumentSettlementFactsBatch({
    database,
    table: 'sales_exchanges',
    tenantId,
    headers: exchanges,
    includeEmbeddedCash: false,
  });
  const points = queryPointsSummariesByBillNos(database, bills);
  const isRetail = confirmedRetailMode(tenantId);
  const mayVoid = matchesPermission(permissions, 'sales.return');

  return exchanges.map((exchange) => {
    const { bill_no: billNo, event_type: eventType, net_amount: netAmount } = exchange;
    const {
      settled = exchange.paid_amount,
      linkedReturnCredit: returnCredit = 0,
      unpaid = 0,
    } = facts.get(billNo) ?? {};
    const isSynced = exchange._status === 'synced';
    const paymentMethod = exchange.payment_method || DEFAULT_PAYMENT_METHOD;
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
      returnCredit,
      unpaidAmount: unpaid,
      ...(settlementTarget && { settlementTarget }),
      paymentMethod,
      eventType,
      cancelled: isCancelledRow(exchange),
      synced: isSynced,
      canVoid: mayVoid && eventType === 'created' && isSynced,
      voidedMoney: toVoidedMoney(
        'customer',
        exchange.paid_amount,
        netAmount > 0 ? settled : exchange.paid_amount,
        paymentMethod,
      ),
      ...pickPoints(summarizeSalesExchangePointsFromFlows(points.get(billNo) ?? [], billNo)),
      remark: exchange.remark ?? '',
      returnLines: returnLinesOf(billNo),
      exchangeLines: outLinesOf(billNo),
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

function describeTradedLine({ quantity, unit_price: unitPrice, amount }: LineRow) {
  return { quantity, unitPrice, amount };
}
