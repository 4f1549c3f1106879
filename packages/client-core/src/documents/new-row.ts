import type { Database, Model, ModelClass } from '@marwinto/object-store';

/** A row by the properties of its model. What is left out keeps the store's defaults. */
export type NewRow<M extends Model> = {
  readonly [Field in Exclude<keyof M, keyof Model>]?: M[Field] | undefined;
};

export function prepareNewRow<M extends Model>(
  database: Database,
  model: ModelClass<M>,
  fields: NewRow<M>,
): M {
  return database.collection(model).prepareCreate((row) => {
    Object.assign(row, fields);
  });
}
