/*
 * Explains one product's ranking figures bill by bill. It first finds the numbers of all bills
 * that name the product, then uses them to narrow both the sold lines and the headers of the
 * period. The lines are grouped by bill number and joined to the headers in memory, and sumProduct
 * works out the figures of each bill.
 */
import type { Database } from '@marwinto/object-store';
import { MAY_NOT } from '@marwinto/shared/access';
import type { CatalogScope, ProductDocument, ReportRange, StaffDocument } from '@marwinto/shared/bridge';
import { activeHeaderWhere, type DocumentScope } from './document-sums.ts';
import { resolveReportPermissions } from './permissions.ts';
import { resolveReportScope } from './range.ts';
import { readSoldLines } from './sold-lines.ts';
import { sumProduct } from './top-sellers.ts';

/** The bills behind the figures of one product, the newest first: together they make up its figures in the ranking. */
export function readProductDocuments(
  database: Database,
  scope: CatalogScope,
  range: ReportRange,
  productBusinessId: string,
): ProductDocument[] {
  const { canViewProduct, canViewSales, canViewProfit } = resolveReportPermissions(scope.permissions);
  // The bills name customers, and what colleagues have sold.
  if (!canViewProduct || !canViewSales) throw new Error(MAY_NOT.readProductDocuments);
  // These are only candidates, from any time and in any state. The period and the state of the
  // bill are applied by the reads that follow.
  const billNos = findBills(database, scope.tenantId, productBusinessId);
  const period = { ...resolveReportScope(scope, range), billNos };
  // A bill can hold other goods too, so their lines are dropped before anything is summed.
  const lines = readSoldLines(database, period, 'bill').filter(
    (line) => line.productBusinessId === productBusinessId,
  );
  const byBill = Map.groupBy(lines, ({ billNo }) => billNo);
  // Going through the headers keeps their order by date. A header without a remaining line of the
  // product yields an empty array and so disappears.
  return readHeaders(database, period).flatMap((header) => {
    const ofBill = byBill.get(header.billNo);
    if (!ofBill) return [];
    const { quantity, salesAmount, profit } = sumProduct(productBusinessId, ofBill);
    return [{ ...header, quantity, salesAmount, profit: canViewProfit ? profit : null }];
  });
}

const LINES = ['sales_order_details', 'sales_exchange_out_details', 'sales_exchange_return_details'];

/** The bills of all times with the product. Very old lines name their SKU alone. */
function findBills({ storage }: Database, tenantId: string, productBusinessId: string): string[] {
  // Two selects for each table: by the product on the line, and by the SKUs that belong to the
  // product.
  const selects = LINES.flatMap((details) => [
    `select bill_no as billNo from ${details} where tenant_id = ? and product_business_id = ?`,
    `select d.bill_no from product_skus k cross join ${details} d on d.sku_business_id = k.business_id
    where k.tenant_id = ? and k.product_business_id = ?`,
  ]);
  // Plain union, not union all: a line that names both product and SKU is found twice, but its
  // bill must be listed once.
  const bills = storage.all<{ billNo: string }>(
    selects.join('\nunion '),
    selects.flatMap(() => [tenantId, productBusinessId]),
  );
  return bills.map(({ billNo }) => billNo);
}

function readHeaders(
  { storage }: Database,
  scope: DocumentScope,
): Omit<ProductDocument, 'quantity' | 'salesAmount' | 'profit'>[] {
  const isActive = activeHeaderWhere(scope);
  const select = (headers: string, documentType: StaffDocument['documentType']): string =>
    `select h.bill_no as billNo, '${documentType}' as documentType,
      coalesce(nullif(h.customer_name, ''), '散客') as customerName, h.bill_date as billDate
    from ${headers} h where ${isActive.sql}`;
  // Both halves of the union have the same condition, so its parameters are given twice.
  return storage.all(
    `${select('sales_orders', 'sales_order')} union all ${select('sales_exchanges', 'sales_exchange')}
    order by billDate desc`,
    [...isActive.params, ...isActive.params],
  );
}
