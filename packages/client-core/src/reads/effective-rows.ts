import {
  type AnyRow,
  type Clause,
  type Condition,
  type Database,
  eq,
  type Model,
  type ModelClass,
  oneOf,
  type RowOf,
} from '@marwinto/object-store';
import {
  type BusinessEffectRow,
  type BusinessValidity,
  businessValidityEvidenceRequests,
  createInMemoryBusinessValidity,
  type EffectiveBusinessRows,
  emptyEffectiveBusinessRows,
  mapEffectiveBusinessRows,
  projectDetailRowsByEffectiveHeaders,
  projectEffectiveRows,
} from '@marwinto/shared/documents';
import { getDocumentVoidedRule, getHeaderTableForDetail } from '@marwinto/shared/tables';
import { fetchByTenantAndFieldChunks, PurchaseOrder, PurchaseOrderDetail } from '../database/index.ts';

type TenantModel = Model<AnyRow & { tenant_id: string; is_deleted: boolean }>;

export interface EffectiveRowsQuery<M extends TenantModel> {
  readonly model: ModelClass<M>;
  readonly tenantId: string;
  /** The clauses can't page: rows that are left out afterwards would be missing from the page. */
  readonly clauses?: readonly Clause<M['raw']>[];
  /** Includes earlier versions of documents and lines, as long as their document still holds. */
  readonly historicalDetails?: boolean;
}

export interface EffectiveRowsByFieldQuery<M extends TenantModel> extends EffectiveRowsQuery<M> {
  readonly clauses?: readonly Condition<M['raw']>[];
  readonly field: string & keyof M['raw'];
  readonly values: readonly (string | null | undefined)[];
}

/** The rows that still count: no document that was cancelled, no line of one, no ledger row that was taken back. */
export function readEffectiveRows<M extends TenantModel>(
  database: Database,
  query: EffectiveRowsQuery<M>,
): EffectiveBusinessRows<RowOf<M>> {
  const { model, tenantId, clauses = [] } = query;
  if (clauses.some(({ type }) => type === 'take' || type === 'skip')) {
    throw new Error('Effective business pagination must follow validity filtering');
  }
  const rows = database
    .collection(model)
    .query(eq('tenant_id', tenantId), eq('is_deleted', false), ...currentClauses(query), ...clauses)
    .rows();
  return filterEffectiveRows(database, query, rows);
}

export function readEffectiveRowsByField<M extends TenantModel>(
  database: Database,
  query: EffectiveRowsByFieldQuery<M>,
): EffectiveBusinessRows<RowOf<M>> {
  const { model, tenantId, field, values, clauses = [] } = query;
  const rows = fetchByTenantAndFieldChunks(database, model, tenantId, field, values, [
    eq('is_deleted', false),
    ...currentClauses(query),
    ...clauses,
  ]);
  return filterEffectiveRows(database, query, rows);
}

/** Keeps those of the given rows that still count. */
export function filterEffectiveRows<M extends TenantModel>(
  database: Database,
  { model, tenantId, historicalDetails }: EffectiveRowsQuery<M>,
  rows: readonly RowOf<M>[],
): EffectiveBusinessRows<RowOf<M>> {
  const { name } = model.table;
  const headerTable =
    getHeaderTableForDetail(name) ?? (historicalDetails && isHeader(name) ? name : undefined);
  if (!headerTable) return projectCurrentBusinessRows(database, tenantId, name, rows);
  if (rows.length === 0) return emptyEffectiveBusinessRows();

  const views = rows.map(viewOf);
  const headers = readRows(database, headerTable, tenantId, 'bill_no', billNosOf(views), true);
  const effectiveHeaders = projectCurrentBusinessRows(database, tenantId, headerTable, headers);
  const effective = projectDetailRowsByEffectiveHeaders(
    views,
    mapEffectiveBusinessRows(effectiveHeaders, viewOf),
  );
  return mapEffectiveBusinessRows(effective, ({ row }) => row);
}

/** Judges rows of any table by what the database holds about them. */
export function projectCurrentBusinessRows<Row extends AnyRow>(
  database: Database,
  tenantId: string,
  table: string,
  rows: readonly Row[],
): EffectiveBusinessRows<Row> {
  if (rows.length === 0) return emptyEffectiveBusinessRows();
  const views = rows.map(viewOf);
  const validity = loadBusinessValidity(database, tenantId, table, views);
  return mapEffectiveBusinessRows(projectEffectiveRows({ table, rows: views, validity }), ({ row }) => row);
}

