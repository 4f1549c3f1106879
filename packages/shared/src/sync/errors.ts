import { z } from 'zod';
import type { SyncErrorCode } from '../errors/sync-codes.ts';
import { SYNC_ERROR_CODES } from '../errors/sync-codes.ts';

export type SyncErrorCategory = 'recoverable' | 'data' | 'business' | 'system';
export type SyncErrorAction = 'retry' | 'converge' | 'manual_intervention';

export const syncErrorCodeSchema = z.enum(SYNC_ERROR_CODES);

/** One refusal as the server reports it. `code` is any text, because a newer server may use codes unknown here. */
export const syncErrorDetailSchema = z.object({
  code: z.string(),
  message: z.string(),
  retryable: z.boolean(),
  recordId: z.string().optional(),
  operation: z.enum(['create', 'update', 'delete']).optional(),
  /** The bill number, or the business id of a product. */
  billNo: z.string().optional(),
  field: z.string().optional(),
  context: z.record(z.string(), z.unknown()).optional(),
});
export type SyncErrorDetail = z.infer<typeof syncErrorDetailSchema>;

const CATEGORIES: Readonly<Record<SyncErrorCode, SyncErrorCategory>> = {
  NETWORK_TIMEOUT: 'recoverable',
  SERVICE_UNAVAILABLE: 'recoverable',
  CONFLICT: 'recoverable',
  FK_VIOLATION: 'data',
  UNIQUE_VIOLATION: 'data',
  REQUIRED_FIELD_MISSING: 'data',
  FIELD_TYPE_INVALID: 'data',
  INVALID_UUID: 'data',
  UNKNOWN_FIELD: 'data',
  TENANT_MISMATCH: 'business',
  SHOP_MISMATCH: 'business',
  PERMISSION_DENIED: 'business',
  SEQUENCE_CONFLICT: 'business',
  CAUSALITY_CONFLICT: 'business',
  APPEND_ONLY_UPDATE: 'business',
  APPEND_ONLY_DELETE: 'business',
  DOCUMENT_HARD_DELETE: 'business',
  OPENING_BALANCE_STALE: 'business',
  OPENING_BALANCE_INVALID: 'business',
};

/**
 * The refusals that no retry can lift. Each names a row that the client takes back, so that it doesn't keep the
 * other rows of the shop from reaching the server for good.
 */
export const PUSH_GUARD_CONVERGENCE_CODES: readonly SyncErrorCode[] = [
  SYNC_ERROR_CODES.TENANT_MISMATCH,
  SYNC_ERROR_CODES.SHOP_MISMATCH,
  SYNC_ERROR_CODES.PERMISSION_DENIED,
  SYNC_ERROR_CODES.CAUSALITY_CONFLICT,
  SYNC_ERROR_CODES.APPEND_ONLY_UPDATE,
  SYNC_ERROR_CODES.APPEND_ONLY_DELETE,
  SYNC_ERROR_CODES.DOCUMENT_HARD_DELETE,
  SYNC_ERROR_CODES.OPENING_BALANCE_STALE,
  SYNC_ERROR_CODES.OPENING_BALANCE_INVALID,
];

function isSyncErrorCode(code: string): code is SyncErrorCode {
  return Object.hasOwn(CATEGORIES, code);
}

export function getSyncErrorCategory(code: string): SyncErrorCategory {
  return isSyncErrorCode(code) ? CATEGORIES[code] : 'system';
}

/** Whether the client repairs it by giving up or rewriting its own rows. */
export function isSyncConvergenceError(code: string): boolean {
  return (
    isSyncErrorCode(code) && (CATEGORIES[code] === 'data' || PUSH_GUARD_CONVERGENCE_CODES.includes(code))
  );
}

export function getSyncErrorAction(code: string): SyncErrorAction {
  if (isSyncErrorRetryable(code)) return 'retry';
  if (code === SYNC_ERROR_CODES.SEQUENCE_CONFLICT || code === SYNC_ERROR_CODES.CAUSALITY_CONFLICT) {
    return 'manual_intervention';
  }
  return isSyncConvergenceError(code) ? 'converge' : 'manual_intervention';
}

/** Whether it fails the push, whose rows then wait for the next one. */
export function isSyncHardFailure(code: string): boolean {
  return !isSyncConvergenceError(code) && getSyncErrorAction(code) === 'retry';
}

export function isSyncErrorRetryable(code: string): boolean {
  return getSyncErrorCategory(code) === 'recoverable';
}
