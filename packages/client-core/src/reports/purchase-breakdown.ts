/*
 * Breaks the purchases of a period down by supplier and by order. readPurchaseBreakdown checks the
 * permissions, verifies the documents and then builds both lists. For the suppliers, amounts and
 * goods are read separately for purchases and returns, given their signs and merged by supplier id
 * in memory. Orders get their later settlements added, and from these their status. Supplier names
 * are masked last, on the finished rows.
 */
import { type Database, oneOf } from '@marwinto/object-store';
import type {
  CatalogScope,
  PurchaseBreakdown,
  PurchaseOrderReportRow,
  ReportRange,
  SupplierPurchases,
} from '@marwinto/shared/bridge';
import { resolveEffectiveDocumentStatus } from '@marwinto/shared/finance';
import {
  centsToUnit,
  quantityFromTicks,
  safeAdd,
  sqlRoundHalfUpCents,
  sqlRoundHalfUpQuantityTicks,
} from '@marwinto/shared/money';
import { DELETED_SUPPLIER_PREFIX, resolveSupplierDisplayName } from '@marwinto/shared/statements';
import { formatContinuousTotal, resolveContinuousTotalUnit } from '@marwinto/shared/units';
import { Supplier } from '../database/index.ts';
import { loadOrderDecoupledNetMap, mayViewPartners, PARTNER_NOUNS } from '../reads/index.ts';
import { activeHeaderWhere, type DocumentScope, IS_MEASURED_LINE, sumDocuments } from './document-sums.ts';
import { resolveReportPermissions } from './permissions.ts';
import { resolveReportScope } from './range.ts';

/** The suppliers from whom the shop has bought, and each order with its paid amount. */
export async function readPurchaseBreakdown(
  database: Database,
  scope: CatalogScope,
  range: ReportRange,
): Promise<PurchaseBreakdown> {
  const { canViewPurchase, canViewCost } = resolveReportPermissions(scope.permissions);
  if (!canViewPurchase || !canViewCost) throw new Error('无权查看采购报表明细');
  const period = resolveReportScope(scope, range);
  // The check and both lists share one read. The check comes first, so neither list is built when
  // it throws.
  return database.read(() => {
    // Fails if a document doesn't add up.
    sumDocuments(database, 'purchases', period);
    return {
      suppliers: hideSuppliers(scope, rankSuppliers(database, period)),
      orders: hideSuppliers(scope, listOrders(database, period)),
    };
  });
}

function hideSuppliers<Row extends { readonly supplierName: string }>(
  scope: CatalogScope,
  rows: readonly Row[],
): readonly Row[] {
  // Only the name is replaced; the order of the rows and their amounts stay as they are.
  if (mayViewPartners(scope, 'supplier')) return rows;
  return rows.map((row) => ({ ...row, supplierName: PARTNER_NOUNS.supplier }));
}

/** The two sides of trade with suppliers: what came in (1) and what went back (-1). */
const SIDES = [
  { headers: 'purchase_orders', details: 'purchase_order_details', amount: 'final_amount', sign: 1 },
  { headers: 'purchase_returns', details: 'purchase_return_details', amount: 'total_amount', sign: -1 },
] as const;
type Side = (typeof SIDES)[number];

interface SupplierTotal {
  readonly supplierId: string;
  readonly supplierName: string;
  /**
   * Not yet signed: returns are positive here too, and rankSuppliers applies the sign.
   */
  readonly cents: number;
  readonly documents: number;
}

interface SupplierGoods {
  readonly supplierId: string;
  /** The unit of goods sold by weight, length or area. */
  readonly unit: string | null;
  /**
   * Also unsigned as read; the sign of the side is applied before the goods are grouped.
   */
  readonly ticks: number;
}

/** The purchases by supplier, the largest amount first. */
function rankSuppliers(database: Database, scope: DocumentScope): SupplierPurchases[] {
  // Purchases come before returns, and grouping keeps that order. The first entry of a supplier is
  // therefore his purchases, if he has any in the period, and otherwise his returns.
  const totals = SIDES.flatMap((side) =>
    readTotals(database, scope, side).map((total) => ({ ...total, sign: side.sign })),
  );
  const goods = SIDES.flatMap((side) =>
    readGoods(database, scope, side).map((each) => ({ ...each, ticks: side.sign * each.ticks })),
  );
  const goodsOf = Map.groupBy(goods, ({ supplierId }) => supplierId);
  const bySupplier = Map.groupBy(totals, ({ supplierId }) => supplierId);
  // Loads just the suppliers that occur in the totals, in one query.
  const suppliers = database
    .collection(Supplier)
    .query(oneOf('id', [...bySupplier.keys()]))
    .rows();
  // A deleted supplier has lost his name, but his bills still have it.
  const named = suppliers.filter(({ name }) => !name.startsWith(DELETED_SUPPLIER_PREFIX));
  const names = new Map(named.map(({ id, name }) => [id, name]));

  // Purchases of 1000 and returns of 200 give an amount of 800. A supplier with returns alone gets
  // a negative amount and an order count of 0, since only the purchase side counts orders.
  return Array.from(bySupplier, ([supplierId, sides]) => {
    const delivered = goodsOf.get(supplierId) ?? [];
    const purchaseQuantity = quantityFromTicks(delivered.reduce((sum, { ticks }) => sum + ticks, 0));
    // The units of returned goods take part too, and goods that aren't measured contribute null.
    const unit = resolveContinuousTotalUnit(delivered.map((each) => each.unit));
    const weighedQuantityText = formatContinuousTotal(purchaseQuantity, unit);
    return {
      supplierId,
      supplierName: resolveSupplierDisplayName(sides[0]?.supplierName ?? '', names.get(supplierId)),
      purchaseAmount: centsToUnit(sides.reduce((sum, { sign, cents }) => sum + sign * cents, 0)),
      purchaseQuantity,
      orderCount: sides.find(({ sign }) => sign === 1)?.documents ?? 0,
      ...(weighedQuantityText && { weighedQuantityText }),
    };
  }).sort((left, right) => right.purchaseAmount - left.purchaseAmount);
}

