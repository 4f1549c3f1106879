/*
 * Takes over three empty salvages in one database and reads the unseen notices after each. A
 * repeated file id must bring nothing new, while another id must.
 */
import { expect, it } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { acknowledgeSyncNotices, readUnseenSyncNotices } from '../notices/index.ts';
import { takeOverWaitingRows } from './salvage.ts';

it('tells of each damaged file once, also when it has nothing to say but the same', () => {
  const database = openTestDatabase();
  const scope = { tenantId: 't', shopId: 's' };
  const told = ['first', 'first', 'second'].map((id) => {
    takeOverWaitingRows(database, { waiting: new Map(), local: new Map() }, { tenantId: 't', id });
    const notices = readUnseenSyncNotices(database, scope);
    const ids = notices.map((notice) => notice.id);
    // Acknowledged before the next round, so a notice that showed up again would have been told
    // twice.
    acknowledgeSyncNotices(database, scope, ids);
    return ids;
  });
  expect(told).toEqual([['first'], [], ['second']]);
});
