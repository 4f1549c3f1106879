import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import type { SyncRecord } from '@marwinto/shared/sync';
import { getSyncStrategy } from '@marwinto/shared/tables';
import { completeRecord } from '../store/index.ts';
import type { PushedRow } from './batch.ts';
import type { Verdict } from './verdict.ts';

/**
 * A till that lost an answer sends everything again. What is here already passes without a word; what is never
 * changed can't be changed by its repetition.
 */
export function settleKnownRows(batch: readonly PushedRow[], verdict: Verdict): void {
  for (const row of batch) {
    if (!row.stored) continue;
    const strategy = getSyncStrategy(row.table);
    if (row.operation === 'delete') {
      // What is gone already needs no right to go.
      if (row.stored.isDeleted === true) verdict.skip(row);
      if (strategy === 'DOCUMENT_EVENT_SOURCED') {
        verdict.reject(row, {
          code: SYNC_ERROR_CODES.DOCUMENT_HARD_DELETE,
          message: '单据不能删除，只能作废',
        });
      }
      if (strategy === 'APPEND_ONLY') {
        verdict.reject(row, { code: SYNC_ERROR_CODES.APPEND_ONLY_DELETE, message: '流水不能删除' });
      }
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

/** Which version is the latest follows from the chain here: a version gives way when its successor comes. */
function settleVersion(row: PushedRow, stored: SyncRecord, verdict: Verdict): void {
  const regainsLatest = row.record.isLatest === true && stored.isLatest !== true;
  if (!regainsLatest || row.isListedAsNew) {
    verdict.skip(row);
    return;
  }
  verdict.reject(row, {
    code: SYNC_ERROR_CODES.APPEND_ONLY_UPDATE,
    message: '单据的历史版本不能恢复为最新版本',
  });
}

function isUnchanged({ table, record }: PushedRow, stored: SyncRecord): boolean {
  let pushed: SyncRecord;
  try {
    pushed = completeRecord(table, { ...stored, ...record });
  } catch {
    // What doesn't fit its column is told as such.
    return false;
  }
  return Object.keys(pushed).every((name) => name === 'lastModified' || pushed[name] === stored[name]);
}
