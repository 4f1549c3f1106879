import { isForTechnicians, looksTechnical, normalizeUserErrorMessage } from '@marwinto/shared/errors';

const LONGEST_SHOWN_MESSAGE = 40;
const SHOWN_INSTEAD: ReadonlyMap<string, string> = new Map([
  // The message promises a saved document, but what only the server can do isn't kept here to be done later.
  ['此操作需要联网，单据已保存在本机', '当前处于离线模式，仅支持销售开单。请恢复网络后再试。'],
  // Mostly the login page of a Wi-Fi has answered.
  ['服务器响应格式无效', '没有收到服务器的答复，请检查网络后重试'],
  ['服务器响应异常', '没有收到服务器的答复，请检查网络后重试'],
]);
const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': Error:\s*/;

interface Failure extends Error {
  readonly userMessage?: unknown;
  readonly sessionSideEffect?: unknown;
  readonly status?: unknown;
}

/** The message for a failed operation. The fallback stands in if the failure holds nothing fit to show. */
export function cleanErrorMessage(cause: unknown, fallback: string): string {
  if (!(cause instanceof Error)) return fallback;
  const { userMessage, sessionSideEffect, status }: Failure = cause;
  if (typeof userMessage === 'string' && userMessage) return userMessage;

  const message = cause.message.replace(BRIDGE_PREFIX, '');
  const text = message.trim();
  const isReadable = text !== '' && text.length <= LONGEST_SHOWN_MESSAGE && !looksTechnical(text);
  if (isReadable && !sessionSideEffect) return text;

  const stripped = Object.assign(
    new Error(message),
    typeof status === 'number' && { status },
    sessionSideEffect !== undefined && { sessionSideEffect },
  );
  return normalizeUserErrorMessage(stripped, { fallback }).message;
}

/**
 * The message that every screen shows for a failed operation. A warning against booking twice is long and may end with
 * a technical reason: the lines for the user are shown whole, the others left out.
 */
export function formatDesktopFriendlyError(cause: unknown, fallback: string): string {
  const {
    message = '',
    userMessage,
    sessionSideEffect,
  }: Partial<Failure> = cause instanceof Error ? cause : {};
  if (userMessage || sessionSideEffect) return cleanErrorMessage(cause, fallback);
  const lines = message.replace(BRIDGE_PREFIX, '').split('\n');
  const readable = lines.filter((line) => !isForTechnicians(line));
  const text = readable.join('\n').trim();
  if (text) return SHOWN_INSTEAD.get(text) ?? text;
  // A technical message that only quotes Chinese would pass for a sentence there.
  return looksTechnical(message) ? cleanErrorMessage(cause, fallback) : fallback;
}
