import { type AppVersionPolicy, safeParseAppVersionPolicyData } from './app-version.ts';

/** The reaction of the session to a failed request. */
export type SessionSideEffect =
  | { readonly kind: 'none' }
  | {
      readonly kind: 'invalidate_session';
      readonly reason: 'http_401_expired' | 'http_401_unauthorized';
      readonly emitEvent: 'sessionExpired';
    }
  | { readonly kind: 'security_wipe'; readonly reason: 'access_revoked_403' }
  | { readonly kind: 'force_upgrade'; readonly policy?: AppVersionPolicy | undefined };

export interface ApiClientErrorOptions {
  readonly status?: number | undefined;
  readonly code?: string | undefined;
  readonly responseBody?: unknown;
  readonly sessionSideEffect?: SessionSideEffect | undefined;
}

export interface ApiClientError extends Error {
  readonly status: number | undefined;
  readonly code: string | undefined;
  readonly responseBody: unknown;
  /** The same status and body, under the names that HTTP clients use. */
  readonly response: { readonly status: number | undefined; readonly data: unknown };
  readonly sessionSideEffect: SessionSideEffect | undefined;
}

type Fields = Readonly<Record<string, unknown>>;

const REVOKED_CODES: ReadonlySet<unknown> = new Set(['AUTH_USER_DISABLED', 'AUTH_USER_DELETED']);

export function createApiClientError(
  message: string,
  { status, code, responseBody, sessionSideEffect }: ApiClientErrorOptions = {},
): ApiClientError {
  const response = { status, data: responseBody };
  return Object.assign(new Error(message), { status, code, responseBody, response, sessionSideEffect });
}

export function classifyHttpError(status: number | undefined, responseBody: unknown): SessionSideEffect {
  if (!status) return { kind: 'none' };
  const { code, data } = fieldsOf(responseBody);
  if (status === 426 && code === 'CLIENT_VERSION_TOO_OLD') {
    const { data: policy } = safeParseAppVersionPolicyData(data);
    return { kind: 'force_upgrade', policy };
  }
  if (status === 401 && code === 'AUTH_EXPIRED') {
    return { kind: 'invalidate_session', reason: 'http_401_expired', emitEvent: 'sessionExpired' };
  }
  if (status === 401 && code === 'AUTH_UNAUTHORIZED') {
    return { kind: 'invalidate_session', reason: 'http_401_unauthorized', emitEvent: 'sessionExpired' };
  }
  if (isAccessRevokedHttpError(status, code)) return { kind: 'security_wipe', reason: 'access_revoked_403' };
  return { kind: 'none' };
}

export function buildHttpError(
  status: number | undefined,
  responseBody: unknown,
  fallbackMessage = '请求失败',
  { overrideMessage }: { readonly overrideMessage?: string } = {},
): ApiClientError {
  const { message, error, code } = fieldsOf(responseBody);
  const text = overrideMessage ?? message ?? error;
  return createApiClientError(typeof text === 'string' ? text : fallbackMessage, {
    status,
    code: typeof code === 'string' ? code : undefined,
    responseBody,
    sessionSideEffect: classifyHttpError(status, responseBody),
  });
}

export function isApiClientError(error: unknown): error is ApiClientError {
  return error instanceof Error && 'sessionSideEffect' in error;
}

export function isUnauthorizedHttpError(error: unknown): boolean {
  return error instanceof Error && fieldsOf(error).status === 401;
}

export function isAccessRevokedHttpError(status: unknown, code: unknown): boolean {
  return status === 403 && REVOKED_CODES.has(code);
}

export function isAccessRevokedApiError(error: unknown): boolean {
  if (isApiClientError(error) && error.sessionSideEffect?.kind === 'security_wipe') return true;
  const { status, code } = fieldsOf(error);
  return isAccessRevokedHttpError(status, code);
}

/** The request never got an answer, so nobody knows whether the server saw it. */
export function isNetworkUnreachableError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  if (error.name === 'TimeoutError') return true;
  if (error instanceof TypeError && error.message === 'fetch failed') return true;
  const { status, code } = fieldsOf(error);
  return status === undefined && (code === 'NETWORK_ERROR' || code === 'TIMEOUT');
}

export function needsSessionSideEffectHandling(effect: SessionSideEffect | null | undefined): boolean {
  return Boolean(effect && effect.kind !== 'none');
}

function fieldsOf(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? (value as Fields) : {};
}
