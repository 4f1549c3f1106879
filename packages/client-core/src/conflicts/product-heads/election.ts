import { type AnyRow, type Database, eq, type Model, oneOf } from '@marwinto/object-store';
import { PRODUCT_AGGREGATE_TABLE_LIST } from '@marwinto/shared/tables';

/** Products, their SKUs and their suppliers: one live row for each business id, updated in place. */
export type ProductTable = (typeof PRODUCT_AGGREGATE_TABLE_LIST)[number];

type Head = Readonly<AnyRow>;

/** The rows that stand for one business id, by `headKeyOf`. */
export type HeadGroups = ReadonlyMap<string, readonly Head[]>;

/** Rows that only this device knows come before those that the server can send again. */
const STATUS_RANKS = { created: 0, deleted: 0, updated: 1, synced: 2 } as const;

export function isProductTable(table: string): table is ProductTable {
  return PRODUCT_AGGREGATE_TABLE_LIST.some((productTable) => productTable === table);
}

/** The key of the business id that a row stands for. Rows without one have no key, and are never merged. */
export function headKeyOf({ tenant_id, business_id }: Readonly<Record<string, unknown>>): string | undefined {
  return tenant_id && business_id ? JSON.stringify([tenant_id, business_id]) : undefined;
}

function groupByHeadKey(rows: readonly Head[]): HeadGroups {
  const groups = new Map<string, Head[]>();
  for (const row of rows) {
    const key = headKeyOf(row);
    if (key === undefined) continue;
    const group = groups.get(key);
    if (group) group.push(row);
    else groups.set(key, [row]);
  }
  return groups;
}

/** The local heads, deleted ones included. */
export function collectLocalProductHeads(
  database: Database,
  table: ProductTable,
  businessIds: readonly string[],
): HeadGroups {
  if (businessIds.length === 0) return new Map();
  const heads = database
    .collectionNamed(table)
    .query(oneOf('business_id', businessIds), eq('is_latest', true));
  return groupByHeadKey(heads.rows());
}

export function pickProductHeadWinner(rows: readonly Head[]): Head {
  const [first, ...others] = rows;
  if (!first) throw new Error('[ProductHead] pickProductHeadWinner requires at least one row');
  return others.reduce((winner, row) => (isBetter(row, winner) ? row : winner), first);
}

function isBetter(one: Head, other: Head): boolean {
  const rank = STATUS_RANKS[one._status] - STATUS_RANKS[other._status];
  if (rank !== 0) return rank < 0;
  const age = lastModifiedOf(one) - lastModifiedOf(other);
  return age === 0 ? one.id > other.id : age > 0;
}

export function lastModifiedOf({ last_modified }: Head): number {
  return Number(last_modified ?? 0);
}

/** The row that stands for a business id here. */
export function resolveLocalProductHead(
  database: Database,
  table: ProductTable,
  tenantId: string,
  businessId: string,
): Model | undefined {
  const key = headKeyOf({ tenant_id: tenantId, business_id: businessId });
  const heads = key && collectLocalProductHeads(database, table, [businessId]).get(key);
  return heads ? database.collectionNamed(table).modelOf(pickProductHeadWinner(heads)) : undefined;
}
