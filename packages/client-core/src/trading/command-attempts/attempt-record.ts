import type { Database } from '@marwinto/object-store';
import type { SaleAttempt } from '@marwinto/shared/bridge';
import { isRecord, type UnknownRecord } from '@marwinto/shared/text';
import { storeLocalTexts } from '../../database/index.ts';
import {
  type CommandAttemptAction,
  type CommandScope,
  knownBillNosOf,
  type ShopScope,
  summarizeCommandPayload,
} from './commands.ts';
import { buildCommandPayloadDigest } from './payload.ts';

const MAX_DESKTOP_CLIENT_REQUEST_ID_LENGTH = 100;

/** The state of one form's command. Only the document proves that the command was booked; this tells where to look. */
export interface CommandAttemptRecord {
  readonly requestId: string;
  readonly action: CommandAttemptAction;
  /** The document's number; once committed, the one that was really booked. */
  readonly billNo: string;
  /** Tells a repeated command from one with other content. */
  readonly payloadDigest: string;
  readonly summary: string;
  readonly status: 'pending' | 'committed';
  /** Epoch milliseconds, as `committedAt`. */
  readonly createdAt?: number;
  readonly committedAt?: number;
  /** The content that the form sent, kept only for a sale, whose screen shows it again. */
  readonly input?: object;
}

export interface AttemptEntry {
  readonly key: string;
  readonly attempt: CommandAttemptRecord;
}

/** The keys and the stored form of attempts. */
interface AttemptFormat {
  readonly keyOf: (scope: CommandScope, action: CommandAttemptAction, requestId: string) => string;
  readonly billKeyOf: (scope: ShopScope, billNo: string) => string;
  readonly toStored: (attempt: CommandAttemptRecord) => object;
  readonly fromStored: (stored: UnknownRecord) => CommandAttemptRecord | undefined;
}

const COMMANDS: AttemptFormat = {
  keyOf: ({ tenantId, shopId }, action, requestId) =>
    `cmd-attempt:${tenantId}:${shopId}:${action}:${requestId}`,
  billKeyOf: ({ tenantId, shopId }, billNo) => `cmd-attempt-bill:${tenantId}:${shopId}:${billNo}`,
  toStored: ({ input: _, ...attempt }) => attempt,
  fromStored: (stored) =>
    typeof stored.payloadDigest === 'string' ? (stored as unknown as CommandAttemptRecord) : undefined,
};

const SALES: AttemptFormat = {
  keyOf: ({ tenantId, shopId, userId }, _, requestId) =>
    `cashSale.request.${JSON.stringify([tenantId, shopId, userId, requestId])}`,
  billKeyOf: ({ tenantId, shopId }, billNo) => `cashSale.bill.${JSON.stringify([tenantId, shopId, billNo])}`,
  toStored: ({ input, billNo, status }) => ({ input, billNo, completed: status === 'committed' }),
  fromStored: (stored) => {
    const { input, billNo, completed } = stored as unknown as SaleAttempt;
    return {
      requestId: input.requestId,
      action: 'createSale',
      billNo,
      payloadDigest: buildCommandPayloadDigest('createSale', input),
      summary: summarizeCommandPayload('createSale', input),
      status: completed ? 'committed' : 'pending',
      input,
    };
  },
};

function formatOf(action: CommandAttemptAction): AttemptFormat {
  return action === 'createSale' ? SALES : COMMANDS;
}

export function normalizeDesktopClientRequestId(value: unknown): string | undefined {
  const requestId = typeof value === 'string' ? value.trim() : '';
  if (requestId.length > MAX_DESKTOP_CLIENT_REQUEST_ID_LENGTH) {
    throw new Error(`clientRequestId 长度不能超过 ${MAX_DESKTOP_CLIENT_REQUEST_ID_LENGTH}`);
  }
  return requestId || undefined;
}

export function buildAttemptKey(
  scope: CommandScope,
  action: CommandAttemptAction,
  requestId: string,
): string {
  return formatOf(action).keyOf(scope, action, requestId);
}

export function readAttempt(
  database: Database,
  action: CommandAttemptAction,
  key: string,
): CommandAttemptRecord | undefined {
  return readStored(database, formatOf(action), key);
}

/** Finds the attempt that a bill number leads to, whatever its command. */
export function findAttemptByBillNo(
  database: Database,
  scope: ShopScope,
  billNo: string,
): AttemptEntry | undefined {
  for (const format of [COMMANDS, SALES]) {
    const key = database.storage.getLocal(format.billKeyOf(scope, billNo));
    const attempt = key && readStored(database, format, key);
    if (attempt) return { key, attempt };
  }
  return undefined;
}

function readStored(
  { storage }: Database,
  { fromStored }: AttemptFormat,
  key: string,
): CommandAttemptRecord | undefined {
  const json = storage.getLocal(key);
  if (!json) return undefined;
  const stored = parse(json);
  const isNumbered = isRecord(stored) && typeof stored.billNo === 'string' && stored.billNo !== '';
  const attempt = isNumbered ? fromStored(stored) : undefined;
  if (attempt) return attempt;
  // Without the attempt's content it can't be told whether this command was booked already.
  throw new Error('本地请求记录异常，已停止本次提交，请稍后重试');
}

function parse(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

/** Stores the attempt and its index entries together, so that none of them can stay behind alone. */
export function writeAttemptAndIndex(
  database: Database,
  scope: ShopScope,
  { key, attempt }: AttemptEntry,
): void {
  const { action, billNo } = attempt;
  const { toStored, billKeyOf } = formatOf(action);
  const texts = new Map([[key, JSON.stringify(toStored(attempt))]]);
  for (const known of knownBillNosOf(action, billNo)) texts.set(billKeyOf(scope, known), key);
  storeLocalTexts(database, texts);
}

export function removeAttemptAndIndex(
  database: Database,
  scope: ShopScope,
  { key, attempt }: AttemptEntry,
): void {
  removeBillIndex(database, scope, attempt);
  database.storage.removeLocal(key);
}

export function removeBillIndex(
  { storage }: Database,
  scope: ShopScope,
  { action, billNo }: Pick<CommandAttemptRecord, 'action' | 'billNo'>,
): void {
  const { billKeyOf } = formatOf(action);
  for (const known of knownBillNosOf(action, billNo)) storage.removeLocal(billKeyOf(scope, known));
}
