import { type AnyRow, Database, type Model, type ModelClass, Storage } from '@marwinto/object-store';
import { MOBILE_MODEL_CLASSES } from '../registry.ts';
import { schema } from '../schema.ts';

/** The whole schema, empty and in memory. */
export function openMemoryDatabase(): Database {
  return new Database(new Storage({ file: ':memory:', schema }), MOBILE_MODEL_CLASSES);
}

/** Stores rows that name only the columns that matter. */
export function storeRows<M extends Model>(
  database: Database,
  model: ModelClass<M>,
  rows: readonly Partial<M['raw'] & AnyRow>[],
): Promise<M[]> {
  return database.write(() => {
    const models = rows.map((row) => database.collection(model).prepareCreateFromRaw(row));
    database.batch(models);
    return models;
  });
}
