import { type Database, eq, type Model, type ModelClass, type RowOf, sortBy } from '@marwinto/object-store';

type HeadRow = Model['raw'] & {
  tenant_id: string;
  business_id: string;
  sequence: number;
  is_latest: boolean;
  is_deleted: boolean;
};

/** The current row of a product, a SKU or a supplier link; null when it is deleted or was never there. */
export function findLiveHead<M extends Model<HeadRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  businessId: string,
): RowOf<M> | null {
  return database
    .collection(model)
    .query(
      eq('tenant_id', tenantId),
      eq('business_id', businessId),
      eq('is_latest', true),
      eq('is_deleted', false),
      sortBy('sequence', 'desc'),
    )
    .firstRow();
}
