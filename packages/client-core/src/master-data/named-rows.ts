import {
  type AnyRow,
  type Database,
  eq,
  type Model,
  type ModelClass,
  notEq,
  type RowOf,
  sortBy,
} from '@marwinto/object-store';

/** An entry of one of the tenant's small lists, which users know by its name. */
export type NamedRow = AnyRow & { tenant_id: string; is_deleted: boolean; name: string; sort_order: number };

export function findActiveByName<M extends Model<NamedRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  name: string,
  exceptId = '',
): RowOf<M> | null {
  return database
    .collection(model)
    .query(eq('tenant_id', tenantId), eq('is_deleted', false), eq('name', name), notEq('id', exceptId))
    .firstRow();
}

/** The last place that is taken in the list; 0 while there is no row. */
export function getMaxSortOrder<M extends Model<NamedRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
): number {
  const last = database
    .collection(model)
    .query(eq('tenant_id', tenantId), eq('is_deleted', false), sortBy('sort_order', 'desc'))
    .firstRow();
  return last?.sort_order ?? 0;
}
