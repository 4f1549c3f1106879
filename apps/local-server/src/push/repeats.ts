import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import type { SyncRecord } from '@marwinto/shared/sync';
import { getSyncStrategy } from '@marwinto/shared/tables';
import type { PushedRow } from './batch.ts';
import type { Verdict } from './verdict.ts';

/**
 * Passes over rows that are here already, because a till that lost an answer sends everything again. Rows that are
 * never changed can't be changed by a repetition.
 */
export function settleKnownRows(batch: readonly PushedRow[], verdict: Verdict): void {
  for (const row of batch) {
    const strategy = getSyncStrategy(row.table);
    if (!row.stored) {
      if (row.claimed.isDeleted === true) rejectDeletion(row, verdict);
    } else if (row.operation === 'delete') {
      // A row that is gone already can be deleted again without any right.
      if (row.stored.isDeleted === true) verdict.skip(row);
      rejectDeletion(row, verdict);
    } else if (strategy === 'DOCUMENT_EVENT_SOURCED') {
      settleVersion(row, row.stored, verdict);
    } else if (isUnchanged(row, row.stored)) {
      verdict.skip(row);
    } else if (strategy === 'APPEND_ONLY') {
      if (row.isListedAsNew) verdict.skip(row);
      else verdict.reject(row, { code: SYNC_ERROR_CODES.APPEND_ONLY_UPDATE, message: '流水不能修改' });
    }
  }
}

/** Refuses to delete documents and ledger rows, and to take them in as deleted ones. */
function rejectDeletion(row: PushedRow, verdict: Verdict): void {
  const strategy = getSyncStrategy(row.table);
  if (strategy === 'DOCUMENT_EVENT_SOURCED') {
    const message = '单据不能删除，只能作废';
    verdict.reject(row, { code: SYNC_ERROR_CODES.DOCUMENT_HARD_DELETE, message });
  } else if (strategy === 'APPEND_ONLY') {
    verdict.reject(row, { code: SYNC_ERROR_CODES.APPEND_ONLY_DELETE, message: '流水不能删除' });
  }
}

/** Skips a version that is here already. The chain of versions here tells which is the latest, and not the client. */
function settleVersion(row: PushedRow, stored: SyncRecord, verdict: Verdict): void {
  const regainsLatest = row.claimed.isLatest === true && stored.isLatest !== true;
  if (!regainsLatest || row.isListedAsNew) {
    verdict.skip(row);
    return;
  }
  verdict.reject(row, {
    code: SYNC_ERROR_CODES.APPEND_ONLY_UPDATE,
    message: '单据的历史版本不能恢复为最新版本',
  });
}

function isUnchanged({ claimed, unfit }: PushedRow, stored: SyncRecord): boolean {
  // A value that doesn't fit its column isn't skipped, so that it is refused by name.
  if (unfit.length > 0) return false;
  return Object.keys(claimed).every((name) => name === 'lastModified' || claimed[name] === stored[name]);
}
