import { type Database, generateId, type Model, type ModelClass } from '@marwinto/object-store';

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

/** The version fields of a new product, SKU or supplier link: one row, which later changes rewrite. */
export function firstHeadVersion() {
  return {
    sequence: 1,
    eventType: 'created',
    eventId: generateId(),
    isLatest: true,
    isDeleted: false,
  };
}
