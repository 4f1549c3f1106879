/*
 * Finds goods that have lain in stock since their last arrival, and the bills on which such a
 * product was sold. Both entry points build one SQL statement from the same pieces: `lyingSkus`
 * opens it with the tables `arrivals` and `stocked`, and `soldSinceArrival` ends one select for
 * each family of sold lines, joined to `stocked`. Parameters are positional, so they must be
 * joined in the order in which the pieces stand in the text. Quantities stay in ticks within SQL
 * and are converted on the way out.
 */
import type { Database } from '@marwinto/object-store';
import { MAY_NOT } from '@marwinto/shared/access';
import type {
  CatalogScope,
  SlowSeller,
  SlowSellerDocument,
  SlowSellerDocumentRequest,
} from '@marwinto/shared/bridge';
import { DAY_MS } from '@marwinto/shared/calendar';
import { quantityFromTicks, sqlRoundHalfUpQuantityTicks } from '@marwinto/shared/money';
import type { SqlFragment } from '../reads/index.ts';
import { activeHeaderWhere } from './document-sums.ts';
import { resolveReportPermissions } from './permissions.ts';
import { describeProducts, loadProductFacts } from './product-descriptions.ts';

export interface SlowSellerRequest {
  readonly tenantId: string;
  readonly shopId: string;
  readonly arrivalDaysMin: number;
  readonly arrivalDaysMax: number;
  readonly limit: number;
}

interface SlowProduct {
  readonly productBusinessId: string;
  /**
   * Covers just the SKUs within the window; a colour or size that was restocked too recently isn't
   * counted.
   */
  readonly stockTicks: number;
  /**
   * Net of returns, so it falls below zero when more came back than went out since the arrival.
   */
  readonly soldTicks: number;
  /**
   * The earliest among the last arrivals of the product's SKUs.
   */
  readonly arrivedAt: number;
}

/** The families of lines, with 1 for goods that went out and -1 for goods that came back. */
const SOLD_LINES = [
  { type: 'sales_order', headers: 'sales_orders', details: 'sales_order_details', sign: 1 },
  { type: 'sales_exchange', headers: 'sales_exchanges', details: 'sales_exchange_out_details', sign: 1 },
  { type: 'sales_exchange', headers: 'sales_exchanges', details: 'sales_exchange_return_details', sign: -1 },
] as const;

/** The goods in stock that last came in a while ago and have sold least since. Their balances are up to date. */
export function getSlowMovingProducts(database: Database, request: SlowSellerRequest): SlowSeller[] {
  // Taken once, so that the window and the days shown are measured from the same moment.
  const now = Date.now();
  const products = readSlowProducts(database, request, now);
  const ids = products.map(({ productBusinessId }) => productBusinessId);
  const facts = loadProductFacts(database, request.tenantId, ids);
  const describe = describeProducts(database, request, ids);
  return products.map(({ productBusinessId, stockTicks, soldTicks, arrivedAt }) => {
    const { categoryName, costPrice, suppliers } = describe(productBusinessId);
    const [supplier] = suppliers;
    // An empty supplier name means that the product has no supplier, while 未知 marks one without a
    // name. Days are rounded down, so 20.9 days since arrival show as 20.
    return {
      productBusinessId,
      productCode: facts.get(productBusinessId)?.code ?? '',
      ...(categoryName && { categoryName }),
      supplierName: supplier ? supplier.supplierName || '未知' : '',
      inventory: quantityFromTicks(stockTicks),
      salesQuantity: quantityFromTicks(soldTicks),
      arrivalDays: Math.floor((now - arrivedAt) / DAY_MS),
      costPrice: costPrice ?? 0,
      supplierPrice: supplier?.supplierPrice ?? 0,
      lastPurchaseDate: new Date(arrivedAt).toISOString(),
    };
  });
}

/** The bills with the sales of a slow seller since it came in, the newest first. */
export function readSlowSellerDocuments(
  database: Database,
  { tenantId, shopId, permissions }: CatalogScope,
  { productBusinessId, ...days }: SlowSellerDocumentRequest,
): SlowSellerDocument[] {
  const { canViewProduct, canViewSales, canViewInventory } = resolveReportPermissions(permissions);
  // Throws instead of returning an empty list, unlike the ranking, which leaves the slow sellers
  // out.
  if (!canViewProduct || !canViewSales || !canViewInventory) throw new Error(MAY_NOT.readProductDocuments);
  const lying = lyingSkus({ tenantId, shopId, ...days }, Date.now());
  // The fragment ends in a `where` clause, so the product condition can be appended with `and`,
  // and its parameter has to follow those of the fragment.
  const sold = SOLD_LINES.map((lines) => {
    const { sql, params } = soldSinceArrival(lines, lying.inWindow);
    return {
      sql: `select h.bill_no as billNo, '${lines.type}' as documentType, h.bill_date as billDate,
        coalesce(nullif(h.customer_name, ''), '散客') as customerName, ${sql} and s.product = ? group by h.bill_no`,
      params: [...params, productBusinessId],
    };
  });
  // The outer grouping merges the two sides of an exchange, which arrive as separate rows: 5
  // pieces handed out and 2 taken back make one row of 3.
  const documents = database.storage.all<Omit<SlowSellerDocument, 'quantity'> & { ticks: number }>(
    `${lying.sql} select billNo, documentType, billDate, customerName, sum(ticks) as ticks
    from (${sold.map(({ sql }) => sql).join('\nunion all ')}) group by billNo order by billDate desc`,
    [...lying.params, ...sold.flatMap(({ params }) => params)],
  );
  return documents.map(({ ticks, ...document }) => ({ ...document, quantity: quantityFromTicks(ticks) }));
}

