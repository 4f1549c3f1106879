import type { Backend } from '../backend.ts';

/** The rows of a table whose stamps lie between two: behind the first, up to the second. */
export interface Range {
  readonly tenantId: string;
  readonly table: string;
  readonly after: number;
  readonly until: number;
}

/** Rows as the text of two JSON lists, without their brackets. */
export interface Chunk {
  readonly count: number;
  readonly last: number;
  readonly created: Uint8Array;
  readonly updated: Uint8Array;
}

type Storage = Pick<Backend, 'database'>;

/** The database joins the rows as they are stored: none of them is decoded on its way to a till. */
export function readChunk(
  { database }: Storage,
  { table, tenantId, after, until }: Range,
  { limit, bornAfter }: { readonly limit: number; readonly bornAfter: number },
): Chunk {
  const listOf = (condition: string) => `cast(group_concat(body, ',') filter (where ${condition}) as blob)`;
  const chunk = database.get(
    `select count(*) as count, max(stamp) as last,
      ${listOf('born > ?')} as created, ${listOf('born <= ?')} as updated
    from (
      select stamp, born, body from ${table} where tenant_id = ? and stamp > ? and stamp <= ?
      order by stamp limit ?
    )`,
    bornAfter,
    bornAfter,
    tenantId,
    after,
    until,
    limit,
  );
  return {
    count: Number(chunk?.count),
    last: Number(chunk?.last),
    created: bytesOf(chunk?.created),
    updated: bytesOf(chunk?.updated),
  };
}

export function hasRows({ database }: Storage, { table, tenantId, after, until }: Range): boolean {
  const sql = `select 1 from ${table} where tenant_id = ? and stamp > ? and stamp <= ? limit 1`;
  return database.get(sql, tenantId, after, until) !== undefined;
}

/** The ids of rows that were removed for good, and haven't come back. */
export function readRemovedIds(
  { database }: Storage,
  { table, tenantId, after, until }: Range,
): readonly unknown[] {
  return database
    .all(
      `select id from tombstones as gone
      where tenant_id = ? and stamp > ? and stamp <= ? and table_name = ? and not exists (
        select 1 from ${table} as back where back.id = gone.id and back.tenant_id = gone.tenant_id
      )`,
      tenantId,
      after,
      until,
      table,
    )
    .map(({ id }) => id);
}

function bytesOf(list: unknown): Uint8Array {
  return list instanceof Uint8Array ? list : new Uint8Array();
}
