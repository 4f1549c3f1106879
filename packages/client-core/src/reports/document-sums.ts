import type { Database } from '@marwinto/object-store';
import { resolveLineTotalCost } from '@marwinto/shared/cost';
import { businessDocumentStateSql } from '@marwinto/shared/documents';
import { sqlRoundHalfUpCents, sqlRoundHalfUpQuantityTicks, toCents } from '@marwinto/shared/money';
import {
  ReportDataError,
  reportSqlDocumentValidation,
  reportSqlHeaderNetCents,
} from '@marwinto/shared/reports';
import { type QuantityUnitItem, sqlContinuousLineSnapshotPredicate } from '@marwinto/shared/units';
import { readDefaultBaseUnit, type SqlFragment } from '../reads/index.ts';

/** The documents of a report. Both ends of the period belong to it. */
export interface DocumentScope {
  readonly tenantId: string;
  readonly shopId?: string | undefined;
  readonly customerId?: string | undefined;
  readonly supplierId?: string | undefined;
  readonly createdByStaffId?: string | undefined;
  readonly billNos?: readonly string[] | undefined;
  readonly startMs?: number | undefined;
  readonly endMs?: number | undefined;
}

/** True for a line `d` of goods sold by weight, length or area. Most lines name no unit, which is quick to see. */
export const IS_MEASURED_LINE = `d.pack_unit_name is not null and ${sqlContinuousLineSnapshotPredicate('d')}`;

/** The columns of a header that the sums need. A copy of all its columns would take twice as long. */
const HEADER_COLUMNS = {
  sales_orders: 'bill_no, total_amount, discount_amount, final_amount',
  sales_exchanges: 'bill_no, out_total_amount, return_total_amount, discount_amount, net_amount',
  purchase_orders: 'bill_no, total_amount, discount_amount, final_amount',
  purchase_returns: 'bill_no, total_amount',
} as const;

/** Lines that are summed together with their headers. */
interface LineFamily {
  readonly headers: keyof typeof HEADER_COLUMNS;
  readonly details: string;
  readonly hasCosts: boolean;
  /** The revenue of a document in cents. Absent when another family of the same headers has it. */
  readonly revenue?: string;
  readonly discount?: string;
  /** True for a header `h` that disagrees with the sums of its lines. */
  readonly invalid?: string;
  /** Joins the sums of the lines, under the names that `invalid` gives them. */
  readonly checkedLines?: string;
}

const { orderInvalid, exchangeInvalid } = reportSqlDocumentValidation();
const DISCOUNT = sqlRoundHalfUpCents('h.discount_amount');
const TOTAL = sqlRoundHalfUpCents('h.total_amount');

const ORDER = {
  revenue: reportSqlHeaderNetCents('order'),
  discount: DISCOUNT,
  invalid: orderInvalid,
  checkedLines: 'left join orderLines d on d.bill_no = h.bill_no',
} as const;

const SALES_ORDER = {
  headers: 'sales_orders',
  details: 'sales_order_details',
  hasCosts: true,
  ...ORDER,
} as const;

/** The lines of each kind of trade: orders, goods handed out in exchange, and goods that came back. */
const TRADES = {
  salesOrders: { order: SALES_ORDER },
  sales: {
    order: SALES_ORDER,
    out: {
      headers: 'sales_exchanges',
      details: 'sales_exchange_out_details',
      hasCosts: true,
      revenue: reportSqlHeaderNetCents('exchange'),
      discount: DISCOUNT,
      invalid: exchangeInvalid,
      checkedLines: `left join outLines o on o.bill_no = h.bill_no
    left join returnLines r on r.bill_no = h.bill_no`,
    },
    return: { headers: 'sales_exchanges', details: 'sales_exchange_return_details', hasCosts: true },
  },
  purchases: {
    order: { headers: 'purchase_orders', details: 'purchase_order_details', hasCosts: false, ...ORDER },
    return: {
      headers: 'purchase_returns',
      details: 'purchase_return_details',
      hasCosts: false,
      revenue: `-(${TOTAL})`,
      invalid: `(h.total_amount is null or coalesce(r.invalid, 0) > 0 or ${TOTAL} <> coalesce(r.gross, 0))`,
      checkedLines: 'left join returnLines r on r.bill_no = h.bill_no',
    },
  },
} as const satisfies Readonly<Record<string, Readonly<Record<string, LineFamily>>>>;

export type Trade = keyof typeof TRADES;
type FamilyName<Kind extends Trade> = keyof (typeof TRADES)[Kind] & string;