/** Looks at the purchases and sales of the window alone, however long the shop's history is. */
function readSlowProducts(
  { storage }: Database,
  { limit, ...request }: SlowSellerRequest,
  now: number,
): SlowProduct[] {
  const lying = lyingSkus(request, now);
  const sold = SOLD_LINES.map((lines) => soldSinceArrival(lines, lying.inWindow));
  // Sales are summed by product before they are looked up, so joining them can't multiply the
  // stock of a product with several SKUs. A product without sales gets 0 instead of null. Equal
  // sales are ordered by the older arrival, then by id, which keeps the cut at the limit stable.
  return storage.all<SlowProduct>(
    `${lying.sql},
    sold as materialized (
      ${sold.map(({ sql }) => `select s.product, ${sql} group by s.product`).join('\nunion all ')}
    )
    select s.product as productBusinessId, sum(s.ticks) as stockTicks, min(s.arrivedAt) as arrivedAt,
      coalesce((select sum(sold.ticks) from sold where sold.product = s.product), 0) as soldTicks
    from stocked s group by s.product order by soldTicks, min(s.arrivedAt), s.product limit ?`,
    [...lying.params, ...sold.flatMap(({ params }) => params), limit],
  );
}

/** Names the SKUs in stock that last came in within the window `stocked`. */
function lyingSkus(
  { tenantId, shopId, arrivalDaysMin, arrivalDaysMax }: Omit<SlowSellerRequest, 'limit'>,
  now: number,
): SqlFragment & { readonly inWindow: SqlFragment } {
  // The latest moment at which goods may have arrived: with a minimum of 15 days, anything that
  // came in later is too fresh.
  const newest = now - arrivalDaysMin * DAY_MS;
  // Has a start but no end, because purchases newer than the window must still be seen to rule
  // their SKUs out.
  const inWindow = activeHeaderWhere({ tenantId, shopId, startMs: now - arrivalDaysMax * DAY_MS });
  // The upper bound is tested in `having`, on the last arrival, not on each purchase. With a
  // window of 15 to 60 days, a SKU bought 40 and 5 days ago is dropped; a test in `where` would
  // keep it as 40 days old. `cross join` makes SQLite read the tables in the written order,
  // starting from the purchases of the window, and the unary plus keeps a condition from steering
  // the choice of index.
  return {
    inWindow,
    sql: `with arrivals as materialized (
      select d.sku_business_id as sku, max(h.bill_date) as arrivedAt
      from purchase_orders h
      cross join purchase_order_details d on d.bill_no = h.bill_no
        and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0
      where ${inWindow.sql} group by d.sku_business_id having arrivedAt <= ?
    ),
    stocked as materialized (
      select a.sku, a.arrivedAt, k.product_business_id as product,
        ${sqlRoundHalfUpQuantityTicks('b.quantity')} as ticks
      from arrivals a
      cross join sku_inventory_balances b on b.sku_business_id = a.sku
        and +b.tenant_id = ? and +b.shop_id = ? and b.quantity > 0
      cross join product_skus k on k.business_id = a.sku and k.is_latest = 1 and k.is_deleted = 0
      cross join products p on p.business_id = k.product_business_id and p.is_latest = 1 and p.is_deleted = 0
    )`,
    params: [...inWindow.params, newest, tenantId, shopId],
  };
}

/** The end of a select: how much went out of each of those SKUs `s` on the bills `h`. */
function soldSinceArrival(
  { headers, details, sign }: (typeof SOLD_LINES)[number],
  inWindow: SqlFragment,
): SqlFragment {
  // Each SKU is counted from its own last arrival, so sales of earlier batches don't make it look
  // faster. Quantities are rounded to ticks line by line before they are summed, and the sign
  // turns returned goods into a deduction.
  return {
    sql: `${sign} * sum(${sqlRoundHalfUpQuantityTicks('d.quantity')}) as ticks
      from ${headers} h
      cross join ${details} d on d.bill_no = h.bill_no
        and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0
      join stocked s on s.sku = d.sku_business_id and h.bill_date >= s.arrivedAt
      where ${inWindow.sql}`,
    params: inWindow.params,
  };
}