/** Sums documents that have lines. SQLite takes the name from the row of the only maximum, which is the newest. */
function readTotals(
  { storage }: Database,
  scope: DocumentScope,
  { headers, details, amount }: Side,
): SupplierTotal[] {
  const isActive = activeHeaderWhere(scope);
  // The column newest is there only to steer which row the name comes from; a second min or max
  // would make that row uncertain. The lines are tested with exists because a join would repeat
  // the header: an order of 100 with 3 lines would count as 300.
  return storage.all<SupplierTotal>(
    `select h.supplier_id as supplierId, h.supplier_name as supplierName, max(h.bill_date) as newest,
      count(*) as documents, sum(${sqlRoundHalfUpCents(`h.${amount}`)}) as cents
    from ${headers} h where ${isActive.sql} and exists (select 1 from ${details} d
      where d.bill_no = h.bill_no and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0)
    group by h.supplier_id`,
    isActive.params,
  );
}

function readGoods({ storage }: Database, scope: DocumentScope, { headers, details }: Side): SupplierGoods[] {
  const isActive = activeHeaderWhere(scope);
  // There is no else, so lines that aren't measured get null and form one group per supplier.
  const unit = `case when ${IS_MEASURED_LINE} then trim(d.pack_unit_name) end`;
  // Here the join is wanted, as the quantities lie on the lines. One supplier can yield several
  // rows, one for each unit.
  return storage.all<SupplierGoods>(
    `select h.supplier_id as supplierId, ${unit} as unit, sum(${sqlRoundHalfUpQuantityTicks('d.quantity')}) as ticks
    from ${headers} h cross join ${details} d on d.bill_no = h.bill_no
      and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0
    where ${isActive.sql} group by h.supplier_id, unit`,
    isActive.params,
  );
}

interface OrderRow extends Omit<PurchaseOrderReportRow, 'totalQuantity' | 'status'> {
  readonly storedStatus: string | null;
  readonly ticks: number;
}

/** The orders, the newest first. Amounts that were settled after an order was written count as paid too. */
function listOrders(database: Database, scope: DocumentScope): PurchaseOrderReportRow[] {
  const { tenantId } = scope;
  const isActive = activeHeaderWhere(scope);
  const table = 'purchase_orders';
  // The quantity comes from a subquery, so each order stays a single row, and one without lines is
  // still listed, with quantity 0. The supplier totals leave such an order out.
  const orders = database.storage.all<OrderRow>(
    `select h.id, h.bill_no as billNo, h.bill_date as billDate, h.supplier_id as supplierId,
      h.supplier_name as supplierName, h.final_amount as finalAmount, coalesce(h.paid_amount, 0) as paidAmount,
      h.status as storedStatus, coalesce((select sum(${sqlRoundHalfUpQuantityTicks('d.quantity')})
        from purchase_order_details d where d.bill_no = h.bill_no
          and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0), 0) as ticks
    from ${table} h where ${isActive.sql} order by h.bill_date desc`,
    isActive.params,
  );
  const billNos = orders.map(({ billNo }) => billNo);
  // Fetches the later settlements of all listed orders in one call, keyed by bill number.
  const linked = loadOrderDecoupledNetMap({ database, table, tenantId, billNos });
  return orders.map(({ storedStatus: status, ticks, ...order }) => {
    // For an order of 500 with 200 paid on the document and 300 settled later, this gives 500. An
    // order without later settlements keeps its own paid amount.
    const paidAmount = safeAdd(order.paidAmount, linked.get(order.billNo) ?? 0);
    // The status is worked out from the stored status and the paid amount just computed, not from
    // the one on the document.
    const amounts = { totalAmount: order.finalAmount, settledAmount: paidAmount };
    return {
      ...order,
      paidAmount,
      totalQuantity: quantityFromTicks(ticks),
      status: resolveEffectiveDocumentStatus({ status, documentType: table, ...amounts }),
    };
  });
}