/** The sums of one family's lines and of their headers. Quantities and amounts of lines count positive. */
export interface FamilySums {
  readonly documents: number;
  readonly documentsWithLines: number;
  /** The revenue, less discounts and returned goods. */
  readonly revenueCents: number;
  readonly discountCents: number;
  readonly grossCents: number;
  readonly quantityTicks: number;
  readonly cogsCents: number;
  readonly hasOwnUnit: 0 | 1;
  /** The first and the last of the names by which goods are counted, and of those by which they are measured. */
  readonly minBaseUnit: string | null;
  readonly maxBaseUnit: string | null;
  readonly minMeasure: string | null;
  readonly maxMeasure: string | null;
}

interface FamilyRow extends FamilySums {
  readonly family: string;
  /** The number of a document that doesn't add up. */
  readonly mismatch: string | null;
  /** The number of lines that don't say their cost. */
  readonly legacyCostRows: number;
}

type TradeSums<Kind extends Trade> = Readonly<Record<FamilyName<Kind>, FamilySums>>;

/** Sums a period's documents without loading them. Fails if one doesn't add up. */
export function sumDocuments<Kind extends Trade>(
  database: Database,
  trade: Kind,
  scope: DocumentScope,
): TradeSums<Kind> {
  const { sums, mismatch } = sumAllDocuments(database, trade, scope);
  if (mismatch) throw mismatch;
  return sums;
}

/** The warning beside figures in which a document counts that doesn't add up. */
export function describeMismatch({ billNo }: ReportDataError): string {
  return `单据 ${billNo} 的合计与明细不一致，请核对`;
}

/** Like `sumDocuments`, but a document that doesn't add up is only named, and the others count all the same. */
export function sumAllDocuments<Kind extends Trade>(
  database: Database,
  trade: Kind,
  scope: DocumentScope,
): { readonly sums: TradeSums<Kind>; readonly mismatch?: ReportDataError } {
  const families: readonly (readonly [string, LineFamily])[] = Object.entries(TRADES[trade]);
  const documents = scopedDocuments(families, scope);
  const selects = families.map(([name, family]) => selectSums(name, family));
  const rows = database.storage.all<FamilyRow>(
    `${documents.sql}\n${selects.join('\nunion all ')}`,
    documents.params,
  );
  const sums = families.map(([name, family]) => {
    const row = rows.find((each) => each.family === name);
    if (!row) throw new Error(`The sums of ${family.details} are missing`);
    if (row.legacyCostRows === 0) return [name, row] as const;
    return [name, { ...row, cogsCents: row.cogsCents + readLegacyCosts(database, family, scope) }] as const;
  });
  const [billNo] = rows.flatMap(({ mismatch }) => mismatch ?? []);
  return {
    sums: Object.fromEntries(sums) as unknown as TradeSums<Kind>,
    ...(billNo !== undefined && { mismatch: new ReportDataError('Report header/details mismatch', billNo) }),
  };
}

/** The units that the lines are counted in: of three names or more, two are enough to be mixed. */
export function unitItemsOf({
  minBaseUnit,
  maxBaseUnit,
  minMeasure,
  maxMeasure,
}: FamilySums): QuantityUnitItem[] {
  return [
    ...(minMeasure ? [{ packUnitName: minMeasure }, { packUnitName: maxMeasure }] : []),
    ...(minBaseUnit ? [{ baseUnitName: minBaseUnit }, { baseUnitName: maxBaseUnit }] : []),
  ];
}

/** The conditions on a header that still counts. */
export function activeHeaderWhere(scope: DocumentScope): SqlFragment {
  const bounds: readonly (readonly [condition: string, value: string | number | undefined])[] = [
    ['h.shop_id = ?', scope.shopId || undefined],
    ['h.customer_id = ?', scope.customerId || undefined],
    ['h.supplier_id = ?', scope.supplierId || undefined],
    ['h.created_by = ?', scope.createdByStaffId],
    ['h.bill_no in (select value from json_each(?))', scope.billNos && JSON.stringify(scope.billNos)],
    ['h.bill_date >= ?', scope.startMs],
    ['h.bill_date <= ?', scope.endMs],
  ];
  const given = bounds.flatMap(([condition, value]) => (value === undefined ? [] : [{ condition, value }]));
  const conditions = [
    'h.tenant_id = ? and h.is_deleted = 0 and h.is_latest = 1',
    businessDocumentStateSql('h'),
    ...given.map(({ condition }) => condition),
  ];
  return { sql: conditions.join(' and '), params: [scope.tenantId, ...given.map(({ value }) => value)] };
}

/** The current lines `d` of the documents in scope, found by their bills' numbers. */
export function activeLinesWhere(headers: string, scope: DocumentScope): SqlFragment {
  const isActive = activeHeaderWhere(scope);
  return {
    sql: `+d.tenant_id = ? and +d.is_deleted = 0 and +d.is_latest = 1
  and d.bill_no in (select h.bill_no from ${headers} h where ${isActive.sql})`,
    params: [scope.tenantId, ...isActive.params],
  };
}

