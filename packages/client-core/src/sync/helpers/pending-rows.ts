import type { Database, Model, ModelClass, RowOf } from '@marwinto/object-store';

/** Created or changed here, and not yet pushed. Finds them without a look at the many others. */
export function readPendingRows<M extends Model>(database: Database, model: ModelClass<M>): RowOf<M>[] {
  const { sql } = database.collection(model);
  return (['created', 'updated'] as const).flatMap(
    (status) => sql.readByStatus(database.storage, status) as RowOf<M>[],
  );
}
