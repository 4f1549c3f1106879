/*
 * Builds the print options of purchase orders and purchase returns, which follow opposite rules.
 * An order is printed in its latest state, with the settlement computed now, while a return is
 * printed from its opening header and lines. Both share the supplier fields and the mapping of
 * lines. The return also goes through markVoidedPrint, whereas the order takes its voided state
 * straight from its row.
 */
import { type Database, eq, type RowOf } from '@marwinto/object-store';
import {
  findOptionalById,
  listLatestDetailsByBillNo,
  PurchaseOrder,
  PurchaseOrderDetail,
  PurchaseReturn,
  PurchaseReturnDetail,
} from '../../database/index.ts';
import { isCancelledRow, loadDocumentSettlementFacts } from '../../reads/index.ts';
import type { PurchaseOrderPrintOptions, PurchaseReturnPrintOptions } from '../formatters/index.ts';
import { isPartnerDeleted, markVoidedPrint, resolveRequiredPrintBillDate } from './frame.ts';
import { readOpeningHeader, readOpeningLines } from './opening-version.ts';
import { type GoodsTexts, goodsDescriber } from './print-items.ts';

/** The order as it is now, with what is still owed for it. */
export function preparePurchaseOrderPrint(
  database: Database,
  order: RowOf<PurchaseOrder>,
  texts: GoodsTexts,
): PurchaseOrderPrintOptions {
  const { tenant_id: tenantId, bill_no: billNo } = order;
  const isVoided = isCancelledRow(order);
  // Settled and unpaid come from the same call, so the paid amount and the balance on the ticket
  // rest on the same facts.
  const { settled, unpaid } = loadDocumentSettlementFacts({
    database,
    table: 'purchase_orders',
    tenantId,
    header: order,
    includeEmbeddedCash: false,
  });
  const lines = listLatestDetailsByBillNo(database, PurchaseOrderDetail, { tenantId, billNo });
  // A cancelled order owes nothing whatever the facts say, and an overpaid one shows 0 instead of
  // a negative balance: unpaid -20 prints as 0.
  return {
    ...supplierDocument(database, 'purchase_orders', order),
    isVoided,
    items: printLines(database, tenantId, lines, texts),
    subtotal: order.total_amount,
    discount: order.discount_amount,
    total: order.final_amount,
    paidAmount: settled,
    balanceDue: isVoided ? 0 : Math.max(0, unpaid),
  };
}

/** The return as it was made. */
export function preparePurchaseReturnPrint(
  database: Database,
  current: RowOf<PurchaseReturn>,
  texts: GoodsTexts,
): PurchaseReturnPrintOptions {
  const key = { tenantId: current.tenant_id, billNo: current.bill_no };
  const opening = readOpeningHeader(database, PurchaseReturn, current);
  // The latest lines are loaded even though the opening ones are preferred, because
  // readOpeningLines returns them when no created lines exist.
  const currentLines = listLatestDetailsByBillNo(database, PurchaseReturnDetail, key);
  const lines = readOpeningLines(database, PurchaseReturnDetail, key, currentLines);
  // The link to the purchase order is taken from the current row, not from the opening one. No
  // condition on is_deleted is passed, and if no order is found the original number stays
  // undefined.
  const order = findOptionalById(
    database.collection(PurchaseOrder),
    current.original_order_id ?? '',
    eq('tenant_id', key.tenantId),
  );
  // The key identifies the stored document, so the check for voiding concerns its present state
  // although the printed figures come from the opening.
  return markVoidedPrint(database, 'purchase_returns', key, {
    ...supplierDocument(database, 'purchase_returns', opening),
    originalBillNo: order?.billNo,
    items: printLines(database, key.tenantId, lines, texts),
    total: opening.total_amount,
  });
}

function supplierDocument(
  database: Database,
  table: 'purchase_orders' | 'purchase_returns',
  header: RowOf<PurchaseOrder> | RowOf<PurchaseReturn>,
) {
  // The creation time backs up a missing bill date. A missing or empty supplier name is replaced
  // with a fixed text, so the field is never blank.
  return {
    billNo: header.bill_no,
    billDate: resolveRequiredPrintBillDate(header.bill_date, header.created_at),
    supplierName: header.supplier_name || '未知供应商',
    partnerDeleted: isPartnerDeleted(database, table, header.tenant_id, header.supplier_id),
    remark: header.remark ?? undefined,
  };
}

function printLines(
  database: Database,
  tenantId: string,
  lines: readonly (RowOf<PurchaseOrderDetail> | RowOf<PurchaseReturnDetail>)[],
  texts: GoodsTexts,
) {
  const describe = goodsDescriber(database, tenantId, lines, texts);
  // The describer supplies names and units; quantity, price and amount are copied from the line as
  // stored and not recalculated.
  return lines.map((line) => ({
    ...describe(line),
    quantity: line.quantity,
    unitPrice: line.unit_price,
    amount: line.amount,
  }));
}
