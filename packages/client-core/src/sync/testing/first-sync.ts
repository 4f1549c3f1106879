import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { Database, quoteIdentifier, Storage } from '@marwinto/object-store';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';
import type { Till } from '../../../../../apps/local-server/src/testing/till.ts';
import { MOBILE_MODEL_CLASSES, schema } from '../../database/index.ts';
import { SyncManager } from '../manager/index.ts';

/** Fills a new file from the server. Answers how long that took, in milliseconds. */
export async function syncForTheFirstTime(file: string, till: Till): Promise<number> {
  const database = new Database(new Storage({ file, schema }), MOBILE_MODEL_CLASSES);
  const manager = new SyncManager(database, till.sync, { tenantId: till.tenantId });
  const startedAt = performance.now();
  await manager.sync({ reason: 'post_login' });
  const duration = performance.now() - startedAt;
  database.storage.close();
  return duration;
}

const ROWS_AT_ONCE = 50_000;

/** Does with bare SQLite what a first synchronisation can't avoid: the same rows, and the same indexes. */
export function insertBare(file: string, source: string): number {
  const storage = new Storage({ file, schema });
  const indexes = storage.all<{ name: string; sql: string }>(
    `select name, sql from sqlite_master where type = 'index' and sql is not null and name not like '%\\_\\_pending' escape '\\'`,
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
    const select = rows.prepare(`select * from ${table} where rowid > ? order by rowid limit ${ROWS_AT_ONCE}`);
    const insert = target.prepare(`insert into ${table} values (${select.columns().map(() => '?').join(', ')})`);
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
