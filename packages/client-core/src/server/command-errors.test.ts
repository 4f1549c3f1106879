/*
 * Pins down how failures are translated into V2ClientError. The table sends a query through the
 * whole client for each kind of bad answer, and the second group calls the normalizer directly
 * with values that a transport might throw.
 */
import { describe, expect, it } from 'vitest';
import { buildV2ClientError, isV2ClientError, normalizeTransportThrownError } from './command-errors.ts';
import { recordedServer, refusal } from './testing/recorded-server.ts';

/**
 * What an answer without a readable envelope leads to. The key is kept because nobody knows what
 * became of the submission: a 409 with HTML keeps it, while a 409 with a proper CONFLICT envelope
 * gives it up.
 */
const rubbish = { code: 'INTERNAL_ERROR', message: '请求失败，请稍后重试', shouldKeepSubmitKey: true };
const policy = { minVersion: '9.0.0' };

describe('a failed call', () => {
  it.each([
    [
      refusal(409, 'CONFLICT', 'DOMAIN'),
      {
        status: 409,
        code: 'CONFLICT',
        message: '服务器说不',
        requestId: 'server',
        shouldKeepSubmitKey: false,
      },
    ],
    [
      { status: 409, body: '<html>' },
      { ...rubbish, status: 409, category: 'SYSTEM', requestId: 'request-1' },
    ],
    [{ status: 403 }, { ...rubbish, status: 403, category: 'AUTH' }],
    [
      refusal(426, 'CLIENT_VERSION_TOO_OLD', 'AUTH', policy),
      { sessionSideEffect: { kind: 'force_upgrade', policy } },
    ],
    [
      { status: 200, body: null },
      {
        status: 500,
        code: 'CONTRACT_VIOLATION',
        message: '服务器响应格式无效',
        category: 'SYSTEM',
        shouldKeepSubmitKey: true,
      },
    ],
    [
      { status: 200, body: {} },
      { status: 500, code: 'CONTRACT_VIOLATION', message: '服务器响应异常' },
    ],
    [
      { ...refusal(200, 'CONFLICT', 'DOMAIN') },
      { status: 500, code: 'CONFLICT', message: '服务器说不', shouldKeepSubmitKey: false },
    ],
    [
      Object.assign(new Error('slow'), { name: 'TimeoutError' }),
      { status: undefined, code: 'TIMEOUT', message: 'slow', category: 'SYSTEM', shouldKeepSubmitKey: true },
    ],
    [new Error(), { status: undefined, code: 'NETWORK_ERROR', message: '网络连接异常，请点击重试' }],
  ])('%j', async (answer, expected) => {
    const { client } = recordedServer([answer]);
    // If the query succeeded, its data would land here and fail the next check.
    const failure = await client.query('preorder.count', {}).catch((error) => error);
    expect(isV2ClientError(failure)).toBe(true);
    expect(failure).toMatchObject({ name: 'V2ClientError', ...expected });
  });
});

describe('whatever a transport throws', () => {
  it('is read as the answer that it carries', () => {
    const { status, body } = refusal(403, 'AUTH_USER_DISABLED', 'AUTH');
    // The answer sits under response.data, and its message wins over the error's own "HTTP 403".
    const thrown = Object.assign(new Error('HTTP 403'), { response: { status, data: body } });
    expect(normalizeTransportThrownError(thrown, 'id')).toMatchObject({
      status: 403,
      message: '服务器说不',
      sessionSideEffect: { kind: 'security_wipe', reason: 'access_revoked_403' },
    });
  });

  it('is a lost connection when it carries none', () => {
    // A plain object will do, because only its fields are read.
    expect(normalizeTransportThrownError({ code: 'ECONNABORTED' }, 'id').code).toBe('TIMEOUT');
    // A thrown string has no fields, so its text is ignored, even if it looks like an error code
    // of the session.
    expect(normalizeTransportThrownError('auth_session_login', 'id')).toMatchObject({
      code: 'NETWORK_ERROR',
      requestId: 'id',
      sessionSideEffect: { kind: 'none' },
    });
    const known = buildV2ClientError({ status: 500 });
    // The very same object comes back, so its id and side effect aren't replaced.
    expect(normalizeTransportThrownError(known, 'id')).toBe(known);
  });
});
