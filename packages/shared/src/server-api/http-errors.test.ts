import { expect, it } from 'vitest';
import {
  buildHttpError,
  classifyHttpError,
  createApiClientError,
  isAccessRevokedApiError,
  isNetworkUnreachableError,
  isUnauthorizedHttpError,
} from './http-errors.ts';

it.each([
  [0, { code: 'AUTH_EXPIRED' }, { kind: 'none' }],
  [
    426,
    { code: 'CLIENT_VERSION_TOO_OLD', data: { minVersion: '2' } },
    { kind: 'force_upgrade', policy: { minVersion: '2' } },
  ],
  [426, { code: 'CLIENT_VERSION_TOO_OLD', data: 'x' }, { kind: 'force_upgrade', policy: undefined }],
  [426, { code: 'OTHER' }, { kind: 'none' }],
  [
    401,
    { code: 'AUTH_EXPIRED' },
    { kind: 'invalidate_session', reason: 'http_401_expired', emitEvent: 'sessionExpired' },
  ],
  [401, { code: 'AUTH_REQUIRED' }, { kind: 'none' }],
  [401, 'text', { kind: 'none' }],
  [403, { code: 'AUTH_USER_DELETED' }, { kind: 'security_wipe', reason: 'access_revoked_403' }],
  [403, { code: 'PERMISSION_DENIED' }, { kind: 'none' }],
])('status %s with %j', (status, body, effect) => {
  expect(classifyHttpError(status, body)).toEqual(effect);
});

it('takes the first message that is there', () => {
  expect(buildHttpError(500, null).message).toBe('请求失败');
  expect(buildHttpError(500, { message: '', error: 'b' }, 'c').message).toBe('');
  expect(buildHttpError(500, { error: 'b' }, 'c').message).toBe('b');
  expect(buildHttpError(500, { message: 'a' }, 'c', { overrideMessage: 'd' }).message).toBe('d');
  expect(buildHttpError(500, { message: { nested: 1 } }, 'c').message).toBe('c');
});

it('tells a request without an answer from a refusal', () => {
  expect(isNetworkUnreachableError(new TypeError('fetch failed'))).toBe(true);
  expect(isNetworkUnreachableError(new Error('fetch failed'))).toBe(false);
  expect(isNetworkUnreachableError(createApiClientError('x', { code: 'TIMEOUT' }))).toBe(true);
  expect(isNetworkUnreachableError(createApiClientError('x', { code: 'NETWORK_ERROR', status: 503 }))).toBe(
    false,
  );
  expect(isNetworkUnreachableError(new DOMException('late', 'TimeoutError'))).toBe(true);
  expect(isNetworkUnreachableError(new DOMException('stopped', 'AbortError'))).toBe(false);
});

it('recognises a revoked access in any record, a 401 only in an error', () => {
  expect(isAccessRevokedApiError({ status: 403, code: 'AUTH_USER_DISABLED' })).toBe(true);
  expect(isAccessRevokedApiError({ status: 401, code: 'AUTH_USER_DISABLED' })).toBe(false);
  expect(isAccessRevokedApiError(null)).toBe(false);
  expect(isUnauthorizedHttpError({ status: 401 })).toBe(false);
  expect(isUnauthorizedHttpError(createApiClientError('x', { status: 401 }))).toBe(true);
});
