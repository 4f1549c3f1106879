import type { Database } from '@marwinto/object-store';
import { addSyncNotices } from '../../../sync/index.ts';
import { noticeOfFreedMoney } from '../../give-up/index.ts';
import { fetchActiveUnsyncedLedgerRows } from '../linked/index.ts';

const STRANDED = '服务器上可能已没有该单据，这笔钱未能核销';

/** Tells of money that was put on bills which the server has lost. It can't follow the receipt that it came with. */
export function tellOfStrandedAllocations(database: Database, archiveId: string | undefined): void {
  const given = fetchActiveUnsyncedLedgerRows(database).filter(({ action }) => action === 'allocate');
  addSyncNotices(
    database,
    given.map((row) => noticeOfFreedMoney(database, row, STRANDED, archiveId)),
  );
}
