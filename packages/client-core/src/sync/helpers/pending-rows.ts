import type { Database, Model, ModelClass, RowOf } from '@marwinto/object-store';

/** The rows that were created or changed here and not pushed yet, found without reading the many others. */
export function readPendingRows<M extends Model>(database: Database, model: ModelClass<M>): RowOf<M>[] {
  const { sql } = database.collection(model);
  return (['created', 'updated'] as const).flatMap(
    (status) => sql.readByStatus(database.storage, status) as RowOf<M>[],
  );
}
