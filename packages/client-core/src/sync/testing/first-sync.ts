import { fork } from 'node:child_process';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { Till } from '@marwinto/local-server/testing';
import { Database, quoteIdentifier, Storage } from '@marwinto/object-store';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';
import { createConflictResolver } from '../../conflicts/index.ts';
import { MOBILE_MODEL_CLASSES, schema } from '../../database/index.ts';
import { SyncManager } from '../manager/index.ts';

const ROWS_AT_ONCE = 50_000;

/** Fills a new file, either from the server or with bare SQLite from a file that holds the same rows. */
export type Filling =
  | {
      readonly file: string;
      readonly till: Pick<Till, 'address' | 'deviceId' | 'token' | 'tenantId' | 'shopId'>;
    }
  | { readonly file: string; readonly source: string };

export interface Filled {
  readonly milliseconds: number;
  /** The most memory that the process has held. */
  readonly megabytes: number;
}

/** Fills the file in a process of its own, as the application's worker is one. */
export function fillInProcess(filling: Filling): Promise<Filled> {
  const child = fork(import.meta.filename, [JSON.stringify(filling)]);
  return new Promise((resolve, reject) => {
    child.once('message', (filled) => resolve(filled as Filled));
    child.once('exit', (code) => reject(new Error(`The process has ended with ${code}`)));
  });
}

if (process.argv[1] === import.meta.filename) {
  const filling: Filling = JSON.parse(process.argv[2] ?? '');
  const milliseconds = 'till' in filling ? await syncForTheFirstTime(filling) : insertBare(filling);
  process.send?.({ milliseconds, megabytes: process.resourceUsage().maxRSS / 1024 });
}

async function syncForTheFirstTime({ file, till }: Extract<Filling, { till: unknown }>): Promise<number> {
  const { address, deviceId, token, tenantId, shopId } = till;
  const { sync } = Object.assign(new Till(address, deviceId), { token, tenantId, shopId });
  const manager = openManager(file, sync, tenantId);
  const startedAt = performance.now();
  await manager.sync({ reason: 'post_login' });
  const duration = performance.now() - startedAt;
  manager.database.storage.close();
  return duration;
}

export function openManager(file: string, sync: Till['sync'], tenantId: string): SyncManager {
  const database = new Database(new Storage({ file, schema }), MOBILE_MODEL_CLASSES);
  return new SyncManager(database, sync, { tenantId, conflictResolver: createConflictResolver(database) });
}

/** Does only what a first synchronisation can't avoid: the same rows in the same tables, and the same indexes. */
function insertBare({ file, source }: Extract<Filling, { source: unknown }>): number {
  const storage = new Storage({ file, schema });
  const indexes = storage.all<{ name: string; sql: string }>(
    `select name, sql from sqlite_master where type = 'index' and sql is not null`,
  );
  storage.execute(...indexes.map(({ name }) => `drop index ${quoteIdentifier(name)}`));
  storage.close();

  const rows = new DatabaseSync(source, { readOnly: true, returnArrays: true });
  const target = new DatabaseSync(file);
  target.exec('pragma synchronous = full; pragma cache_size = -65536; pragma temp_store = memory');
  let duration = 0;
  const measure = (work: () => void) => {
    const startedAt = performance.now();
    work();
    duration += performance.now() - startedAt;
  };
  for (const table of getOrderedSyncManifestTables()) {
    const select = rows.prepare(
      `select * from ${table} where rowid > ? order by rowid limit ${ROWS_AT_ONCE}`,
    );
    const places = select.columns().map(() => '?');
    const insert = target.prepare(`insert into ${table} values (${places.join(', ')})`);
    for (let start = 0; ; start += ROWS_AT_ONCE) {
      const values = select.all(start) as unknown as SQLInputValue[][];
      if (values.length === 0) break;
      measure(() => {
        target.exec('begin');
        for (const row of values) insert.run(...row);
        target.exec('commit');
      });
    }
  }
  measure(() => target.exec(indexes.map(({ sql }) => sql).join(';')));
  target.close();
  rows.close();
  return duration;
}
