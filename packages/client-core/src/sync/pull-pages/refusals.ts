import { buildHttpError, V2_ERROR_CODES } from '@marwinto/shared/server-api';

const { CATALOG_CURSOR_EXPIRED } = V2_ERROR_CODES;

/** The messages after which a repetition is pointless: the request was ended, or the session has changed. */
const FINAL_MESSAGES: ReadonlySet<unknown> = new Set([
  '同步已取消',
  '会话已切换，请重试',
  '目录进程正在关闭',
]);

interface Failure {
  readonly status?: unknown;
  readonly code?: unknown;
  readonly message?: unknown;
}

function failureOf(error: unknown): Failure {
  return typeof error === 'object' && error !== null ? error : {};
}

export function syncCancelled(): Error {
  return new Error('同步已取消');
}

export function throwIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw syncCancelled();
}

/** The latest moment that a date can hold. No pull could go on from a later one. */
const LATEST = 8.64e15;

export function isPullTimestamp(timestamp: number): boolean {
  return timestamp > 0 && timestamp <= LATEST;
}

/** The place of a page is no longer known: the pull begins anew. */
export function isPageCursorRefused(error: unknown): boolean {
  return failureOf(error).code === 'PULL_CURSOR_REJECTED';
}

/** The server can't tell any more what has changed since the last pull. */
export function isCatalogCursorExpired(error: unknown): boolean {
  const { code, message } = failureOf(error);
  return code === CATALOG_CURSOR_EXPIRED || message === CATALOG_CURSOR_EXPIRED;
}

/** The message of the error is its code, by which the application knows that it must begin with an empty database. */
export function catalogCursorExpired(cause?: unknown): Error {
  const error = buildHttpError(410, { code: CATALOG_CURSOR_EXPIRED }, CATALOG_CURSOR_EXPIRED);
  return Object.assign(error, { cause });
}

export function isWorthRepeating(error: unknown, signal: AbortSignal | undefined): boolean {
  const { status, message } = failureOf(error);
  if (signal?.aborted || FINAL_MESSAGES.has(message) || isPageCursorRefused(error)) return false;
  return (
    status === undefined || status === 429 || (typeof status === 'number' && status >= 500 && status <= 599)
  );
}
