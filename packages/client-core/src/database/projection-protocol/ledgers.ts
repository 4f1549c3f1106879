import type { Database } from '@marwinto/object-store';
import type { Pause } from './pause.ts';
import type { ProjectionKind } from './specs.ts';

/** The ledger from which a projection's sums come. */
interface Ledger {
  readonly table: string;
  /** The columns that say how much a row adds, and to which sum. */
  readonly counted: readonly string[];
}

export const LEDGERS: Readonly<Record<ProjectionKind, Ledger>> = {
  inventory: {
    table: 'stock_movements',
    counted: ['tenant_id', 'shop_id', 'sku_business_id', 'quantity', 'type', 'reference_type', 'is_deleted'],
  },
  partnerAccount: {
    table: 'partner_ar_flows',
    counted: ['tenant_id', 'shop_id', 'partner_type', 'partner_id', 'amount', 'is_deleted'],
  },
};

const ROWS_OF_A_PART = 10_000;
/** Other work waits while this many rows are added to the sums. */
const ADDED_ROWS = 250;

/** A stretch of a ledger, in the order in which its rows were stored. */
export interface LedgerRows {
  readonly after: number;
  readonly last: number;
  /** Whether the ledger has no rows after these. */
  readonly areAll: boolean;
}

export function nextLedgerRows({ storage }: Database, kind: ProjectionKind, after: number): LedgerRows {
  const sql = `select max(id) as last, count(*) as count
    from (select rowid as id from ${LEDGERS[kind].table} where rowid > ? order by rowid limit ?)`;
  const next = storage.first<{ last: number | null; count: number }>(sql, [after, ADDED_ROWS]);
  return { after, last: next?.last ?? after, areAll: (next?.count ?? 0) < ADDED_ROWS };
}

/**
 * Reads all rows that a ledger holds of a tenant, part by part in the order in which they lie on the disk. Other work
 * has its turn between two parts, so no customer waits for this. `selected` goes into the query as it stands.
 */
export async function* readLedgerInParts<Row extends object>(
  { storage }: Database,
  kind: ProjectionKind,
  selected: string,
  tenantId: string,
  pause: Pause,
): AsyncGenerator<readonly Row[]> {
  const { table } = LEDGERS[kind];
  const sql = `select ${selected} from ${table} where rowid > ? and rowid <= ? and +tenant_id = ? and +is_deleted = 0`;
  const last = storage.first<{ id: number | null }>(`select max(rowid) as id from ${table}`)?.id ?? 0;
  for (let start = 0; start < last; start += ROWS_OF_A_PART) {
    yield storage.all<Row>(sql, [start, start + ROWS_OF_A_PART, tenantId]);
    await pause();
  }
}

/** The tenants with rows in a ledger. An index leads from one to the next, past all their rows. */
export function* tenantIdsOfLedger({ storage }: Database, kind: ProjectionKind): Generator<string> {
  const sql = `select min(tenant_id) as id from ${LEDGERS[kind].table} where tenant_id > ?`;
  let id: string | null = '';
  while (true) {
    id = storage.first<{ id: string | null }>(sql, [id])?.id ?? null;
    if (id === null) return;
    yield id;
  }
}
