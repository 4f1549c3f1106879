import { expect, it } from 'vitest';
import {
  classifyV2ErrorCategory,
  defaultV2ErrorCodeForStatus,
  resolveUnknownV2ErrorDisposition,
} from './errors.ts';

it.each([
  [409, 'IDEMPOTENCY_KEY_REQUIRED', 'DOMAIN', 'definite_rejected'],
  [409, 'IDEMPOTENCY_CONFLICT', 'IDEMPOTENCY', 'manual_review'],
  [409, 'IDEMPOTENCY_EXPIRED', 'IDEMPOTENCY', 'manual_review'],
  [409, 'IDEMPOTENCY_IN_PROGRESS', 'IDEMPOTENCY', 'keep_pending'],
  [401, 'NOT_FOUND', 'AUTH', 'keep_pending'],
  [400, 'PERMISSION_DENIED', 'AUTH', 'keep_pending'],
  [503, 'DOMAIN_RULE_REJECTED', 'SYSTEM', 'keep_pending'],
  [429, 'CONFLICT', 'SYSTEM', 'keep_pending'],
  [undefined, 'TIMEOUT', 'SYSTEM', 'keep_pending'],
  [400, 'VALIDATION_FAILED', 'DOMAIN', 'definite_rejected'],
  [404, undefined, 'DOMAIN', 'definite_rejected'],
])('status %s with code %s is %s: %s', (status, code, category, disposition) => {
  expect(classifyV2ErrorCategory(status, code)).toBe(category);
  if (status || code) expect(resolveUnknownV2ErrorDisposition({ status, code })).toBe(disposition);
});

it('trusts the category that the server names, and keeps pending what tells nothing', () => {
  const cases: [unknown, string][] = [
    [{ status: 503, code: 'DOMAIN_RULE_REJECTED', category: 'DOMAIN' }, 'definite_rejected'],
    [{ category: 'OTHER', shouldKeepSubmitKey: false }, 'definite_rejected'],
    [{ category: 'OTHER' }, 'keep_pending'],
    [{ shouldKeepSubmitKey: true }, 'keep_pending'],
    ['a thrown text', 'keep_pending'],
    [null, 'keep_pending'],
  ];
  for (const [error, disposition] of cases) expect(resolveUnknownV2ErrorDisposition(error)).toBe(disposition);
});

it('names a code for a bare status', () => {
  expect([418, 200, 422, 502].map(defaultV2ErrorCodeForStatus)).toEqual([
    'DOMAIN_RULE_REJECTED',
    'DOMAIN_RULE_REJECTED',
    'VALIDATION_FAILED',
    'INTERNAL_ERROR',
  ]);
});
