import { expect, it } from 'vitest';
import { Backend } from '../backend.ts';
import { Randomness } from '../randomness.ts';
import { RowStore, ServerDatabase } from '../store/index.ts';
import { pullPage } from './pull.ts';

it('tells of what was removed for good, however the pages are cut', () => {
  const database = new ServerDatabase(':memory:');
  const rows = new RowStore(database, Date.now);
  const backend = new Backend({ database, rows, random: new Randomness(), now: Date.now });
  const put = (table: string, id: string) => rows.put(table, { id, tenantId: 't', name: id });
  backend.write(undefined, () => put('users', 'gone'));
  const lastPulledAt = rows.newestStamp;
  backend.write(undefined, () => {
    put('shops', 'new');
    rows.remove('users', 'gone');
  });
  for (const pageSize of [1, 2]) {
    const page = pullPage(backend, 't', { lastPulledAt, schemaVersion: 27 }, pageSize);
    expect(JSON.parse(Buffer.from(page).toString())).toMatchObject({
      changes: { shops: { created: [{ id: 'new' }] }, users: { created: [], deleted: ['gone'] } },
      page: { nextCursor: null },
    });
  }
  database.close();
});
