import { SYNC_ERROR_CODES, type SyncErrorCode } from '@marwinto/shared/errors';
import { getSyncRecordSchema } from '@marwinto/shared/sync';
import type { PushedRow } from './batch.ts';
import type { Verdict } from './verdict.ts';

/** Checks each record against the schema of its table, the same one that the client uses. */
export function checkRecords(batch: readonly PushedRow[], verdict: Verdict): void {
  for (const row of batch) {
    if (!verdict.isOpen(row) || row.operation === 'delete') continue;
    const [unfit] = row.unfit;
    const [issue] = unfit
      ? [{ path: [unfit], message: '' }]
      : (getSyncRecordSchema(row.table).safeParse(row.record).error?.issues ?? []);
    if (!issue) continue;
    const field = issue.path.join('.');
    const code = codeOf(row.sent[String(issue.path[0])], issue.message);
    verdict.reject(row, { code, field, message: sentenceOf(code, field, issue.message) });
  }
}

function codeOf(value: unknown, message: string): SyncErrorCode {
  const isMissing = value == null || (typeof value === 'string' && value.trim() === '');
  if (isMissing) return SYNC_ERROR_CODES.REQUIRED_FIELD_MISSING;
  const isId = /UUID|ID格式/.test(message);
  return isId ? SYNC_ERROR_CODES.INVALID_UUID : SYNC_ERROR_CODES.FIELD_TYPE_INVALID;
}

const PROBLEMS: Partial<Record<SyncErrorCode, string>> = {
  REQUIRED_FIELD_MISSING: '缺失',
  INVALID_UUID: '不是有效的 ID',
  FIELD_TYPE_INVALID: '不正确',
};

/** Takes over the message of a rule that speaks to the user already. */
function sentenceOf(code: SyncErrorCode, field: string, message: string): string {
  if (/\p{Script=Han}/u.test(message) && code === SYNC_ERROR_CODES.FIELD_TYPE_INVALID) return message;
  return `记录的字段 ${field} ${PROBLEMS[code]}，服务器未接收`;
}