function loadBusinessValidity(
  database: Database,
  tenantId: string,
  table: string,
  rows: readonly BusinessEffectRow[],
): BusinessValidity {
  const evidence = new Map<string, BusinessEffectRow[]>();
  for (const request of businessValidityEvidenceRequests(table, rows)) {
    const { field, values, latestOnly } = request;
    const found = readRows(database, request.table, tenantId, field, values, latestOnly).map(viewOf);
    evidence.set(request.table, [...(evidence.get(request.table) ?? []), ...found]);
  }
  return createInMemoryBusinessValidity(evidence);
}

function readRows(
  database: Database,
  table: string,
  tenantId: string,
  field: string,
  values: readonly string[],
  latestOnly: boolean,
): Readonly<AnyRow>[] {
  const versions = latestOnly ? [eq('is_latest', true)] : [];
  return database
    .collectionNamed(table)
    .query(eq('tenant_id', tenantId), eq('is_deleted', false), ...versions, oneOf(field, values))
    .rows();
}

/** Leaves out superseded versions, which needn't be read unless the query asks for them. */
function currentClauses<M extends TenantModel>({
  model,
  historicalDetails,
}: EffectiveRowsQuery<M>): Condition<M['raw']>[] {
  const { name } = model.table;
  const hasVersions = isHeader(name) || getHeaderTableForDetail(name) !== undefined;
  return hasVersions && !historicalDetails ? [eq('is_latest', true) as Condition<M['raw']>] : [];
}

function isHeader(table: string): boolean {
  return getDocumentVoidedRule(table)?.kind === 'cancelledStatus';
}

/** A row with the facts that decide whether it counts, under the names by which the rules know them. */
function viewOf<Row extends Readonly<AnyRow>>(row: Row): BusinessEffectRow & { readonly row: Row } {
  const values = {
    tenantId: row.tenant_id,
    shopId: row.shop_id,
    skuBusinessId: row.sku_business_id,
    customerId: row.customer_id,
    partnerType: row.partner_type,
    partnerId: row.partner_id,
    referenceType: row.reference_type,
    referenceNo: row.reference_no,
    billNo: row.bill_no,
    status: row.status,
    cancelledAt: row.cancelled_at,
    isDeleted: row.is_deleted,
  };
  return { ...(values as BusinessEffectRow), row };
}

function billNosOf(rows: readonly BusinessEffectRow[]): string[] {
  return [...new Set(rows.flatMap(({ billNo }) => billNo || []))];
}

export interface LatestPurchaseArrivals {
  /** The line by which each SKU last came in. */
  readonly latestBySku: ReadonlyMap<string, RowOf<PurchaseOrderDetail>>;
  readonly billDates: ReadonlyMap<string, number>;
}

export function readLatestPurchaseArrivals(
  database: Database,
  tenantId: string,
  shopId: string,
  skuBusinessIds: readonly string[],
): LatestPurchaseArrivals {
  const ofShop = eq('shop_id', shopId);
  const details = fetchByTenantAndFieldChunks(
    database,
    PurchaseOrderDetail,
    tenantId,
    'sku_business_id',
    skuBusinessIds,
    [ofShop, eq('is_deleted', false)],
  );
  const orders = readEffectiveRowsByField(database, {
    model: PurchaseOrder,
    tenantId,
    field: 'bill_no',
    values: details.map((detail) => detail.bill_no),
    clauses: [ofShop],
  });
  const billDates = new Map(orders.map((order) => [order.bill_no, order.bill_date]));
  const dateOf = (detail: RowOf<PurchaseOrderDetail>) => billDates.get(detail.bill_no) ?? 0;
  const oldestFirst = details
    .filter((detail) => detail.sku_business_id && billDates.has(detail.bill_no))
    .sort(
      (left, right) =>
        dateOf(left) - dateOf(right) ||
        left.created_at - right.created_at ||
        left.bill_no.localeCompare(right.bill_no),
    );
  return { latestBySku: new Map(oldestFirst.map((detail) => [detail.sku_business_id, detail])), billDates };
}
