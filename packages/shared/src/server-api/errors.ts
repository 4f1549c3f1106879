import { ERROR_CODES } from '../errors/codes.ts';

export const V2_ERROR_CATEGORIES = ['AUTH', 'IDEMPOTENCY', 'DOMAIN', 'SYSTEM'] as const;
export type V2ErrorCategory = (typeof V2_ERROR_CATEGORIES)[number];

export const V2_ERROR_CODES = {
  ...ERROR_CODES,
  PERMISSION_DENIED: 'PERMISSION_DENIED',
  IDEMPOTENCY_KEY_REQUIRED: 'IDEMPOTENCY_KEY_REQUIRED',
  IDEMPOTENCY_IN_PROGRESS: 'IDEMPOTENCY_IN_PROGRESS',
  IDEMPOTENCY_CONFLICT: 'IDEMPOTENCY_CONFLICT',
  IDEMPOTENCY_EXPIRED: 'IDEMPOTENCY_EXPIRED',
  VALIDATION_FAILED: 'VALIDATION_FAILED',
  PAYLOAD_TOO_LARGE: 'PAYLOAD_TOO_LARGE',
  CONFLICT: 'CONFLICT',
  PREORDER_ALREADY_FINISHED: 'PREORDER_ALREADY_FINISHED',
  CATALOG_CURSOR_EXPIRED: 'CATALOG_CURSOR_EXPIRED',
  DOMAIN_INSUFFICIENT_BALANCE: 'DOMAIN_INSUFFICIENT_BALANCE',
  DOMAIN_INSUFFICIENT_POINTS: 'DOMAIN_INSUFFICIENT_POINTS',
  DOMAIN_RULE_REJECTED: 'DOMAIN_RULE_REJECTED',
  RATE_LIMITED: 'RATE_LIMITED',
  TIMEOUT: 'TIMEOUT',
  CONTRACT_VIOLATION: 'CONTRACT_VIOLATION',
} as const;
export type V2ErrorCode = (typeof V2_ERROR_CODES)[keyof typeof V2_ERROR_CODES];

/**
 * The treatment of a failed command: it is sent again under the same key, it is dropped as refused, or a person has to
 * check the history because it may have taken effect.
 */
export type V2ErrorDisposition = 'keep_pending' | 'definite_rejected' | 'manual_review';

export interface V2ErrorFacts {
  readonly status?: number | undefined;
  readonly code?: string | undefined;
  readonly category?: V2ErrorCategory | undefined;
}

export const AUTH_CODES: ReadonlySet<string> = new Set([
  'AUTH_INVALID_CREDENTIALS',
  'AUTH_EXPIRED',
  'AUTH_REQUIRED',
  'AUTH_UNAUTHORIZED',
  'AUTH_USER_NOT_FOUND',
  'AUTH_USER_LOCKED',
  'AUTH_USER_DISABLED',
  'AUTH_USER_DELETED',
  'PERMISSION_DENIED',
  'CLIENT_VERSION_TOO_OLD',
]);

export const IDEMPOTENCY_CODES: ReadonlySet<string> = new Set([
  'IDEMPOTENCY_KEY_REQUIRED',
  'IDEMPOTENCY_IN_PROGRESS',
  'IDEMPOTENCY_CONFLICT',
  'IDEMPOTENCY_EXPIRED',
]);

const SYSTEM_CODES: ReadonlySet<string> = new Set([
  'RATE_LIMITED',
  'INTERNAL_ERROR',
  'DATABASE_ERROR',
  'SERVICE_UNAVAILABLE',
  'NETWORK_ERROR',
  'TIMEOUT',
]);

export function classifyV2ErrorCategory(status?: number, code = ''): V2ErrorCategory {
  if (code === V2_ERROR_CODES.IDEMPOTENCY_KEY_REQUIRED) return 'DOMAIN';
  if (IDEMPOTENCY_CODES.has(code)) return 'IDEMPOTENCY';
  if (AUTH_CODES.has(code)) return 'AUTH';
  if (status === 401 || status === 403 || status === 426) return 'AUTH';
  if (status === undefined || status === 429 || status >= 500 || SYSTEM_CODES.has(code)) return 'SYSTEM';
  return 'DOMAIN';
}

const DEFAULT_CODES: ReadonlyMap<number, V2ErrorCode> = new Map([
  [400, V2_ERROR_CODES.VALIDATION_FAILED],
  [401, V2_ERROR_CODES.AUTH_REQUIRED],
  [403, V2_ERROR_CODES.PERMISSION_DENIED],
  [404, V2_ERROR_CODES.NOT_FOUND],
  [409, V2_ERROR_CODES.CONFLICT],
  [410, V2_ERROR_CODES.CATALOG_CURSOR_EXPIRED],
  [413, V2_ERROR_CODES.PAYLOAD_TOO_LARGE],
  [422, V2_ERROR_CODES.VALIDATION_FAILED],
  [426, V2_ERROR_CODES.CLIENT_VERSION_TOO_OLD],
  [429, V2_ERROR_CODES.RATE_LIMITED],
]);

export function defaultV2ErrorCodeForStatus(status: number): V2ErrorCode {
  const code = DEFAULT_CODES.get(status);
  if (code) return code;
  return status >= 500 ? V2_ERROR_CODES.INTERNAL_ERROR : V2_ERROR_CODES.DOMAIN_RULE_REJECTED;
}

export function resolveV2ErrorDisposition({ status, code, category }: V2ErrorFacts): V2ErrorDisposition {
  switch (category ?? classifyV2ErrorCategory(status, code)) {
    case 'SYSTEM':
    case 'AUTH':
      return 'keep_pending';
    case 'IDEMPOTENCY':
      return code === V2_ERROR_CODES.IDEMPOTENCY_IN_PROGRESS ? 'keep_pending' : 'manual_review';
    case 'DOMAIN':
      return 'definite_rejected';
  }
}

export function shouldKeepV2SubmitKey(facts: V2ErrorFacts): boolean {
  return resolveV2ErrorDisposition(facts) === 'keep_pending';
}

/** Judges a caught value of any kind. An unknown error keeps the command pending, because it may have taken effect. */
export function resolveUnknownV2ErrorDisposition(error: unknown): V2ErrorDisposition {
  if (typeof error !== 'object' || error === null) return 'keep_pending';
  const fields = error as Readonly<Record<string, unknown>>;
  const status = typeof fields.status === 'number' ? fields.status : undefined;
  const code = typeof fields.code === 'string' ? fields.code : undefined;
  const category = V2_ERROR_CATEGORIES.find((known) => known === fields.category);
  if (status !== undefined || code !== undefined || category) {
    return resolveV2ErrorDisposition({ status, code, category });
  }
  return fields.shouldKeepSubmitKey === false ? 'definite_rejected' : 'keep_pending';
}
