import type { Database, Storage } from '@marwinto/object-store';
import { LEDGERS, type ProjectionKind } from '../database/index.ts';

/**
 * Marks up to which row a ledger is contained in a tenant's sums. Ledgers only grow in ordinary business, so with the
 * mark a sale costs its own rows, however many its goods and its customer have already.
 *
 * The mark lasts as long as the connection. Triggers remove it as soon as anybody changes or deletes a row of the
 * ledger; the sums concerned are then made anew from all their rows.
 */

/** To be called when the sums hold the whole ledger, before anything else can be written. */
export function markAllCounted(database: Database, kind: ProjectionKind, tenantId: string): void {
  const sql = `select max(rowid) as last from ${LEDGERS[kind].table}`;
  const last = database.storage.first<{ last: number | null }>(sql)?.last ?? 0;
  markCounted(database, kind, tenantId, last);
}

export function markCounted(
  { storage }: Database,
  kind: ProjectionKind,
  tenantId: string,
  last: number,
): void {
  const { table, counted } = LEDGERS[kind];
  createMarks(storage);
  const removeMarks = `begin delete from counted_rows where ledger = '${table}'; end`;
  storage.run(
    `create temp trigger if not exists ${table}_changed
    after update of ${counted.join(', ')} on main.${table} ${removeMarks}`,
  );
  storage.run(
    `create temp trigger if not exists ${table}_deleted after delete on main.${table} ${removeMarks}`,
  );
  storage.run('replace into counted_rows values (?, ?, ?)', [table, tenantId, last]);
}

/** The last row that the sums hold, or nothing when they may lack others. */
export function lastCountedRow(
  { storage }: Database,
  kind: ProjectionKind,
  tenantId: string,
): number | undefined {
  createMarks(storage);
  const sql = 'select last from counted_rows where ledger = ? and tenant_id = ?';
  return storage.first<{ last: number }>(sql, [LEDGERS[kind].table, tenantId])?.last;
}

export function removeCountedMark({ storage }: Database, kind: ProjectionKind, tenantId: string): void {
  createMarks(storage);
  storage.run('delete from counted_rows where ledger = ? and tenant_id = ?', [LEDGERS[kind].table, tenantId]);
}

function createMarks(storage: Storage): void {
  storage.run(
    `create temp table if not exists counted_rows
    (ledger text not null, tenant_id text not null, last integer not null, primary key (ledger, tenant_id))`,
  );
}
