/*
 * Ranks the products traded with a partner and narrows the ranking by keyword and limit. For a
 * customer the order and amounts come from the sales ranking, and a query here adds in how many
 * documents each product occurs. A supplier's products are ranked from his purchase lines, and
 * both paths return the same type, so the filter treats them alike.
 */
import type { Database } from '@marwinto/object-store';
import type { RankingSort } from '@marwinto/shared/bridge';
import {
  buildProductSearchIntent,
  buildProductSearchRecallPlan,
  flattenProductSearchRecallPlan,
} from '@marwinto/shared/product-identity';
import { activeHeaderWhere, getSpuSalesRanking, PRODUCT_OF_LINE } from '../../reports/index.ts';
import { documentScopeOf, type PartnerReportScope } from '../partner-scope.ts';
import { type RankedProduct, rankPurchasedProducts } from './purchased-products.ts';

export interface RankingRequest {
  readonly sortBy?: RankingSort;
  readonly limit?: number;
  /** Part of a product's code. */
  readonly keyword?: string;
}

/** The partner's products, those that were traded most first. */
export function getPartnerProductRanking(
  database: Database,
  scope: PartnerReportScope,
  { sortBy = 'amount', limit, keyword }: RankingRequest,
): RankedProduct[] {
  const products =
    scope.partnerType === 'customer'
      ? rankSoldProducts(database, scope, sortBy)
      : rankPurchasedProducts(database, scope, sortBy);
  // The filter must come before the cut: with a limit of 10, a matching product in place 50 would
  // otherwise be lost. Without a limit, slice keeps the whole list. For this reason both rankings
  // are fetched in full.
  return filterByCode(products, keyword).slice(0, limit);
}

function rankSoldProducts(
  database: Database,
  scope: PartnerReportScope,
  sortBy: RankingSort,
): RankedProduct[] {
  const documents = documentScopeOf(scope);
  // Counted for all products in one query and then looked up by id. A product without a count gets
  // 0.
  const counts = countDocuments(database, scope);
  return getSpuSalesRanking(database, documents, sortBy, Number.POSITIVE_INFINITY).map((product) => ({
    productBusinessId: product.productBusinessId,
    productCode: product.productCode,
    categoryName: product.categoryName,
    quantity: product.quantity,
    amount: product.salesAmount,
    skuCount: product.skuCount,
    documentCount: counts.get(product.productBusinessId) ?? 0,
  }));
}

/**
 * sales_exchanges stands here twice because the goods handed out and those returned are in
 * separate tables.
 */
const SOLD_LINES = [
  ['sales_orders', 'sales_order_details'],
  ['sales_exchanges', 'sales_exchange_out_details'],
  ['sales_exchanges', 'sales_exchange_return_details'],
] as const;

/** The number of documents in which each product was sold or came back. */
function countDocuments({ storage }: Database, scope: PartnerReportScope): ReadonlyMap<string, number> {
  const isActive = activeHeaderWhere(documentScopeOf(scope));
  // In SQLite a cross join keeps the headers as the outer loop, and the unary plus keeps a
  // condition from choosing an index. The lines are therefore looked up by bill number and not by
  // tenant or flag.
  const lines = SOLD_LINES.map(
    ([headers, details]) => `select d.bill_no, ${PRODUCT_OF_LINE} as id
    from ${headers} h cross join ${details} d on d.bill_no = h.bill_no
      and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0
    where ${isActive.sql}`,
  );
  // A product on both sides of exchange X1 appears in two of the selects, yet count(distinct)
  // counts X1 once. The parameters are repeated for each select, since each holds the same
  // condition.
  const counts = storage.all<{ id: string; documents: number }>(
    `select id, count(distinct bill_no) as documents from (${lines.join('\nunion all ')}) group by id`,
    SOLD_LINES.flatMap(() => isActive.params),
  );
  return new Map(counts.map(({ id, documents }) => [id, documents]));
}

/** Finds products by the parts of the keyword that can name one. */
function filterByCode(products: readonly RankedProduct[], keyword = ''): readonly RankedProduct[] {
  // A missing keyword becomes empty by default and, like one of blanks, means no filter.
  if (keyword.trim() === '') return products;
  const plan = buildProductSearchRecallPlan(buildProductSearchIntent(keyword));
  const probes = flattenProductSearchRecallPlan(plan).map((probe) => probe.toLowerCase());
  // One matching probe is enough, anywhere in the code and in either case: ab1 finds XAB12.
  return products.filter(({ productCode }) => {
    const code = productCode.toLowerCase();
    return probes.some((probe) => code.includes(probe));
  });
}
