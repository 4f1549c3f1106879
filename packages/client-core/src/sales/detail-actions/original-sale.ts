import { type Database, eq, type RowOf } from '@marwinto/object-store';
import { hasAnyPermission } from '@marwinto/shared/access';
import type { CatalogScope, OriginalSale } from '@marwinto/shared/bridge';
import { buildPackDetailFieldsFromSnapshot } from '@marwinto/shared/pricing';
import {
  latestHeaderByBillNo,
  listLatestDetailsByBillNo,
  SalesOrder,
  SalesOrderDetail,
  ValidationError,
} from '../../database/index.ts';
import { buildDocumentSettlementTarget } from '../../finance/index.ts';
import {
  baseUnitDisplayFields,
  fetchProductBaseUnitsForHistoryBatch,
  isCancelledRow,
  loadDocumentSettlementFacts,
  readDefaultBaseUnit,
} from '../../reads/index.ts';
import { loadLinkedSalesExchangeBlockers } from '../../return-sources/index.ts';
import { findConfirmedRetailSettlement } from '../../tenant-settings/index.ts';
import {
  loadSalesOrderVoidLinkedReceiptContext,
  mayVoidReceiptsOfSales,
  readVoidedMoney,
} from '../cancel/index.ts';

export type SaleDetailScope = Pick<CatalogScope, 'tenantId' | 'shopId' | 'userId' | 'permissions'>;
type OrderRow = RowOf<SalesOrder>;

const VIEWERS = ['sales.view', 'sales.create', 'sales.return'];

/** The current version of a sale of this shop. A sale that the user may not see fails like an unknown number. */
export function requireSaleOfShop(
  database: Database,
  { tenantId, shopId, permissions }: SaleDetailScope,
  billNo: string,
): OrderRow {
  const order = hasAnyPermission(permissions, VIEWERS)
    ? latestHeaderByBillNo(database, SalesOrder, { tenantId, billNo }).with(eq('shop_id', shopId)).firstRow()
    : null;
  if (!order) throw new ValidationError('本门店未找到该销售单');
  return order;
}

export function readOriginalSale(
  database: Database,
  scope: SaleDetailScope,
  order: OrderRow,
): Omit<OriginalSale, 'returnQuantity'> {
  const { tenantId, shopId } = scope;
  const billNo = order.bill_no;
  const query = { database, table: 'sales_orders', tenantId, header: order } as const;
  const facts = loadDocumentSettlementFacts({ ...query, includeEmbeddedCash: false });
  const { settled, unpaid, linkedReturnCredit: returnCredit } = facts;
  const isReturned = loadLinkedSalesExchangeBlockers(database, { tenantId, billNo }).length > 0;
  const { items } = loadSalesOrderVoidLinkedReceiptContext({ database, tenantId, shopId, billNo });
  const takesReceipts = mayVoidReceiptsOfSales(scope.permissions);
  // Until the server has confirmed how the shop settles, nothing can be collected either.
  const takesDebts = findConfirmedRetailSettlement(tenantId)?.enabled === false;
  const isBlocked = isReturned || !takesDebts;
  const target = buildDocumentSettlementTarget('sales_orders', order, scope, unpaid, isBlocked);
  return {
    billNo,
    ...(order.customer_name && { customerName: order.customer_name }),
    ...(isCancelledRow(order) && { cancelled: true }),
    lines: readLines(database, tenantId, billNo),
    paid: order.paid_amount,
    ...(order.payment_method && { paymentMethod: order.payment_method }),
    settled,
    returnCredit,
    ...(target && { settlementTarget: { ...target, customerId: order.customer_id } }),
    voidLinkedReceipts: items,
    voidedMoney: readVoidedMoney(database, order, items, (receipt) =>
      takesReceipts && receipt.scope === 'single' ? 'voided' : 'kept',
    ),
  };
}

function readLines(database: Database, tenantId: string, billNo: string): OriginalSale['lines'] {
  const rows = listLatestDetailsByBillNo(database, SalesOrderDetail, { tenantId, billNo });
  const productIds = rows.map((row) => row.product_business_id);
  const units = fetchProductBaseUnitsForHistoryBatch(database, tenantId, productIds);
  const defaultUnit = readDefaultBaseUnit(tenantId);
  return rows.map((row) => ({
    code: row.product_code ?? '',
    colorName: row.color_name ?? '',
    sizeName: row.size_name ?? '',
    quantity: row.quantity,
    unitPrice: row.unit_price,
    ...buildPackDetailFieldsFromSnapshot({
      isPackPrice: row.is_pack_price,
      packRatio: row.pack_ratio,
      packUnitName: row.pack_unit_name,
    }),
    ...baseUnitDisplayFields(units.get(row.product_business_id ?? ''), defaultUnit),
  }));
}
