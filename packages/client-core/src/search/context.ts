import {
  type AnyRow,
  type Clause,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type Query,
} from '@marwinto/object-store';

type TenantModel = Model<AnyRow & { tenant_id: string; is_deleted: boolean }>;

/** The database and the tenant whose products are searched. */
export interface ProductSearchContext {
  readonly database: Database;
  readonly tenantId: string;
  /** The tenant's rows that are not deleted; of versions only the last. */
  readonly tenantQuery: <M extends TenantModel>(
    model: ModelClass<M>,
    ...clauses: readonly Clause<M['raw']>[]
  ) => Query<M>;
}

export function createProductSearchContext(database: Database, tenantId: string): ProductSearchContext {
  return {
    database,
    tenantId,
    tenantQuery: (model, ...clauses) => {
      const live = database
        .collection(model)
        .query(eq('tenant_id', tenantId), eq('is_deleted', false), ...clauses);
      const hasVersions = 'is_latest' in model.table.columns;
      return hasVersions ? live.with(eq('is_latest', true) as Clause<AnyRow>) : live;
    },
  };
}
