import { desktopMigrations } from '@marwinto/desktop/testing';
import { type MigrationAction, quoteIdentifier, type SqlRow, type Storage } from '@marwinto/object-store';
import { resolveOrderPaymentStatus } from '@marwinto/shared/documents';
import type { Random } from '../shop/random.ts';

/** Where a file keeps the version of the schema with which it was last pulled. */
const PULLED_VERSION = 'sync.last-pulled-schema-version';
/** Where a first pull goes on that was interrupted, and the version of the tables that it has filled so far. */
const INITIAL_PULL = 'sync.initial-pull-cursor';

/** Takes from a file what the last versions have brought, as if an older program had written it. */
export function makeOlder(storage: Storage, version: number): void {
  const undone = desktopMigrations.filter(({ toVersion }) => toVersion > version);
  const actions = undone
    .toSorted((a, b) => b.toVersion - a.toVersion)
    .flatMap((step) => step.actions.toReversed());
  storage.execute(
    ...actions.flatMap((action) => undoSql(storage, action)),
    `pragma user_version = ${version}`,
  );
  const pulled = Number(storage.getLocal(PULLED_VERSION) ?? version);
  storage.setLocal(PULLED_VERSION, String(Math.min(pulled, version)));
  const interrupted = storage.getLocal(INITIAL_PULL);
  if (interrupted === null) return;
  const { cursor, schemaVersion } = JSON.parse(interrupted);
  const filled = { cursor, schemaVersion: Math.min(schemaVersion, version) };
  storage.setLocal(INITIAL_PULL, JSON.stringify(filled));
}

interface PendingAllocation {
  readonly id: string;
  readonly billNo: string;
  readonly amount: number;
  readonly operatedBy: string;
}

type Version = SqlRow & {
  readonly id: string;
  readonly event_id: string;
  readonly sequence: number;
  readonly final_amount: number;
  readonly paid_amount: number;
};

/**
 * Settles sales as older programs did: with a new version of the sale, to which the allocation is tied. Some skipped
 * sequence numbers.
 */
export function settleByVersions(storage: Storage, random: Random): void {
  const pending = storage.all<PendingAllocation>(
    `select id, order_bill_no as billNo, amount, operated_by as operatedBy from settlement_allocations
     where _status = 'created' and action = 'allocate' and order_table = 'sales_orders' and order_sequence is null
     order by id`,
  );
  for (const allocation of pending) settleByVersion(storage, allocation, random.between(1, 3));
}

function settleByVersion(
  storage: Storage,
  { id, billNo, amount, operatedBy }: PendingAllocation,
  step: number,
): void {
  const [latest] = storage.all<Version>(
    `select * from sales_orders where bill_no = ? and is_latest = 1 and event_type <> 'cancelled' and exists (
      select 1 from sales_orders first where first.bill_no = ? and first.sequence = 1 and first._status <> 'created'
    )`,
    [billNo, billNo],
  );
  if (!latest) return;
  const paid = latest.paid_amount + amount;
  const version = {
    ...latest,
    id: crypto.randomUUID(),
    _status: 'created',
    _changed: '',
    event_id: crypto.randomUUID(),
    prev_event_id: latest.event_id,
    event_type: 'modified',
    sequence: latest.sequence + step,
    operated_by: operatedBy,
    paid_amount: paid,
    status: resolveOrderPaymentStatus(latest.final_amount, paid),
  };
  const columns = Object.keys(version);
  storage.transaction(() => {
    storage.run(
      `update sales_orders set is_latest = 0, _changed = iif(_status = 'created', '', 'is_latest'),
         _status = iif(_status = 'created', 'created', 'updated') where id = ?`,
      [latest.id],
    );
    storage.run(
      `insert into sales_orders (${columns.map(quoteIdentifier).join(', ')}) values (${columns.map(() => '?').join(', ')})`,
      Object.values(version),
    );
    storage.run(
      'update settlement_allocations set order_sequence = ?, order_event_id = ?, allocation_key = ? where id = ?',
      [version.sequence, version.event_id, `legacy:sales_orders:${billNo}:${version.sequence}`, id],
    );
  });
}

function undoSql(storage: Storage, action: MigrationAction): string[] {
  if (action.type === 'sql') return [];
  const { name, columns } = action.table;
  if (action.type === 'createTable') return [`drop table ${quoteIdentifier(name)}`];
  const indexes = storage.all<{ name: string; sql: string }>(
    `select name, sql from sqlite_master where type = 'index' and tbl_name = ? and sql is not null`,
    [name],
  );
  return Object.keys(columns).flatMap((column) => [
    ...indexes
      .filter(({ sql }) => sql.includes(column))
      .map((index) => `drop index if exists ${quoteIdentifier(index.name)}`),
    `alter table ${quoteIdentifier(name)} drop column ${quoteIdentifier(column)}`,
  ]);
}
