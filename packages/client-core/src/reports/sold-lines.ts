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
  sumAmounts,
} from '@marwinto/shared/reports';
import { type ContinuousUnitId, resolveContinuousSnapshotUnit } from '@marwinto/shared/units';
import type { SqlFragment } from '../reads/index.ts';
import { activeHeaderWhere, type DocumentScope, IS_MEASURED_LINE, sumDocuments } from './document-sums.ts';

/** The goods that lines are about. */
export interface SoldGoods {
  readonly productBusinessId: string;
  /** The code of the product when the lines were written. Empty on discounts and old costs, as `sku`. */
  readonly productCode: string;
  /** Empty where the goods are told apart by product alone, as are all fields that follow. */
  readonly skuBusinessId: string;
  readonly sku: string;
  readonly colorName: string | null;
  readonly sizeName: string | null;
  /** Set where the bills are told apart as well. */
  readonly billNo?: string;
}

/** The quantity and amount of some goods that went out or came back, or the discounts on them. */
export interface SoldLine extends SoldGoods {
  readonly isReturn: boolean;
  /** The quantity is positive on returns too, as is the cost. */
  readonly quantity: number;
  readonly cost: number;
  /** The amount is negative on returns. */
  readonly netAmount: number;
  /** Set on goods sold by weight, length or area. */
  readonly measureUnit?: ContinuousUnitId | undefined;
  /** The lines themselves, where they were added up. */
  readonly lines?: LineRows;
}

interface LineRows {
  readonly details: string;
  /** The row ids, separated by commas. */
  readonly rowIds: string;
}

/** The product of a line `d`. Very old lines name their SKU alone. */
export const PRODUCT_OF_LINE = `coalesce(nullif(d.product_business_id, ''), (
  select nullif(k.product_business_id, '') from product_skus k
  where k.business_id = d.sku_business_id and +k.tenant_id = d.tenant_id and +k.is_latest = 1 and +k.is_deleted = 0
), d.sku_business_id)`;

const PRODUCT = { productBusinessId: PRODUCT_OF_LINE } as const;
const SKU = {
  skuBusinessId: 'd.sku_business_id',
  colorName: `nullif(trim(d.color_name), '')`,
  sizeName: `nullif(trim(d.size_name), '')`,
} as const;

/** The columns by which the lines `d` of a period are told apart, and the names that are read with them. */
const GROUPINGS = {
  product: { keys: PRODUCT, names: { productCode: 'd.product_code' } },
  bill: { keys: { ...PRODUCT, billNo: 'd.bill_no' }, names: { productCode: 'd.product_code' } },
  sku: { keys: SKU, names: { ...PRODUCT, productCode: 'd.product_code', sku: 'd.sku' } },
} as const;
type Grouping = keyof typeof GROUPINGS;

const NOT_TOLD_APART = {
  productCode: '',
  skuBusinessId: '',
  sku: '',
  colorName: null,
  sizeName: null,
} as const;

