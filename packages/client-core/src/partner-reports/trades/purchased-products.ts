import type { Database } from '@marwinto/object-store';
import type { RankingSort } from '@marwinto/shared/bridge';
import { addQuantities, safeAdd } from '@marwinto/shared/money';
import {
  allocatePurchaseReportAmounts,
  type PurchaseReportSlices,
  type ReportLine,
} from '@marwinto/shared/reports';
import { compareCodeUnits } from '@marwinto/shared/text';
import { activeHeaderWhere } from '../../reports/index.ts';
import { documentScopeOf, type PartnerReportScope } from '../partner-scope.ts';
import type { RankedProduct } from './product-ranking.ts';

interface PurchaseLine extends ReportLine {
  readonly quantity: number;
  readonly productBusinessId: string | null;
  readonly skuBusinessId: string | null;
  readonly productCode: string | null;
}

interface ProductFacts {
  readonly id: string;
  readonly code: string;
  readonly categoryName: string | null;
}

/** What a supplier has delivered less what went back to him. */
export function rankPurchasedProducts(
  database: Database,
  scope: PartnerReportScope,
  sortBy: RankingSort,
): RankedProduct[] {
  const { orderDetails, returnDetails } = allocatePurchaseReportAmounts(readPurchases(database, scope));
  const lines = [
    ...orderDetails.map(({ source, netAmount }) => ({ ...source, netAmount })),
    ...returnDetails.map(({ source, netAmount }) => ({ ...source, netAmount, quantity: -source.quantity })),
  ];
  const groups = Map.groupBy(lines, (line) => line.productBusinessId || line.skuBusinessId || line.billNo);
  const facts = readProductFacts(database, scope.tenantId, [...groups.keys()]);
  return Array.from(groups, ([productBusinessId, ofProduct]) => {
    const { code, categoryName } = facts.get(productBusinessId) ?? {};
    return {
      productBusinessId,
      productCode: code || ofProduct.find(({ productCode }) => productCode)?.productCode || '',
      ...(categoryName && { categoryName }),
      quantity: addQuantities(...ofProduct.map(({ quantity }) => quantity)),
      amount: safeAdd(...ofProduct.map(({ netAmount }) => netAmount)),
      skuCount: new Set(ofProduct.map(({ skuBusinessId }) => skuBusinessId)).size,
      documentCount: new Set(ofProduct.map(({ billNo }) => billNo)).size,
    };
  })
    .filter(({ quantity, amount }) => quantity !== 0 || amount !== 0)
    .sort(
      (left, right) =>
        right[sortBy] - left[sortBy] ||
        compareCodeUnits(left.productCode, right.productCode) ||
        compareCodeUnits(left.productBusinessId, right.productBusinessId),
    );
}

function readPurchases({ storage }: Database, scope: PartnerReportScope): PurchaseReportSlices<PurchaseLine> {
  const isActive = activeHeaderWhere(documentScopeOf(scope));
  const readHeaders = <Header extends object>(table: string, amounts: string) =>
    storage.all<Header>(
      `select h.tenant_id as tenantId, h.bill_no as billNo, h.supplier_id as supplierId,
        h.supplier_name as supplierName, h.total_amount as totalAmount${amounts} from ${table} h where ${isActive.sql}`,
      isActive.params,
    );
  const readLines = (headers: string, details: string) =>
    storage.all<PurchaseLine>(
      `select d.tenant_id as tenantId, d.bill_no as billNo, d.line_business_id as lineBusinessId, d.amount,
        d.quantity, d.product_business_id as productBusinessId, d.sku_business_id as skuBusinessId,
        d.product_code as productCode
      from ${headers} h cross join ${details} d on d.bill_no = h.bill_no
        and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0
      where ${isActive.sql}`,
      isActive.params,
    );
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

/** The codes and categories that the products have now. */
function readProductFacts(
  { storage }: Database,
  tenantId: string,
  productBusinessIds: readonly string[],
): ReadonlyMap<string, ProductFacts> {
  const products = storage.all<ProductFacts>(
    `select p.business_id as id, p.code, c.name as categoryName
    from json_each(?) wanted cross join products p on p.business_id = wanted.value
      and +p.tenant_id = ? and +p.is_latest = 1 and +p.is_deleted = 0
    left join product_categories c on c.id = p.category_id`,
    [JSON.stringify(productBusinessIds), tenantId],
  );
  return new Map(products.map((product) => [product.id, product]));
}
