import { type MigrationAction, quoteIdentifier, type Storage } from '@marwinto/object-store';
import { desktopMigrations } from '../../apps/desktop/src/worker/storage.ts';

/** Where a file keeps the version of the schema with which it was last pulled. */
const PULLED_VERSION = 'sync.last-pulled-schema-version';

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
