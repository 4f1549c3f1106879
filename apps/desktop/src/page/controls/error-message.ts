import { looksTechnical, normalizeUserErrorMessage } from '@marwinto/shared/errors';

const LONGEST_SHOWN_MESSAGE = 40;
const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': Error:\s*/;

interface Failure extends Error {
  readonly userMessage?: unknown;
  readonly sessionSideEffect?: unknown;
  readonly status?: unknown;
}

/** What to tell the user about a failed operation; the fallback when the failure holds nothing fit to show. */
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

export { cleanErrorMessage as formatDesktopFriendlyError };
