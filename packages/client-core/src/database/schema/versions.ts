import {
  type AnyRow,
  type Clause,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type Query,
  type RowOf,
  sortBy,
  take,
} from '@marwinto/object-store';

/** The reads of tables whose rows are versions of something. Models ask them too, so they know no table. */

/** The tenant and the number that all versions of a document have in common. */
export interface BillKey {
  readonly tenantId: string;
  readonly billNo: string;
}

type VersionRow = AnyRow & { tenant_id: string; sequence: number; is_latest: boolean; is_deleted: boolean };
type HeadRow = VersionRow & { business_id: string };
type DocumentRow = VersionRow & { bill_no: string };
type LineRow = DocumentRow & { sort_order: number };

/** The versions that count: not replaced by a newer one, and not deleted. */
export function latest<M extends Model<VersionRow>>(
  database: Database,
  model: ModelClass<M>,
  ...clauses: readonly Clause<M['raw']>[]
): Query<M> {
  return database.collection(model).query(eq('is_deleted', false), eq('is_latest', true), ...clauses);
}

export function latestByTenant<M extends Model<VersionRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  ...clauses: readonly Clause<M['raw']>[]
): Query<M> {
  return latest(database, model, eq('tenant_id', tenantId), ...clauses);
}

/** The current row of a product, a SKU or a supplier link; null when it is deleted or was never there. */
export function findLatestByBusinessId<M extends Model<HeadRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  businessId: string,
): RowOf<M> | null {
  return latestByBusinessId(database, model, tenantId, businessId).with(eq('is_deleted', false)).firstRow();
}

export function findLatestByBusinessIdIncludingDeleted<M extends Model<HeadRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  businessId: string,
): RowOf<M> | null {
  return latestByBusinessId(database, model, tenantId, businessId).firstRow();
}

function latestByBusinessId<M extends Model<HeadRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  businessId: string,
): Query<M> {
  return database
    .collection(model)
    .query(
      eq('tenant_id', tenantId),
      eq('business_id', businessId),
      eq('is_latest', true),
      sortBy('sequence', 'desc'),
    );
}

export function latestHeaderByBillNo<M extends Model<DocumentRow>>(
  database: Database,
  model: ModelClass<M>,
  { tenantId, billNo }: BillKey,
): Query<M> {
  return latestByTenant(database, model, tenantId, eq('bill_no', billNo), take(1));
}

export function findLatestHeaderByBillNo<M extends Model<DocumentRow>>(
  database: Database,
  model: ModelClass<M>,
  key: BillKey,
): RowOf<M> | null {
  return latestHeaderByBillNo(database, model, key).firstRow();
}

/** The current lines of a document, in its order. */
export function listLatestDetailsByBillNo<M extends Model<LineRow>>(
  database: Database,
  model: ModelClass<M>,
  { tenantId, billNo }: BillKey,
): RowOf<M>[] {
  return latestByTenant(
    database,
    model,
    tenantId,
    eq('bill_no', billNo),
    sortBy('sort_order'),
    sortBy('sequence'),
  ).rows();
}

/** Every version of a document, or of its lines, from the first; deleted ones too. */
export function historyByBillNo<M extends Model<DocumentRow>>(
  database: Database,
  model: ModelClass<M>,
  { tenantId, billNo }: BillKey,
): Query<M> {
  return database
    .collection(model)
    .query(eq('tenant_id', tenantId), eq('bill_no', billNo), sortBy('sequence'));
}

export function listHistoryByBillNo<M extends Model<DocumentRow>>(
  database: Database,
  model: ModelClass<M>,
  key: BillKey,
): RowOf<M>[] {
  return historyByBillNo(database, model, key).rows();
}
