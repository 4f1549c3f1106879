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
  ReportDataError,
  type ReportExchange,
  type ReportLine,
  type ReportOrder,
} from '@marwinto/shared/reports';
import {
  type ContinuousUnitId,
  resolveContinuousSnapshotUnit,
  sqlContinuousLineSnapshotPredicate,
} from '@marwinto/shared/units';
import type { SqlFragment } from '../reads/index.ts';
import { activeHeaderWhere, type DocumentScope, sumDocuments } from './document-sums.ts';

/** Which goods lines are about, as they were called when the lines were written. */
export interface SoldGoods {
  readonly productBusinessId: string;
  readonly productCode: string;
  /** Empty where the goods are told apart by product alone, as all that follows. */
  readonly skuBusinessId: string;
  readonly sku: string;
  readonly colorName: string | null;
  readonly sizeName: string | null;
  /** Set where the bills are told apart as well. */
  readonly billNo?: string;
}

/** What went out or came back of some goods, or what discounts took off it. */
export interface SoldLine extends SoldGoods {
  readonly isReturn: boolean;
  /** Positive on returns too, as is the cost. */
  readonly quantity: number;
  readonly cost: number;
  /** Negative on returns. */
  readonly netAmount: number;
  /** Of goods sold by weight, length or area. */
  readonly measureUnit?: ContinuousUnitId | undefined;
}

/** Very old lines name their SKU alone. */
export const PRODUCT_OF_LINE = `coalesce(nullif(d.product_business_id, ''), (
  select nullif(k.product_business_id, '') from product_skus k
  where k.business_id = d.sku_business_id and +k.tenant_id = d.tenant_id and +k.is_latest = 1 and +k.is_deleted = 0
), d.sku_business_id)`;

const PRODUCT = `${PRODUCT_OF_LINE} as productBusinessId, d.product_code as productCode`;

const WITHOUT_SKU = `${PRODUCT}, '' as skuBusinessId, '' as sku, null as colorName, null as sizeName`;

/** How the lines `d` of a period are told apart. By product alone it takes half the time. */
const GROUPINGS = {
  product: { goods: WITHOUT_SKU, groupBy: 'productBusinessId' },
  bill: { goods: `${WITHOUT_SKU}, d.bill_no as billNo`, groupBy: 'productBusinessId, d.bill_no' },
  sku: {
    goods: `${PRODUCT}, d.sku_business_id as skuBusinessId, d.sku, nullif(trim(d.color_name), '') as colorName,
      nullif(trim(d.size_name), '') as sizeName`,
    groupBy: 'skuBusinessId, colorName, sizeName',
  },
} as const;
type Grouping = keyof typeof GROUPINGS;

interface SoldFamily {
  readonly headers: keyof typeof DISCOUNTED;
  readonly details: string;
  /** What the headers say that their lines come to. */
  readonly total: string;
  readonly isReturn: boolean;
}

const ORDERS = { headers: 'sales_orders', details: 'sales_order_details' } as const;
const RETURNED = { headers: 'sales_exchanges', details: 'sales_exchange_return_details' } as const;
const HANDED_OUT = { headers: 'sales_exchanges', details: 'sales_exchange_out_details' } as const;

const FAMILIES = {
  orderDetails: { ...ORDERS, total: 'total_amount', isReturn: false },
  returnDetails: { ...RETURNED, total: 'return_total_amount', isReturn: true },
  outDetails: { ...HANDED_OUT, total: 'out_total_amount', isReturn: false },
} as const satisfies Readonly<Record<string, SoldFamily>>;

/** Also of documents that come to something else without a discount: the allocation refuses them. */
const DISCOUNTED = {
  sales_orders: '(h.discount_amount <> 0 or h.final_amount <> h.total_amount)',
  sales_exchanges: '(h.discount_amount <> 0 or h.net_amount <> h.out_total_amount - h.return_total_amount)',
} as const;

/** The goods of a period's sales and exchanges. Only the lines of discounted documents are loaded one by one. */
export function readSoldLines(database: Database, scope: DocumentScope, grouping: Grouping): SoldLine[] {
  const sold = Object.values(FAMILIES).flatMap((family) => sumFamily(database, scope, family, grouping));
  return [...sold, ...readDiscounts(database, scope, grouping)];
}

/** What came back in a period, before discounts. */
export function readReturnedGoods(database: Database, scope: DocumentScope): SoldLine[] {
  return sumFamily(database, scope, FAMILIES.returnDetails, 'sku');
}

interface GoodsRow extends SoldGoods {
  readonly unit: string | null;
  readonly ticks: number;
  readonly amountCents: number;
  readonly costCents: number | null;
  /** Lines that don't say what they have cost. */
  readonly legacyCosts: number;
  readonly withoutSku: number;
}

function sumFamily(
  database: Database,
  scope: DocumentScope,
  family: SoldFamily,
  grouping: Grouping,
): SoldLine[] {
  const { isReturn } = family;
  const { goods, groupBy } = GROUPINGS[grouping];
  const lines = linesOf(family, scope);
  const rows = database.storage.all<GoodsRow>(
    `select ${goods}, case when ${sqlContinuousLineSnapshotPredicate('d')} then d.pack_unit_name end as unit,
      sum(${sqlRoundHalfUpQuantityTicks('d.quantity')}) as ticks,
      sum(${sqlRoundHalfUpCents('d.amount')}) as amountCents,
      sum(${sqlRoundHalfUpCents('d.total_cost')}) as costCents,
      sum(d.total_cost is null) as legacyCosts, sum(coalesce(d.sku_business_id, '') = '') as withoutSku
    ${lines.sql} group by ${groupBy}, unit`,
    lines.params,
  );
  assertComplete(database, scope, family, rows);
  const sold = rows.map(
    ({ unit, ticks, amountCents, costCents, legacyCosts: _, withoutSku: __, ...line }): SoldLine => ({
      ...line,
      isReturn,
      quantity: quantityFromTicks(ticks),
      cost: centsToUnit(costCents ?? 0),
      netAmount: centsToUnit(isReturn ? -amountCents : amountCents),
      measureUnit: resolveContinuousSnapshotUnit(unit)?.id,
    }),
  );
  const isLegacy = rows.some(({ legacyCosts }) => legacyCosts > 0);
  return isLegacy ? [...sold, ...readLegacyCosts(database, scope, family, grouping)] : sold;
}

