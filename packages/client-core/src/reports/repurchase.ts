import type { Database } from '@marwinto/object-store';
import { DOCUMENT_CANCELLED_STATUS } from '@marwinto/shared/documents';

export interface RepurchaseRequest {
  readonly tenantId: string;
  readonly shopId: string;
  readonly customerId: string;
  readonly productBusinessIds: readonly string[];
  /** Sales at this moment or later don't count. */
  readonly cutoffTime: number;
}

interface LineVersion {
  readonly line: string;
  readonly productBusinessId: string;
  readonly isCancelled: 0 | 1;
}

const BILLS_OF_A_READ = 100;

/**
 * The products that the customer had already bought in the shop at that moment. It goes back through his sales, and
 * only until all are found: a popular product has far more sales than he has, and who buys again does so soon.
 */
export function findRepurchasedProducts(database: Database, request: RepurchaseRequest): Set<string> {
  const missing = new Set(request.productBusinessIds);
  const found = new Set<string>();
  const billNos = listBillNos(database, request);
  for (let start = 0; start < billNos.length && missing.size > 0; start += BILLS_OF_A_READ) {
    const lines = readLines(database, request, billNos.slice(start, start + BILLS_OF_A_READ), missing);
    for (const { productBusinessId } of lines.filter((line) => !line.isCancelled)) {
      missing.delete(productBusinessId);
      found.add(productBusinessId);
    }
  }
  return found;
}

/** The customer's sales, the newest first, as they were at that moment by their lines. Cancelled ones are left out. */
function listBillNos({ storage }: Database, request: RepurchaseRequest): string[] {
  const { tenantId, shopId, customerId, cutoffTime } = request;
  const sales = storage.all<{ billNo: string }>(
    `select bill_no as billNo from sales_orders
    where tenant_id = ? and customer_id = ? and is_latest = 1 and is_deleted = 0 and shop_id = ?
      and status <> ? and cancelled_at is null and (created_at < ? or sequence > 1)
    order by bill_date desc`,
    [tenantId, customerId, shopId, DOCUMENT_CANCELLED_STATUS, cutoffTime],
  );
  return sales.map(({ billNo }) => billNo);
}

/** Each line as it was at that moment. Lines from before lines had an identity are told apart by their SKU. */
function readLines(
  { storage }: Database,
  { tenantId, shopId, cutoffTime }: RepurchaseRequest,
  billNos: readonly string[],
  productBusinessIds: ReadonlySet<string>,
): LineVersion[] {
  const versions = storage.all<LineVersion>(
    `select coalesce(nullif(line_business_id, ''), bill_no || ':' || coalesce(nullif(sku_business_id, ''), id)) as line,
      product_business_id as productBusinessId, event_type = 'cancelled' as isCancelled
    from sales_order_details
    where bill_no in (select value from json_each(?)) and +tenant_id = ? and shop_id = ? and created_at < ?
      and is_deleted = 0 and +product_business_id in (select value from json_each(?))
    order by created_at, sequence`,
    [JSON.stringify(billNos), tenantId, shopId, cutoffTime, JSON.stringify([...productBusinessIds])],
  );
  return [...new Map(versions.map((version) => [version.line, version])).values()];
}
