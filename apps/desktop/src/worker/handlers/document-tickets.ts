import { findLatestHeaderByBillNo, Receipt, SalesExchange, SalesOrder } from '@marwinto/client-core/database';
import { type PrintCommand, renderDocumentTicketByBillNo } from '@marwinto/client-core/printing';
import { eq } from '@marwinto/object-store';
import {
  hasAllPermissions,
  hasAnyPermission,
  matchesPermission,
  PURCHASE_PRICE_PERMISSION,
  SENSITIVE_INVENTORY_VIEW_PERMISSION,
} from '@marwinto/shared/access';
import type { CatalogScope, DocKind, DocumentTicket, TicketPrintContext } from '@marwinto/shared/bridge';
import { embeddedFinancialSourceTable } from '@marwinto/shared/finance';
import { type DocumentCenterType, permittedDocumentCenterCategories } from '@marwinto/shared/vocabulary';
import type { HandlerDeps } from './family.ts';

/** The category of the document centre whose right shows a document of this kind. */
const CATEGORY_OF_KIND: Readonly<Partial<Record<DocKind, DocumentCenterType>>> = {
  receipt: 'receipt',
  payment: 'payment',
  expense: 'expense',
  inventoryCheck: 'inventoryCheck',
  inventoryTransfer: 'inventoryTransfer',
};

/** The documents that receipts are written with. */
const KIND_OF_TABLE: Readonly<Partial<Record<string, DocKind>>> = {
  sales_orders: 'salesOrder',
  sales_exchanges: 'salesExchange',
};

export async function readDocumentTicket(
  deps: HandlerDeps,
  scope: CatalogScope,
  kind: DocKind,
  billNo: string,
  printContext: TicketPrintContext,
): Promise<DocumentTicket<PrintCommand>> {
  await assertMayViewTicket(deps, scope, kind, billNo.trim());
  const hidesStock = !matchesPermission(scope.permissions, SENSITIVE_INVENTORY_VIEW_PERMISSION);
  return renderDocumentTicketByBillNo(deps.database, scope, { kind, billNo, printContext, hidesStock });
}

export async function assertMayViewTicket(
  deps: HandlerDeps,
  scope: CatalogScope,
  kind: DocKind,
  billNo: string,
): Promise<void> {
  if (!(await canViewTicket(deps, scope, kind, billNo))) throw new Error('当前账号无权查看该单据');
}

async function canViewTicket(
  deps: HandlerDeps,
  scope: CatalogScope,
  kind: DocKind,
  billNo: string,
): Promise<boolean> {
  const { permissions, userId } = scope;
  switch (kind) {
    case 'salesOrder': {
      const order = await findJustSettled(deps, scope, SalesOrder, billNo);
      return order && order.created_by !== userId
        ? hasAllPermissions(permissions, ['sales.view', 'sensitive.order.view_others'])
        : hasAnyPermission(permissions, ['sales.view', 'sales.create']);
    }
    case 'salesExchange':
      await findJustSettled(deps, scope, SalesExchange, billNo);
      return hasAnyPermission(permissions, ['sales.view', 'sales.return']);
    case 'purchaseOrder':
    case 'purchaseReturn':
      return hasAllPermissions(permissions, ['goods.purchase.view', PURCHASE_PRICE_PERMISSION]);
    default:
      return (
        permittedDocumentCenterCategories(permissions).some(({ id }) => id === CATEGORY_OF_KIND[kind]) &&
        (kind !== 'receipt' || (await canViewSaleOfReceipt(deps, scope, billNo)))
      );
  }
}

/** Whether the user may see the sale that a receipt paid, because the receipt tells its customer and total. */
async function canViewSaleOfReceipt(
  deps: HandlerDeps,
  scope: CatalogScope,
  billNo: string,
): Promise<boolean> {
  const receipt = deps.database
    .collection(Receipt)
    .query(eq('tenant_id', scope.tenantId), eq('bill_no', billNo))
    .firstRow();
  if (!receipt) return true;
  const kind = KIND_OF_TABLE[embeddedFinancialSourceTable('receipts', receipt.reference_type) ?? ''];
  return !kind || (await canViewTicket(deps, scope, kind, receipt.reference_no));
}

/** A bill that the server has settled itself comes here with the next synchronisation: the customer waits for it. */
async function findJustSettled(
  { database, syncAfterOnlineWrite }: HandlerDeps,
  { tenantId, online }: CatalogScope,
  model: typeof SalesOrder | typeof SalesExchange,
  billNo: string,
) {
  const find = () =>
    findLatestHeaderByBillNo<SalesOrder | SalesExchange>(database, model, { tenantId, billNo });
  const found = find();
  if (found || !online || !billNo) return found;
  await syncAfterOnlineWrite();
  return find();
}
