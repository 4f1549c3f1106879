import {
  type AnyRow,
  type Collection,
  type Condition,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type RowOf,
} from '@marwinto/object-store';
import { Color, Size } from './schema/catalogue.ts';
import { Supplier } from './schema/partners.ts';

export * from './schema/versions.ts';

type TenantRow = AnyRow & { tenant_id: string };

/** The most values that one statement looks for. */
export const SQLITE_ONE_OF_CHUNK_SIZE = 200;

const NOT_DELETED = eq('is_deleted', false);

/**
 * The rows whose column holds one of many values, however many there are. They come in no order and can't be paged:
 * each statement knows only some of them.
 */
export function fetchInFieldChunks<M extends Model>(
  database: Database,
  model: ModelClass<M>,
  column: string & keyof M['raw'],
  values: readonly (string | null | undefined)[],
  conditions: readonly Condition<M['raw']>[] = [],
): RowOf<M>[] {
  const query = database.collection(model).query(...conditions);
  const wanted = [...new Set(values.map((value) => value ?? ''))].filter((value) => value !== '');
  return chunksOf(wanted, SQLITE_ONE_OF_CHUNK_SIZE).flatMap((chunk) =>
    query.with({ type: 'oneOf', column, values: chunk }).rows(),
  );
}

export function fetchByTenantAndFieldChunks<M extends Model<TenantRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  column: string & keyof M['raw'],
  values: readonly (string | null | undefined)[],
  conditions: readonly Condition<M['raw']>[] = [],
): RowOf<M>[] {
  return fetchInFieldChunks(database, model, column, values, [eq('tenant_id', tenantId), ...conditions]);
}

export function fetchColorsByIds(
  database: Database,
  tenantId: string,
  ids: readonly string[],
): RowOf<Color>[] {
  return fetchByTenantAndFieldChunks(database, Color, tenantId, 'id', ids, [NOT_DELETED]);
}

export function fetchSizesByIds(database: Database, tenantId: string, ids: readonly string[]): RowOf<Size>[] {
  return fetchByTenantAndFieldChunks(database, Size, tenantId, 'id', ids, [NOT_DELETED]);
}

/** Includes deleted suppliers, because old documents name them. */
export function fetchSuppliersByIds(
  database: Database,
  tenantId: string,
  ids: readonly string[],
): RowOf<Supplier>[] {
  return fetchByTenantAndFieldChunks(database, Supplier, tenantId, 'id', ids);
}

/** Bounds how much a step holds at once: each chunk is done before the next is begun. */
export async function forEachChunk<Item>(
  items: readonly Item[],
  size: number,
  run: (chunk: readonly Item[]) => unknown,
): Promise<void> {
  for (const chunk of chunksOf(items, size)) await run(chunk);
}

/** A row that is missing or outside the scope is an answer, not a failure. */
export function findOptionalById<M extends Model>(
  collection: Collection<M>,
  id: string,
  ...scope: readonly Condition<M['raw']>[]
): M | null {
  return collection.query(eq('id', id), ...scope).first();
}

function chunksOf<Item>(items: readonly Item[], size: number): (readonly Item[])[] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  );
}