/** Looks for the document at fault only when the headers' total differs from that of all lines. */
function assertComplete(
  database: Database,
  scope: DocumentScope,
  { headers, total }: SoldFamily,
  rows: readonly GoodsRow[],
): void {
  if (rows.some(({ withoutSku }) => withoutSku > 0)) throw new ReportDataError('Missing report SKU identity');
  const isActive = activeHeaderWhere(scope);
  const stated = database.storage.first<{ cents: number }>(
    `select coalesce(sum(${sqlRoundHalfUpCents(`h.${total}`)}), 0) as cents from ${headers} h where ${isActive.sql}`,
    isActive.params,
  );
  if (stated?.cents !== rows.reduce((sum, { amountCents }) => sum + amountCents, 0)) {
    sumDocuments(database, 'sales', scope);
  }
}

function readLegacyCosts(
  { storage }: Database,
  scope: DocumentScope,
  family: SoldFamily,
  grouping: Grouping,
): SoldLine[] {
  const lines = linesOf(family, scope);
  const rows = storage.all<SoldGoods & { soldQuantity: number; unitCost: number | null }>(
    `select ${GROUPINGS[grouping].goods}, d.quantity as soldQuantity, d.unit_cost_snapshot as unitCost
    ${lines.sql} and d.total_cost is null`,
    lines.params,
  );
  return rows.map(({ soldQuantity, unitCost, ...goods }) => ({
    ...goods,
    ...{ isReturn: family.isReturn, quantity: 0, netAmount: 0 },
    cost: resolveLineTotalCost({ quantity: soldQuantity, unitCost }),
  }));
}

/** Each line's share of its document's discount. */
function readDiscounts(database: Database, scope: DocumentScope, grouping: Grouping): SoldLine[] {
  const readLines = (family: SoldFamily) => readDiscountedLines(database, scope, family, grouping);
  const amounts = allocateSalesReportAmounts({
    orders: readDiscounted<ReportOrder>(database, scope, 'sales_orders', {
      totalAmount: 'total_amount',
      finalAmount: 'final_amount',
    }),
    exchanges: readDiscounted<ReportExchange>(database, scope, 'sales_exchanges', {
      outTotalAmount: 'out_total_amount',
      returnTotalAmount: 'return_total_amount',
      netAmount: 'net_amount',
    }),
    orderDetails: readLines(FAMILIES.orderDetails),
    outDetails: readLines(FAMILIES.outDetails),
    returnDetails: readLines(FAMILIES.returnDetails),
  });
  return (Object.keys(FAMILIES) as (keyof typeof FAMILIES)[]).flatMap((family) =>
    amounts[family].map(({ source, discountAmount }) => ({
      ...source,
      ...{ isReturn: FAMILIES[family].isReturn, quantity: 0, cost: 0 },
      netAmount: -discountAmount,
    })),
  );
}

function readDiscounted<Header extends object>(
  { storage }: Database,
  scope: DocumentScope,
  headers: keyof typeof DISCOUNTED,
  amounts: Readonly<Record<string, string>>,
): Header[] {
  const isActive = activeHeaderWhere(scope);
  const columns = Object.entries(amounts).map(([name, column]) => `h.${column} as ${name}`);
  return storage.all<Header>(
    `select h.tenant_id as tenantId, h.bill_no as billNo, h.discount_amount as discountAmount, ${columns.join(', ')}
    from ${headers} h where ${isActive.sql} and ${DISCOUNTED[headers]}`,
    isActive.params,
  );
}

function readDiscountedLines(
  { storage }: Database,
  scope: DocumentScope,
  family: SoldFamily,
  grouping: Grouping,
): (ReportLine & SoldGoods)[] {
  const lines = linesOf(family, scope);
  return storage.all<ReportLine & SoldGoods>(
    `select d.tenant_id as tenantId, d.bill_no as billNo, d.line_business_id as lineBusinessId, d.amount,
      ${GROUPINGS[grouping].goods} ${lines.sql} and ${DISCOUNTED[family.headers]}`,
    lines.params,
  );
}

/** The colours and sizes in which some products were sold or came back. */
export function readSoldSpecs(
  { storage }: Database,
  scope: DocumentScope,
  productBusinessIds: readonly string[],
): SoldGoods[] {
  const families = Object.values(FAMILIES).map((family) => linesOf(family, scope));
  const ids = JSON.stringify(productBusinessIds);
  const selects = families.map(
    ({ sql }) =>
      `select ${GROUPINGS.sku.goods} ${sql} and ${PRODUCT_OF_LINE} in (select value from json_each(?))
      group by ${GROUPINGS.sku.groupBy}`,
  );
  return storage.all<SoldGoods>(
    selects.join('\nunion all '),
    families.flatMap(({ params }) => [...params, ids]),
  );
}

function linesOf({ headers, details }: SoldFamily, scope: DocumentScope): SqlFragment {
  const isActive = activeHeaderWhere(scope);
  return {
    sql: `from ${headers} h cross join ${details} d on d.bill_no = h.bill_no
      and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0
    where ${isActive.sql}`,
    params: isActive.params,
  };
}