/** Names the headers of each table and the sums of each family's lines. */
function scopedDocuments(
  families: readonly (readonly [string, LineFamily])[],
  scope: DocumentScope,
): SqlFragment {
  const isActive = activeHeaderWhere(scope);
  const tables = [...new Set(families.map(([, { headers }]) => headers))];
  const defaultUnit = readDefaultBaseUnit(scope.tenantId);
  const lines = families.map(([name, family]) => sumLines(name, family, scope, defaultUnit));
  return {
    sql: `with ${[
      OWN_UNITS,
      ...tables.map(
        (table) =>
          `scoped_${table} as materialized (select ${HEADER_COLUMNS[table]} from ${table} h where ${isActive.sql})`,
      ),
      ...lines.map(({ sql }) => sql),
    ].join(',\n')}`,
    params: [
      scope.tenantId,
      ...tables.flatMap(() => isActive.params),
      ...lines.flatMap(({ params }) => params),
    ],
  };
}

/** The few products that aren't counted in the common unit: looking up each line's product would take longer. */
const OWN_UNITS = `ownUnits as materialized (
  select business_id as product, trim(base_unit_name) as name from products
  where tenant_id = ? and is_latest = 1 and trim(base_unit_name) <> ''
)`;

/** A row for each document that has lines. */
function sumLines(name: string, family: LineFamily, scope: DocumentScope, defaultUnit: string): SqlFragment {
  const { details, headers, hasCosts } = family;
  const cents = sqlRoundHalfUpCents('d.amount');
  const baseUnit = `case when not (${IS_MEASURED_LINE}) then coalesce(u.name, ?) end`;
  const measure = `case when ${IS_MEASURED_LINE} then trim(d.pack_unit_name) end`;
  const lines = activeLinesWhere(headers, scope);
  return {
    sql: `${name}Lines as materialized (select d.bill_no,
  coalesce(sum(${cents}), 0) as gross,
  coalesce(sum(case when d.amount > 0 then ${cents} end), 0) as positiveGross,
  coalesce(sum(${sqlRoundHalfUpQuantityTicks('d.quantity')}), 0) as ticks,
  min(${measure}) as minMeasure,
  max(${measure}) as maxMeasure,
  max(u.name is not null) as hasOwnUnit,
  min(${baseUnit}) as minBaseUnit,
  max(${baseUnit}) as maxBaseUnit,
  ${hasCosts ? `coalesce(sum(${sqlRoundHalfUpCents('d.total_cost')}), 0)` : '0'} as cost,
  ${hasCosts ? 'sum(d.total_cost is null)' : '0'} as legacy,
  sum(d.amount is null or coalesce(d.line_business_id, '') = '')
    + count(*) - count(distinct d.line_business_id) as invalid
from ${details} d
left join ownUnits u on u.product = d.product_business_id
where ${lines.sql} group by d.bill_no)`,
    params: [defaultUnit, defaultUnit, ...lines.params],
  };
}

function selectSums(name: string, { headers, revenue, discount, invalid, checkedLines }: LineFamily): string {
  const ofHeaders = (sum: string) => `(select ${sum} from scoped_${headers} h)`;
  const sumOf = (cents?: string) => (cents ? ofHeaders(`coalesce(sum(${cents}), 0)`) : '0');
  const mismatch = invalid
    ? `coalesce((select h.bill_no from scoped_${headers} h ${checkedLines} where ${invalid} limit 1),
    (select bill_no from scoped_${headers} group by bill_no having count(*) > 1 limit 1))`
    : 'null';
  return `select '${name}' as family, ${ofHeaders('count(*)')} as documents, count(*) as documentsWithLines,
  ${sumOf(revenue)} as revenueCents, ${sumOf(discount)} as discountCents, ${mismatch} as mismatch,
  coalesce(sum(gross), 0) as grossCents, coalesce(sum(ticks), 0) as quantityTicks,
  coalesce(sum(cost), 0) as cogsCents, coalesce(sum(legacy), 0) as legacyCostRows,
  coalesce(max(hasOwnUnit), 0) as hasOwnUnit, min(minBaseUnit) as minBaseUnit, max(maxBaseUnit) as maxBaseUnit,
  min(minMeasure) as minMeasure, max(maxMeasure) as maxMeasure from ${name}Lines`;
}

/** The costs of lines from before lines recorded them. */
function readLegacyCosts(
  { storage }: Database,
  { headers, details }: LineFamily,
  scope: DocumentScope,
): number {
  const lines = activeLinesWhere(headers, scope);
  const rows = storage.all<{ quantity: number; unitCost: number | null }>(
    `select d.quantity, d.unit_cost_snapshot as unitCost from ${details} d
    where d.total_cost is null and ${lines.sql}`,
    lines.params,
  );
  return rows.reduce((sum, row) => sum + toCents(resolveLineTotalCost(row)), 0);
}
