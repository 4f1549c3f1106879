import {
  type AnyRow,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type Query,
  type RowOf,
  sortBy,
} from '@marwinto/object-store';

type HeadRow = AnyRow & {
  tenant_id: string;
  business_id: string;
  sequence: number;
  is_latest: boolean;
  is_deleted: boolean;
};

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
