/*
 * Sums up the goods traded with a partner in a period: gross, discount, returns and net.
 * sumDocuments delivers cents and quantity ticks for each family of documents, and summarizeGoods
 * adds the families in those units and converts only the results. The customer's summary adds the
 * number of orders and the last order date, while the supplier's trade summary gives the same
 * goods figures other field names.
 */
import type { Database } from '@marwinto/object-store';
import { centsToUnit, quantityFromTicks } from '@marwinto/shared/money';
import type { PartnerGoodsSummary as GoodsSummary } from '@marwinto/shared/reports';
import { activeHeaderWhere, formatTradedQuantity, sumDocuments } from '../../reports/index.ts';
import { documentScopeOf, type PartnerReportScope } from '../partner-scope.ts';

export interface PartnerGoodsSummary extends GoodsSummary {
  /** Stands in place of the bare quantity where that would hide the unit. */
  readonly weighedQuantityText?: string;
}

export interface CustomerGoodsSummary extends PartnerGoodsSummary {
  readonly orderCount: number;
  readonly lastOrderDate: Date | null;
}

export interface SupplierTradeSummary {
  readonly purchaseQuantity: number;
  readonly purchaseAmount: number;
  readonly grossPurchaseAmount: number;
  readonly discountAmount: number;
  readonly returnQuantity: number;
  readonly returnAmount: number;
  readonly netAmount: number;
}

/** The goods that a customer has bought. Fails if a document doesn't add up, as do all trade reports. */
export function getCustomerGoodsSummary(database: Database, scope: PartnerReportScope): CustomerGoodsSummary {
  const documents = documentScopeOf(scope);
  const { order, out, return: returned } = sumDocuments(database, 'sales', documents);
  const isActive = activeHeaderWhere(documents);
  // An aggregate without group by returns one row even when no order matches, with null as its
  // date, so lastOrderDate becomes null. Exchanges don't count towards this date.
  const last = database.storage.first<{ billDate: number | null }>(
    `select max(h.bill_date) as billDate from sales_orders h where ${isActive.sql}`,
    isActive.params,
  );
  // Goods handed out in exchanges count as bought, so they are added to those of the orders.
  // orderCount covers the orders alone.
  return {
    ...summarizeGoods(scope, [order, out], returned),
    orderCount: order.documents,
    lastOrderDate: last?.billDate ? new Date(last.billDate) : null,
  };
}

export function summarizeSupplierGoods(database: Database, scope: PartnerReportScope): PartnerGoodsSummary {
  const { order, return: returned } = sumDocuments(database, 'purchases', documentScopeOf(scope));
  return summarizeGoods(scope, [order], returned);
}

/**
 * purchaseAmount is net of discount and returns, the same figure as netAmount. The amount before
 * both is grossPurchaseAmount, and purchaseQuantity is the quantity before returns.
 */
export function getSupplierTradeSummary(database: Database, scope: PartnerReportScope): SupplierTradeSummary {
  const goods = summarizeSupplierGoods(database, scope);
  return {
    purchaseQuantity: goods.primaryQuantity,
    purchaseAmount: goods.netAmount,
    grossPurchaseAmount: goods.primaryAmount,
    discountAmount: goods.discountAmount,
    returnQuantity: goods.returnQuantity,
    returnAmount: goods.returnAmount,
    netAmount: goods.netAmount,
  };
}

type GoodsSums = ReturnType<typeof sumDocuments<'sales'>>['order'];

/**
 * Subtracts before converting, so that fractions of a unit don't pick up rounding errors. Gross
 * 10,000 cents, discount 500 and returns of 2,000 leave 7,500 cents, which is a net amount of 75.
 */
function summarizeGoods(
  { tenantId }: PartnerReportScope,
  primary: readonly GoodsSums[],
  returned: GoodsSums,
): PartnerGoodsSummary {
  const sumOf = (field: 'grossCents' | 'discountCents' | 'quantityTicks') =>
    primary.reduce((sum, family) => sum + family[field], 0);
  const [gross, discount, ticks] = [sumOf('grossCents'), sumOf('discountCents'), sumOf('quantityTicks')];
  const netQuantity = quantityFromTicks(ticks - returned.quantityTicks);
  // The text describes the net quantity, but the returned goods are passed along with the bought
  // ones.
  const weighedQuantityText = formatTradedQuantity(tenantId, netQuantity, [...primary, returned]);
  return {
    discountAmount: centsToUnit(discount),
    primaryAmount: centsToUnit(gross),
    primaryQuantity: quantityFromTicks(ticks),
    returnAmount: centsToUnit(returned.grossCents),
    returnQuantity: quantityFromTicks(returned.quantityTicks),
    netAmount: centsToUnit(gross - returned.grossCents - discount),
    netQuantity,
    ...(weighedQuantityText && { weighedQuantityText }),
  };
}
