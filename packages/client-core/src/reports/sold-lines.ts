import type { Database } from '@marwinto/object-store';
import { resolveLineTotalCost } from '@marwinto/shared/cost';
import {
  centsToUnit,
  quantityFromTicks,
  sqlRoundHalfUpCents,
  sqlRoundHalfUpQuantityTicks,
} from '@marwinto/shared/money';
import {
  allocateSalesReportAmounts,
  type ReportExchange,
  type ReportLine,
  type ReportOrder,
} from '@marwinto/shared/reports';
import { activeHeaderWhere, type DocumentScope, sumDocuments } from './document-sums.ts';

/** Goods that went out or came back. */
interface Goods {
  readonly skuBusinessId: string;
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly sku: string;
  readonly colorName: string | null;
  readonly sizeName: string | null;
  readonly packUnitName: string | null;
  readonly packRatio: number | null;
}

/** One line, or all that differ in nothing but their document. */
export interface SoldLine extends Goods {
  readonly isReturn: boolean;
  readonly isPackPrice: boolean;
  /** Positive on returns too, as is the cost. */
  readonly quantity: number;
  readonly cost: number;
  /** Less its share of the document's discount; negative on returns. */
  readonly netAmount: number;
}

interface LineRow extends Goods {
  readonly tenantId: string;
  readonly billNo: string;
  readonly lineBusinessId: string;
  readonly hasDiscount: 0 | 1;
  readonly isPackPrice: 0 | 1 | null;
  readonly ticks: number;
  readonly amountCents: number;
  readonly costCents: number | null;
  readonly unitCost: number | null;
}

/** The lines of a period's sales and exchanges. Only those of discounted documents are loaded one by one. */
export function readSoldLines(database: Database, scope: DocumentScope): SoldLine[] {
  const orderRows = readLines(database, scope, 'sales_orders', 'sales_order_details');
  const outRows = readLines(database, scope, 'sales_exchanges', 'sales_exchange_out_details');
  const returnRows = readLines(database, scope, 'sales_exchanges', 'sales_exchange_return_details');
  assertAddsUp(database, scope, 'sales_orders', 'total_amount', orderRows);
  assertAddsUp(database, scope, 'sales_exchanges', 'out_total_amount', outRows);
  assertAddsUp(database, scope, 'sales_exchanges', 'return_total_amount', returnRows);
  const allocated = allocateSalesReportAmounts({
    orders: readDiscounted<ReportOrder>(database, scope, 'sales_orders', {
      totalAmount: 'total_amount',
      finalAmount: 'final_amount',
    }),
    exchanges: readDiscounted<ReportExchange>(database, scope, 'sales_exchanges', {
      outTotalAmount: 'out_total_amount',
      returnTotalAmount: 'return_total_amount',
      netAmount: 'net_amount',
    }),
    orderDetails: discountedLines(orderRows),
    outDetails: discountedLines(outRows),
    returnDetails: discountedLines(returnRows),
  });
  const { orderDetails, outDetails, returnDetails } = allocated;
  const netAmounts = new Map(
    [...orderDetails, ...outDetails, ...returnDetails].map(({ source, netAmount }) => [
      source.row,
      netAmount,
    ]),
  );
  const toLine = (isReturn: boolean) => (row: LineRow) => toSoldLine(row, isReturn, netAmounts.get(row));
  return [...orderRows.map(toLine(false)), ...returnRows.map(toLine(true)), ...outRows.map(toLine(false))];
}

function readLines(
  { storage }: Database,
  scope: DocumentScope,
  headers: string,
  details: string,
): readonly LineRow[] {
  const isActive = activeHeaderWhere(scope);
  return storage.all<LineRow>(
    `select d.tenant_id as tenantId, d.bill_no as billNo, d.line_business_id as lineBusinessId,
      h.discount_amount <> 0 as hasDiscount,
      d.sku_business_id as skuBusinessId, coalesce(d.product_business_id, '') as productBusinessId,
      d.product_code as productCode, d.sku, nullif(trim(d.color_name), '') as colorName,
      nullif(trim(d.size_name), '') as sizeName, d.pack_unit_name as packUnitName, d.pack_ratio as packRatio,
      d.is_pack_price as isPackPrice, d.unit_cost_snapshot as unitCost,
      sum(${sqlRoundHalfUpQuantityTicks('d.quantity')}) as ticks, sum(${sqlRoundHalfUpCents('d.amount')}) as amountCents,
      sum(${sqlRoundHalfUpCents('d.total_cost')}) as costCents
    from ${headers} h
    cross join ${details} d on d.bill_no = h.bill_no
      and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0
    where ${isActive.sql}
    group by case when h.discount_amount <> 0 or d.total_cost is null then d.id end,
      d.sku_business_id, d.product_business_id, d.color_name, d.size_name, d.pack_unit_name, d.pack_ratio, d.is_pack_price`,
    isActive.params,
  );
}

/** Looks for the document at fault only when the headers' total differs from that of all lines. */
function assertAddsUp(
  database: Database,
  scope: DocumentScope,
  headers: string,
  total: string,
  rows: readonly LineRow[],
): void {
  const isActive = activeHeaderWhere(scope);
  const stated = database.storage.first<{ cents: number }>(
    `select coalesce(sum(${sqlRoundHalfUpCents(`h.${total}`)}), 0) as cents from ${headers} h where ${isActive.sql}`,
    isActive.params,
  );
  if (stated?.cents !== rows.reduce((sum, { amountCents }) => sum + amountCents, 0)) {
    sumDocuments(database, 'sales', scope);
  }
}

function readDiscounted<Header extends object>(
  { storage }: Database,
  scope: DocumentScope,
  headers: string,
  amounts: Readonly<Record<string, string>>,
): Header[] {
  const isActive = activeHeaderWhere(scope);
  const columns = Object.entries(amounts).map(([name, column]) => `h.${column} as ${name}`);
  return storage.all<Header>(
    `select h.tenant_id as tenantId, h.bill_no as billNo, h.discount_amount as discountAmount, ${columns.join(', ')}
    from ${headers} h where ${isActive.sql} and h.discount_amount <> 0`,
    isActive.params,
  );
}

function discountedLines(rows: readonly LineRow[]): (ReportLine & { readonly row: LineRow })[] {
  return rows
    .filter(({ hasDiscount }) => hasDiscount)
    .map((row) => {
      const { tenantId, billNo, lineBusinessId, amountCents } = row;
      return { tenantId, billNo, lineBusinessId, amount: centsToUnit(amountCents), row };
    });
}

function toSoldLine(row: LineRow, isReturn: boolean, netAmount: number | undefined): SoldLine {
  const { ticks, amountCents, costCents, unitCost, isPackPrice, packUnitName, packRatio } = row;
  const { skuBusinessId, productBusinessId, productCode, sku, colorName, sizeName } = row;
  const quantity = quantityFromTicks(ticks);
  const totalCost = costCents === null ? null : centsToUnit(costCents);
  return {
    ...{ skuBusinessId, productBusinessId, productCode, sku, colorName, sizeName, packUnitName, packRatio },
    isReturn,
    isPackPrice: isPackPrice === 1,
    quantity,
    cost: resolveLineTotalCost({ quantity, totalCost, unitCost }),
    netAmount: netAmount ?? centsToUnit(isReturn ? -amountCents : amountCents),
  };
}
