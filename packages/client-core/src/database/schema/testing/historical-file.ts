import { readFileSync } from 'node:fs';
import { type MigrationAction, Storage } from '@marwinto/object-store';
import { migrations } from '../migrations/index.ts';

const DESCRIBED_VERSION = 23;
const DESCRIBED_SQL = readFileSync(new URL('schema-23.sql', import.meta.url), 'utf8');

/** Makes an empty file of an earlier version: that of version 23, with its last steps undone or further ones done. */
export function createHistoricalFile(file: string, version: number): Storage {
  const storage = new Storage({
    file,
    schema: { version: Math.min(version, DESCRIBED_VERSION), tables: [], extraSql: () => DESCRIBED_SQL },
  });
  if (version <= DESCRIBED_VERSION) {
    storage.execute(...undoSql(version));
    return storage;
  }
  storage.close();
  return new Storage({ file, schema: { version, tables: [] }, migrations });
}

function undoSql(version: number): string[] {
  return migrations
    .filter(({ toVersion }) => toVersion > version && toVersion <= DESCRIBED_VERSION)
    .flatMap(({ actions }) => actions)
    .toReversed()
    .flatMap(undoActionSql);
}

function undoActionSql(action: MigrationAction): string[] {
  if (action.type === 'sql') {
    const [, index] = /^create .*index if not exists "(\w+)"/.exec(action.sql) ?? [];
    return index ? [`drop index if exists ${index}`] : [];
  }
  const { name, columns } = action.table;
  if (action.type === 'createTable') return [`drop table ${name}`];
  return Object.keys(columns).map((column) => `alter table ${name} drop column ${column}`);
}