interface SoldFamily {
  readonly headers: keyof typeof DISCOUNTED;
  readonly details: string;
  /** The total of the lines, as their headers have it. */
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

/** Includes documents whose totals differ without a discount, because the allocation refuses them. */
const DISCOUNTED = {
  sales_orders: '(h.discount_amount <> 0 or h.final_amount <> h.total_amount)',
  sales_exchanges: '(h.discount_amount <> 0 or h.net_amount <> h.out_total_amount - h.return_total_amount)',
} as const;

/** The goods of a period's sales and exchanges. Only the lines of discounted documents are loaded one by one. */
export function readSoldLines(database: Database, scope: DocumentScope, grouping: Grouping): SoldLine[] {
  const sold = Object.values(FAMILIES).flatMap((family) => sumFamily(database, scope, family, grouping));
  return [...sold, ...readDiscounts(database, scope, grouping)];
}

/** The returned goods of a period, before discounts. */
export function readReturnedGoods(database: Database, scope: DocumentScope): SoldLine[] {
  return sumFamily(database, scope, FAMILIES.returnDetails, 'sku');
}

/** The goods with only those fields that the grouping tells apart. */
type GroupedGoods = Pick<SoldGoods, 'productBusinessId'> & Partial<SoldGoods>;

interface GoodsRow extends GroupedGoods {
  readonly unit: string | null;
  readonly ticks: number;
  readonly amountCents: number;
  readonly costCents: number | null;
  /** The number of lines that don't say their cost. */
  readonly legacyCosts: number;
  readonly rowIds: string;
}

function sumFamily(
  database: Database,
  scope: DocumentScope,
  family: SoldFamily,
  grouping: Grouping,
): SoldLine[] {
  const { details, isReturn } = family;
  const { keys, names } = GROUPINGS[grouping];
  const keyNames = Object.keys(keys).join(', ');
  const lines = linesOf(family, scope);
  // The names are looked up afterwards: the more a line carries, the longer it takes to sort them all.
  const rows = database.storage.all<GoodsRow>(
    `with lines as materialized (
      select ${columns(keys)}, case when ${IS_MEASURED_LINE} then d.pack_unit_name end as unit,
        ${sqlRoundHalfUpQuantityTicks('d.quantity')} as ticks, ${sqlRoundHalfUpCents('d.amount')} as amountCents,
        ${sqlRoundHalfUpCents('d.total_cost')} as costCents, d.rowid as rowId
      ${lines.sql}
    ),
    sums as materialized (
      select ${keyNames}, unit, sum(ticks) as ticks, sum(amountCents) as amountCents, sum(costCents) as costCents,
        count(*) - count(costCents) as legacyCosts, group_concat(rowId) as rowIds, max(rowId) as lastRowId
      from lines group by ${keyNames}, unit
    )
    select ${keyNames}, ${columns(names)}, unit, ticks, amountCents, costCents, legacyCosts, rowIds
    from sums cross join ${details} d on d.rowid = lastRowId`,
    lines.params,
  );
  assertComplete(database, scope, family, rows);
  const sold = rows.map(
    ({ unit, ticks, amountCents, costCents, legacyCosts: _, rowIds, ...goods }): SoldLine => ({
      ...NOT_TOLD_APART,
      ...goods,
      isReturn,
      lines: { details, rowIds },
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
  { headers, details, total }: SoldFamily,
  rows: readonly GoodsRow[],
): void {
  const isActive = activeHeaderWhere(scope);
  const withoutSku = database.storage.first(
    `select 1 from ${details} d cross join ${headers} h on h.bill_no = d.bill_no and h.tenant_id = +d.tenant_id
    where (d.sku_business_id is null or d.sku_business_id = '') and +d.is_latest = 1 and +d.is_deleted = 0
      and ${isActive.sql}`,
    isActive.params,
  );
  if (withoutSku) throw new ReportDataError('Missing report SKU identity');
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
  const rows = storage.all<GroupedGoods & { soldQuantity: number; unitCost: number | null }>(
    `select ${columns({ ...PRODUCT, ...GROUPINGS[grouping].keys })},
      d.quantity as soldQuantity, d.unit_cost_snapshot as unitCost
    ${lines.sql} and d.total_cost is null`,
    lines.params,
  );
  return rows.map(({ soldQuantity, unitCost, ...goods }) => ({
    ...NOT_TOLD_APART,
    ...goods,
    isReturn: family.isReturn,
    quantity: 0,
    netAmount: 0,
    cost: resolveLineTotalCost({ quantity: soldQuantity, unitCost }),
  }));
}

/** The discounts on the goods: each line has its share of its document's. */
function readDiscounts(database: Database, scope: DocumentScope, grouping: Grouping): SoldLine[] {
  const readLines = (family: SoldFamily) => readDiscountedLines(database, scope, family, grouping);
  const amounts = allocateSalesReportAmounts({
    orders: readDiscounted<ReportOrder>(database, scope, 'sales_orders', {
      totalAmount: 'h.total_amount',
      finalAmount: 'h.final_amount',
    }),
    exchanges: readDiscounted<ReportExchange>(database, scope, 'sales_exchanges', {
      outTotalAmount: 'h.out_total_amount',
      returnTotalAmount: 'h.return_total_amount',
      netAmount: 'h.net_amount',
    }),
    orderDetails: readLines(FAMILIES.orderDetails),
    outDetails: readLines(FAMILIES.outDetails),
    returnDetails: readLines(FAMILIES.returnDetails),
  });
  const keys = Object.keys(GROUPINGS[grouping].keys) as (keyof GroupedGoods)[];
  return (Object.keys(FAMILIES) as (keyof typeof FAMILIES)[]).flatMap((family) => {
    const alike = Map.groupBy(amounts[family], ({ source }) => keys.map((key) => source[key]).join('\n'));
    return Array.from(alike.values(), (lines) => ({
      ...NOT_TOLD_APART,
      ...(lines[0] as (typeof lines)[number]).source,
      isReturn: FAMILIES[family].isReturn,
      quantity: 0,
      cost: 0,
      netAmount: -sumAmounts(lines, ({ discountAmount }) => discountAmount),
    }));
  });
}

function readDiscounted<Header extends object>(
  { storage }: Database,
  scope: DocumentScope,
  headers: keyof typeof DISCOUNTED,
  amounts: Readonly<Record<string, string>>,
): Header[] {
  const isActive = activeHeaderWhere(scope);
  return storage.all<Header>(
    `select h.tenant_id as tenantId, h.bill_no as billNo, h.discount_amount as discountAmount, ${columns(amounts)}
    from ${headers} h where ${isActive.sql} and ${DISCOUNTED[headers]}`,
    isActive.params,
  );
}

function readDiscountedLines(
  { storage }: Database,
  scope: DocumentScope,
  family: SoldFamily,
  grouping: Grouping,
): (ReportLine & GroupedGoods)[] {
  const lines = linesOf(family, scope);
  return storage.all<ReportLine & GroupedGoods>(
    `select d.tenant_id as tenantId, d.bill_no as billNo, d.line_business_id as lineBusinessId, d.amount,
      ${columns({ ...PRODUCT, ...GROUPINGS[grouping].keys })} ${lines.sql} and ${DISCOUNTED[family.headers]}`,
    lines.params,
  );
}

type SoldSpec = Pick<SoldGoods, keyof typeof PRODUCT | keyof typeof SKU>;

/** The colours and sizes in which some goods were sold or came back. */
export function readSoldSpecs({ storage }: Database, sold: readonly SoldLine[]): SoldSpec[] {
  const rows = Map.groupBy(
    sold.flatMap(({ lines }) => lines ?? []),
    ({ details }) => details,
  );
  return Array.from(rows, ([details, lines]) =>
    storage.all<SoldSpec>(
      `select distinct ${columns({ ...PRODUCT, ...SKU })}
      from json_each(?) line cross join ${details} d on d.rowid = line.value`,
      [`[${lines.map(({ rowIds }) => rowIds)}]`],
    ),
  ).flat();
}

function columns(named: Readonly<Record<string, string>>): string {
  return Object.entries(named)
    .map(([name, sql]) => `${sql} as ${name}`)
    .join(', ');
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
