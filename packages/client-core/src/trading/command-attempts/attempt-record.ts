import type { Database } from '@marwinto/object-store';
import { isRecord } from '@marwinto/shared/text';
import { storeLocalTexts } from '../../database/index.ts';
import { actionSpecOf, type CommandAttemptAction, type ShopScope } from './commands.ts';

export const ATTEMPT_KEY_PREFIX = 'cmd-attempt:';
export const BILL_INDEX_PREFIX = 'cmd-attempt-bill:';
export const MAX_DESKTOP_CLIENT_REQUEST_ID_LENGTH = 100;

/** What became of the command of one form. The document itself proves that it was booked; this only says where to look. */
export interface CommandAttemptRecord {
  readonly requestId: string;
  readonly action: CommandAttemptAction;
  /** Once committed, the number that was really booked. */
  readonly billNo: string;
  /** Tells a repeated command from a changed one. */
  readonly payloadDigest: string;
  readonly summary: string;
  readonly status: 'pending' | 'committed';
  /** Epoch milliseconds, as `committedAt`. */
  readonly createdAt: number;
  readonly committedAt?: number;
}

export function normalizeDesktopClientRequestId(value: unknown): string | undefined {
  const requestId = typeof value === 'string' ? value.trim() : '';
  if (requestId.length > MAX_DESKTOP_CLIENT_REQUEST_ID_LENGTH) {
    throw new Error(`clientRequestId 长度不能超过 ${MAX_DESKTOP_CLIENT_REQUEST_ID_LENGTH}`);
  }
  return requestId || undefined;
}

export function buildAttemptKey(
  { tenantId, shopId }: ShopScope,
  action: CommandAttemptAction,
  requestId: string,
): string {
  return `${ATTEMPT_KEY_PREFIX}${tenantId}:${shopId}:${action}:${requestId}`;
}

export function buildBillIndexKey({ tenantId, shopId }: ShopScope, billNo: string): string {
  return `${BILL_INDEX_PREFIX}${tenantId}:${shopId}:${billNo}`;
}

export function readAttempt({ storage }: Database, key: string): CommandAttemptRecord | undefined {
  const json = storage.getLocal(key);
  if (!json) return undefined;
  const record = parse(json);
  if (isRecord(record) && record.billNo && typeof record.billNo === 'string') {
    if (typeof record.payloadDigest === 'string') return record as unknown as CommandAttemptRecord;
  }
  // Without its content nobody can tell whether this command was booked already.
  throw new Error('本地请求记录异常，已停止本次提交，请稍后重试');
}

function parse(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

/** All at once, so that no half of it can stay behind. */
export function writeAttemptAndIndex(
  database: Database,
  scope: ShopScope,
  key: string,
  attempt: CommandAttemptRecord,
): void {
  const indexed = actionSpecOf(attempt.action).dbBillNos(attempt.billNo);
  const index = indexed.map((billNo) => [buildBillIndexKey(scope, billNo), key] as const);
  storeLocalTexts(database, new Map([[key, JSON.stringify(attempt)], ...index]));
}

export function removeAttemptAndIndex(
  { storage }: Database,
  scope: ShopScope,
  key: string,
  { action, billNo }: Pick<CommandAttemptRecord, 'action' | 'billNo'>,
): void {
  storage.removeLocal(key);
  for (const indexed of actionSpecOf(action).dbBillNos(billNo)) {
    storage.removeLocal(buildBillIndexKey(scope, indexed));
  }
}
