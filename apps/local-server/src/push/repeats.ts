import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import type { SyncRecord } from '@marwinto/shared/sync';
import { getSyncStrategy } from '@marwinto/shared/tables';
import type { PushedRow } from './batch.ts';
import type { Verdict } from './verdict.ts';

/**
 * A till that lost an answer sends everything again. What is here already passes without a word; what is never
 * changed can't be changed by its repetition.
 */
export function settleKnownRows(batch: readonly PushedRow[], verdict: Verdict): void {
  for (const row of batch) {
    const strategy = getSyncStrategy(row.table);
    if (!row.stored) {
      if (row.claimed.isDeleted === true) rejectDeletion(row, verdict);
    } else if (row.operation === 'delete') {
      // What is gone already needs no right to go.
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

/** What has happened can't be made undone, nor come as if it had never been. */
function rejectDeletion(row: PushedRow, verdict: Verdict): void {
  const strategy = getSyncStrategy(row.table);
  if (strategy === 'DOCUMENT_EVENT_SOURCED') {
    const message = '单据不能删除，只能作废';
    verdict.reject(row, { code: SYNC_ERROR_CODES.DOCUMENT_HARD_DELETE, message });
  } else if (strategy === 'APPEND_ONLY') {
    verdict.reject(row, { code: SYNC_ERROR_CODES.APPEND_ONLY_DELETE, message: '流水不能删除' });
  }
}

/** Which version is the latest follows from the chain here: a version gives way when its successor comes. */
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
  // What doesn't fit its column is told as such.
  if (unfit.length > 0) return false;
  return Object.keys(claimed).every((name) => name === 'lastModified' || claimed[name] === stored[name]);
}
