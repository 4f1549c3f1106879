import type { AnyRow, ChangeSet } from '@marwinto/object-store';
import type { SyncChangeSet } from '@marwinto/shared/sync';
import { isDocumentEventSourcedHeaderTable } from '@marwinto/shared/tables';
import { createLogger } from '../../diagnostics/index.ts';
import { type NewSyncNotice, noticeOfRow } from '../notices/index.ts';
import { groupRowsByBills, type LinkedRows } from './bills.ts';
import { buildPushChanges } from './build.ts';
import { findInvalidRecords, findRowsWithoutCause } from './faults.ts';

const LEFT_BEHIND = '单据数据不完整，未能上传，请联系客服处理';

const log = createLogger('SyncPush');

export interface PreparedPush {
  readonly requestChanges: SyncChangeSet;
  /** The local changes without those that can't go: they stay pending. */
  readonly changes: ChangeSet;
  /** One notice for each bill that stays behind. */
  readonly notices: readonly NewSyncNotice[];
}

/** Leaves out bills that the server could only refuse, so that they keep no other bill from reaching it. */
export function preparePush(changes: ChangeSet): PreparedPush {
  const requestChanges = buildPushChanges(changes);
  const faults = [...findInvalidRecords(requestChanges), ...findRowsWithoutCause(requestChanges)];
  if (faults.length === 0) return { requestChanges, changes, notices: [] };

  const faulty = new Set(faults.map(({ id }) => id));
  const held = groupRowsByBills(changes).filter((rows) => rows.some(({ row }) => faulty.has(row.id)));
  log.warn('[PUSH] Left out bills that the server would refuse', faults);
  const sendable = withoutRows(changes, new Set(held.flat().map(({ row }) => row)));
  return {
    requestChanges: buildPushChanges(sendable),
    changes: sendable,
    notices: held.flatMap((rows) => noticesOf(rows, faulty)),
  };
}

export function withoutRows(changes: ChangeSet, left: ReadonlySet<AnyRow>): ChangeSet {
  const stays = (row: AnyRow) => !left.has(row);
  return Object.fromEntries(
    Object.entries(changes).map(([table, { created, updated, deleted }]) => [
      table,
      { created: created.filter(stays), updated: updated.filter(stays), deleted },
    ]),
  );
}

function noticesOf(rows: LinkedRows, faulty: ReadonlySet<string>): NewSyncNotice[] {
  const bills = rows.filter(({ table }) => isDocumentEventSourcedHeaderTable(table));
  const named = bills.length > 0 ? bills : rows.filter(({ row }) => faulty.has(row.id));
  const byName = new Map(
    named.map(({ table, row }) => {
      const notice = noticeOfRow(table, row, LEFT_BEHIND);
      return [notice.label, notice];
    }),
  );
  return [...byName.values()];
}
