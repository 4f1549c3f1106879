/*
 * Reads purchase and return lines with their net amounts. readPurchases loads headers and lines of
 * both kinds, allocatePurchaseReportAmounts spreads the header amounts over the lines, and
 * readPurchasedLines joins the two results into one flat list, with purchases ahead of returns.
 */
import type { Database } from '@marwinto/object-store';
import {
  allocatePurchaseReportAmounts,
  type PurchaseReportSlices,
  type ReportLine,
} from '@marwinto/shared/reports';
import { activeHeaderWhere, type DocumentScope } from './document-sums.ts';

interface StoredLine extends ReportLine {
  readonly quantity: number;
  readonly supplierName: string | null;
  readonly productBusinessId: string | null;
  readonly productCode: string | null;
  readonly skuBusinessId: string;
  readonly sku: string | null;
  readonly colorName: string | null;
  readonly sizeName: string | null;
}

/** A line less its share of the order's discount. Goods that went back to the supplier count negative. */
export interface PurchasedLine extends StoredLine {
  /**
   * What is left of the line's amount after the allocation.
   */
  readonly netAmount: number;
}

/** The lines of purchases and returns. Fails if a document doesn't add up. */
export function readPurchasedLines(database: Database, scope: DocumentScope): PurchasedLine[] {
  const { orderDetails, returnDetails } = allocatePurchaseReportAmounts(readPurchases(database, scope));
  // Only the quantity is negated here, so 3 returned pieces become -3. The net amount of a return
  // is taken as the allocation gives it.
  return [
    ...orderDetails.map(({ source, netAmount }) => ({ ...source, netAmount })),
    ...returnDetails.map(({ source, netAmount }) => ({ ...source, netAmount, quantity: -source.quantity })),
  ];
}

function readPurchases({ storage }: Database, scope: DocumentScope): PurchaseReportSlices<StoredLine> {
  const isActive = activeHeaderWhere(scope);
  // The amounts argument is a piece of SQL that has to begin with a comma, or be empty as it is
  // for returns.
  const readHeaders = <Header extends object>(table: string, amounts: string) =>
    storage.all<Header>(
      `select h.tenant_id as tenantId, h.bill_no as billNo, h.supplier_id as supplierId,
        h.supplier_name as supplierName, h.total_amount as totalAmount${amounts} from ${table} h where ${isActive.sql}`,
      isActive.params,
    );
  // Lines are read through their headers under the same condition as readHeaders, so no line
  // arrives without its header. The supplier's name comes from the header, and an empty one
  // becomes null.
  const readLines = (headers: string, details: string) =>
    storage.all<StoredLine>(
      `select d.tenant_id as tenantId, d.bill_no as billNo, d.line_business_id as lineBusinessId, d.amount,
        d.quantity, nullif(h.supplier_name, '') as supplierName, d.product_business_id as productBusinessId,
        d.product_code as productCode, d.sku_business_id as skuBusinessId, d.sku, d.color_name as colorName,
        d.size_name as sizeName
      from ${headers} h cross join ${details} d on d.bill_no = h.bill_no
        and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0
      where ${isActive.sql}`,
      isActive.params,
    );
  // All four reads go to the allocation together, because it needs the headers to share out their
  // amounts.
  return {
    orders: readHeaders(
      'purchase_orders',
      ', h.discount_amount as discountAmount, h.final_amount as finalAmount',
    ),
    orderDetails: readLines('purchase_orders', 'purchase_order_details'),
    returns: readHeaders('purchase_returns', ''),
    returnDetails: readLines('purchase_returns', 'purchase_return_details'),
  };
}
