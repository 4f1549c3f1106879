import { type Database, eq, lt, type RowOf } from '@marwinto/object-store';
import { SalesOrder, SalesOrderDetail } from '../database/index.ts';
import { isCancelledRow, readEffectiveRowsByField } from '../reads/index.ts';

export interface RepurchaseRequest {
  readonly tenantId: string;
  readonly shopId: string;
  readonly customerId: string;
  readonly productBusinessIds: readonly string[];
  /** What was sold at this moment or later doesn't count. */
  readonly cutoffTime: number;
}

/** The products that the customer had already bought in the shop, as its sales stood at that moment. */
export function findRepurchasedProducts(database: Database, request: RepurchaseRequest): Set<string> {
  const { tenantId, shopId, customerId, cutoffTime } = request;
  const billNos = findCandidateBills(database, request);
  const inTime = [eq('shop_id', shopId), lt('created_at', cutoffTime)];
  const query = { tenantId, field: 'bill_no', values: billNos, historicalDetails: true } as const;
  const orders = readEffectiveRowsByField(database, {
    ...query,
    model: SalesOrder,
    clauses: [...inTime, eq('customer_id', customerId)],
  });
  const orderOfBill = latestBy(orders, (order) => order.bill_no);
  const lines = readEffectiveRowsByField(database, { ...query, model: SalesOrderDetail, clauses: inTime });

  const held = Array.from(latestBy(lines, lineKey).values()).filter((line) => {
    const order = orderOfBill.get(line.bill_no);
    return line.event_type !== 'cancelled' && order && !isCancelled(order);
  });
  const bought = new Set(held.map((line) => line.product_business_id));
  return new Set(request.productBusinessIds.filter((id) => bought.has(id)));
}

/** Starts from the customer: a popular product has far more sales than he has. */
function findCandidateBills({ storage }: Database, request: RepurchaseRequest): string[] {
  const { tenantId, shopId, customerId, productBusinessIds, cutoffTime } = request;
  const bills = storage.all<{ billNo: string }>(
    `select distinct o.bill_no as billNo
    from sales_orders o
    cross join sales_order_details d on d.bill_no = o.bill_no
    where o.tenant_id = ? and o.customer_id = ? and o.shop_id = ? and o.created_at < ?
      and d.tenant_id = o.tenant_id and d.product_business_id in (select value from json_each(?))`,
    [tenantId, customerId, shopId, cutoffTime, JSON.stringify(productBusinessIds)],
  );
  return bills.map(({ billNo }) => billNo);
}

function isCancelled(order: RowOf<SalesOrder>): boolean {
  return order.event_type === 'cancelled' || isCancelledRow(order);
}

/** Lines from before lines had an identity are told apart by their SKU. */
function lineKey(line: RowOf<SalesOrderDetail>): string {
  return line.line_business_id || `${line.bill_no}:${line.sku_business_id || line.id}`;
}

function latestBy<Row extends { readonly created_at: number; readonly sequence: number }>(
  rows: readonly Row[],
  keyOf: (row: Row) => string,
): Map<string, Row> {
  const latest = new Map<string, Row>();
  for (const row of rows) {
    const key = keyOf(row);
    const known = latest.get(key);
    if (!known || (row.created_at - known.created_at || row.sequence - known.sequence) > 0) {
      latest.set(key, row);
    }
  }
  return latest;
}
