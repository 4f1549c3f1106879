import type { Database, ModelClass, RowOf } from '@marwinto/object-store';
import { matchesPermission, PURCHASE_PRICE_PERMISSION } from '@marwinto/shared/access';
import type {
  CatalogScope,
  DocumentListPage,
  ListOptions,
  PurchaseOrderListItem,
  PurchaseReturnListItem,
} from '@marwinto/shared/bridge';
import { getOrderUnpaid } from '@marwinto/shared/documents';
import { toVoidedMoney } from '@marwinto/shared/finance';
import {
  type PurchaseOrder,
  PurchaseOrderDetail,
  type PurchaseReturn,
  PurchaseReturnDetail,
  ValidationError,
} from '../../database/index.ts';
import { buildDocumentSettlementTarget } from '../../finance/index.ts';
import {
  buildBaseOrderListQuery,
  buildPurchaseReturnListQuery,
  isCancelledRow,
  loadDocumentSettlementFactsBatch,
  loadListedLines,
  loadPurchaseMethods,
  readDeskListPage,
  resolveAdminDayRange,
} from '../../reads/index.ts';

type LineModel = ModelClass<PurchaseOrderDetail | PurchaseReturnDetail>;

/** The shop's purchase orders, the newest first. */
export async function listPurchaseOrdersPage(
  database: Database,
  scope: CatalogScope,
  keyword = '',
  options: ListOptions = {},
): Promise<DocumentListPage<PurchaseOrderListItem>> {
  assertMayView(scope, '进货单');
  const { tenantId } = scope;
  const query = buildBaseOrderListQuery('purchase_orders', {
    ...filtersOf(scope, keyword, options),
    tenantId,
    isLatestOnly: true,
    partnerIdField: 'supplier_id',
    partnerNameField: 'supplier_name',
    partnerMasterEntity: 'suppliers',
    detailTableName: 'purchase_order_details',
  });
  return readDeskListPage(database, query, options, (orders: readonly RowOf<PurchaseOrder>[]) =>
    toOrderItems(database, scope, orders),
  );
}

function toOrderItems(
  database: Database,
  scope: CatalogScope,
  orders: readonly RowOf<PurchaseOrder>[],
): PurchaseOrderListItem[] {
  const describe = readDescriptions(database, scope, orders, PurchaseOrderDetail);
  const facts = loadDocumentSettlementFactsBatch({
    database,
    table: 'purchase_orders',
    tenantId: scope.tenantId,
    headers: orders,
    includeEmbeddedCash: false,
  });
  const seesPrices = maySeePrices(scope);
  const billNos = orders.map((order) => order.bill_no);
  const methodOf = loadPurchaseMethods(database, scope.tenantId, billNos);
  return orders.map((order) => {
    const { final_amount: finalAmount, paid_amount: paidAmount } = order;
    const {
      settled = paidAmount,
      linkedReturnCredit: returnCredit = 0,
      unpaid = getOrderUnpaid({ finalAmount, paidAmount }),
    } = facts.get(order.bill_no) ?? {};
    const settlementTarget = order.supplier_id
      ? buildDocumentSettlementTarget('purchase_orders', order, scope, unpaid)
      : undefined;
    return {
      ...describe(order),
      finalAmount: seesPrices ? finalAmount : null,
      paidAmount: settled,
      returnCredit,
      unpaidAmount: seesPrices ? unpaid : null,
      voidedMoney: seesPrices
        ? toVoidedMoney('supplier', -paidAmount, -settled, methodOf(order.bill_no))
        : null,
      ...(settlementTarget && { settlementTarget }),
    };
  });
}

export async function listPurchaseReturnsPage(
  database: Database,
  scope: CatalogScope,
  keyword = '',
  options: ListOptions = {},
): Promise<DocumentListPage<PurchaseReturnListItem>> {
  assertMayView(scope, '采购退货单');
  const query = buildPurchaseReturnListQuery(scope.tenantId, filtersOf(scope, keyword, options));
  return readDeskListPage(database, query, options, (returns: readonly RowOf<PurchaseReturn>[]) => {
    const describe = readDescriptions(database, scope, returns, PurchaseReturnDetail);
    const seesPrices = maySeePrices(scope);
    return returns.map((purchaseReturn) => ({
      ...describe(purchaseReturn),
      totalAmount: seesPrices ? purchaseReturn.total_amount : null,
    }));
  });
}

function assertMayView({ permissions }: CatalogScope, label: string): void {
  if (matchesPermission(permissions, 'goods.purchase.view')) return;
  throw new ValidationError(`当前账号无权查看${label}`);
}

function maySeePrices({ permissions }: CatalogScope): boolean {
  return matchesPermission(permissions, PURCHASE_PRICE_PERMISSION);
}

function filtersOf({ shopId, permissions }: CatalogScope, searchQuery: string, options: ListOptions) {
  return {
    ...resolveAdminDayRange(options.startDay, options.endDay),
    shopId,
    permissions,
    searchQuery,
    hideVoided: options.hideVoided,
    allowAsciiPinyin: true,
  };
}

/** The fields that orders and returns have in common in their lists. The lines of all are read at once. */
function readDescriptions(
  database: Database,
  scope: CatalogScope,
  documents: readonly (RowOf<PurchaseOrder> | RowOf<PurchaseReturn>)[],
  lineModel: LineModel,
) {
  const { tenantId, shopId, permissions } = scope;
  const seesPrices = maySeePrices(scope);
  const billNos = documents.map((document) => document.bill_no);
  const linesOf = loadListedLines(database, lineModel, { tenantId, shopId, billNos }, (line) => ({
    quantity: line.quantity,
    unitPrice: seesPrices ? line.unit_price : null,
    amount: seesPrices ? line.amount : null,
  }));
  const mayVoid = matchesPermission(permissions, 'goods.purchase.void');

  return (document: (typeof documents)[number]) => {
    const isSynced = document._status === 'synced';
    // Another client's approval changes nothing that the list shows.
    const eventType = document.event_type === 'approved' ? 'modified' : document.event_type;
    return {
      billNo: document.bill_no,
      supplierId: document.supplier_id,
      supplierName: document.supplier_name,
      billDate: document.bill_date,
      totalQuantity: document.total_quantity,
      eventType,
      cancelled: isCancelledRow(document),
      synced: isSynced,
      canVoid: mayVoid && eventType === 'created' && isSynced,
      remark: document.remark || null,
      lines: linesOf(document.bill_no),
    };
  };
}
