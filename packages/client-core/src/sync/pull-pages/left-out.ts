import type { AnyRow, Database, RefusedRecord } from '@marwinto/object-store';
import { CODE_SEPARATOR } from '@marwinto/shared/sku';
import { keysToSnakePlain, type SyncRecord } from '@marwinto/shared/sync';
import { isNonBlankText } from '@marwinto/shared/text';
import { createLogger, recordSessionDiagnostic } from '../../diagnostics/index.ts';
import type { PulledChanges } from '../helpers/index.ts';
import { addSyncNotices, type NewSyncNotice, noticeOfRow } from '../notices/index.ts';

/** A record of the server that no table can hold. Its fields may be named as on the server or as here. */
export interface LeftOutRecord {
  readonly table: string;
  readonly record: SyncRecord;
  readonly reason: string;
}

const LEFT_OUT = '服务器上的这条数据无法写入本机，本机的库存或金额可能不准，请联系客服处理';

const log = createLogger('SyncPull');

/** Finds the records that the store has refused among many. */
export function findLeftOut(changes: PulledChanges, refused: readonly RefusedRecord[]): LeftOutRecord[] {
  return refused.flatMap(({ table, id, reason }) => {
    const { created = [], updated = [] } = changes[table] ?? {};
    const record = [...created, ...updated].find((each) => each.id === id);
    return record ? [{ table, record, reason }] : [];
  });
}

/** Tells the user which records were left out, because their goods or money are missing here for good. */
export function tellOfLeftOut(database: Database, tenantId: string, records: readonly LeftOutRecord[]): void {
  if (records.length === 0) return;
  const tables = [...new Set(records.map(({ table }) => table))];
  const details = records.map(({ table, record, reason }) => ({ table, id: record.id, reason }));
  log.warn('[PULL] Left out records that no table can hold', details);
  recordSessionDiagnostic('sync.pull_records_refused', { records: records.length, tables });

  const rows = records.map(({ table, record }) => ({ table, row: keysToSnakePlain(record) as AnyRow }));
  // Records of other tenants, or without an id, aren't missed here.
  const own = rows.filter(({ row }) => row.tenant_id === tenantId && isNonBlankText(row.id));
  const notices = own.map(({ table, row }) => noticeOf(table, row));
  addSyncNotices(database, [...new Map(notices.map((notice) => [notice.label, notice])).values()]);
}

function noticeOf(table: string, row: AnyRow): NewSyncNotice {
  const notice = noticeOfRow(table, row, LEFT_OUT);
  const isOfGoods = isNonBlankText(row.sku) && !isNonBlankText(row.bill_no);
  return isOfGoods ? { ...notice, label: String(row.sku).replaceAll(CODE_SEPARATOR, ' ') } : notice;
}
