import type { AnyRow, ChangeSet, Database, SalvagedFile } from '@marwinto/object-store';
import {
  isDocumentEventSourcedHeaderTable,
  isSyncManifestTable,
  SYNC_PUSH_DENY_TABLES,
} from '@marwinto/shared/tables';
import { addSyncNotices, type NewSyncNotice, noticeOfRow } from '../notices/index.ts';
import { groupRowsByBills, type LinkedRows } from '../push/bills.ts';
import { buildPushChanges } from '../push/build.ts';
import { findRowsWithoutCause } from '../push/faults.ts';
import { lacksRows } from './missing-rows.ts';

const TORN = '保存它的文件损坏，只找回一部分。请在单据中心核对，缺少时请补录';

/** The tenant of the file, and the id that tells its notices from those of another file. */
type DamagedFile = Pick<NewSyncNotice, 'tenantId' | 'id'>;

/**
 * Copies the pending rows of a damaged file into this database, so that the next synchronisation sends them, and tells
 * the user the result. A bill of which only a part could be read is left out: it would leave the books wrong.
 */
export function takeOverWaitingRows(
  database: Database,
  { waiting }: SalvagedFile,
  damaged: DamagedFile,
): void {
  const found = changesOf(waiting);
  const withoutCause = new Set(findRowsWithoutCause(buildPushChanges(found)).map(({ id }) => id));
  const bills = groupRowsByBills(found);
  const torn = bills.filter((rows) => lacksRows(rows) || rows.some(({ row }) => withoutCause.has(row.id)));
  const left = new Set(torn.flat().map(({ row }) => row));
  const saved = bills.filter((rows) => !torn.includes(rows)).flatMap(documentsOf);
  const notices = [tellOfFile(damaged, saved.length), ...torn.flatMap(tellOfTorn)];
  database.storage.transaction(() => {
    for (const [table, rows] of waiting) {
      if (!isPushedTable(table)) continue;
      store(
        database,
        table,
        rows.filter((row) => !left.has(row)),
      );
    }
    addSyncNotices(database, notices);
  });
}

function changesOf(waiting: SalvagedFile['waiting']): ChangeSet {
  const withStatus = (rows: readonly AnyRow[], status: AnyRow['_status']) =>
    rows.filter(({ _status }) => _status === status);
  return Object.fromEntries(
    Array.from(waiting)
      .filter(([table]) => isPushedTable(table))
      .map(([table, rows]) => [
        table,
        { created: withStatus(rows, 'created'), updated: withStatus(rows, 'updated'), deleted: [] },
      ]),
  );
}

/** Whether the rows of a table are pushed. Those of other tables never leave the computer. */
export function isPushedTable(table: string): boolean {
  return isSyncManifestTable(table) && !SYNC_PUSH_DENY_TABLES.has(table);
}

/** Skips rows that are there already: the program may have ended after it had copied them. */
function store(database: Database, table: string, rows: readonly AnyRow[]): void {
  const { storage } = database;
  const { sql } = database.collectionNamed(table);
  const ids = rows.map(({ id }) => id);
  const known = new Set(sql.readByIds(storage, ids).map(({ id }) => id));
  for (const row of rows) if (!known.has(row.id)) sql.insert(storage, row);
}

function documentsOf(rows: LinkedRows): LinkedRows {
  return rows.filter(
    ({ table, row }) => isDocumentEventSourcedHeaderTable(table) && row._status === 'created',
  );
}

function tellOfFile(damaged: DamagedFile, bills: number): NewSyncNotice {
  const saved = bills > 0 ? `没上传的 ${bills} 张单据已找回，会自动上传` : '没有找到可以上传的单据';
  return {
    ...damaged,
    shopId: '',
    label: '这台电脑的数据文件损坏',
    reason: `资料由服务器重新取回，${saved}`,
  };
}

function tellOfTorn(rows: LinkedRows): NewSyncNotice[] {
  const documents = documentsOf(rows);
  const named = documents.length > 0 ? documents : rows.slice(0, 1);
  return named.map(({ table, row }) => noticeOfRow(table, row, TORN));
}
