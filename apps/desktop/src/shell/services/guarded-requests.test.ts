/*
 * Checks the guard around requests of the signed-in user against a real session object with a
 * stored login. The work passed in stands for the request, so each test decides how it ends: with
 * an answer, a refusal or a lost connection.
 */
import { describe, expect, it, vi } from 'vitest';
import { loginData, OTHER_SHOP, openSession } from '../session/testing/signed-in.ts';
import { runSessionGuardedRequest } from './guarded-requests.ts';
import { resolvePermissionContext } from './permission-context.ts';

/**
 * The status marks this as a refused login; the guard doesn't go by the message.
 */
const unauthorized = Object.assign(new Error('登录已过期'), { status: 401 });

/**
 * `user` is spread last, so a test can override single fields of the login.
 */
function guarded(permission: string | null = null, user = {}) {
  const stored = { ...loginData, user: { ...loginData.user, ...user }, catalogVerified: true };
  const opened = openSession({}, { stored });
  const run = <Result>(work: () => Promise<Result>) =>
    runSessionGuardedRequest(opened.session, permission, '无权', '需要联网', work);
  return { ...opened, run };
}

describe('a guarded request', () => {
  it('is sent only with the right to it', async () => {
    const work = vi.fn(async () => 1);
    await expect(guarded('customer.edit').run(work)).rejects.toThrow('无权');
    await expect(guarded('customer.edit', { shopId: loginData.user.tenantId }).run(work)).rejects.toThrow(
      '无权',
    );
    expect(work).not.toHaveBeenCalled();
    expect(await guarded('*', { isSuperAdmin: true }).run(work)).toBe(1);
    // Without a required permission the same user, refused above, gets through.
    expect(await guarded(null, { shopId: loginData.user.tenantId }).run(work)).toBe(1);
  });

  it('needs a complete login', async () => {
    expect(() => resolvePermissionContext(null)).toThrow('请先完成登录');
    expect(() => resolvePermissionContext({ ...loginData, needsPasswordSetup: true })).toThrow(
      '请先完成登录',
    );
  });

  it.each([
    ['an answer', async () => 1],
    ['a refused login', () => Promise.reject(unauthorized)],
  ])('drops %s that comes after a change of shop', async (_case, end) => {
    // The switch happens inside the work, after the guard has noted its generation. Even the 401
    // then becomes a session change, and the new session isn't ended for it.
    const { run, session, onRevoked } = guarded();
    const request = run(async () => {
      await session.switchShop(OTHER_SHOP.id);
      return await end();
    });
    await expect(request).rejects.toThrow('会话已切换，请重试');
    expect(onRevoked).not.toHaveBeenCalled();
  });

  it('ends a login that the server no longer knows, and says so', async () => {
    const { run, session, onRevoked } = guarded();
    // `toBe` demands the very same error object, not a wrapped one.
    await expect(run(() => Promise.reject(unauthorized))).rejects.toBe(unauthorized);
    expect([session.snapshot(), onRevoked.mock.calls.length]).toEqual([null, 1]);
  });

  it('tells offline what the user wanted to do', async () => {
    const lost = Object.assign(new Error('x'), { code: 'TIMEOUT' });
    await expect(guarded().run(() => Promise.reject(lost))).rejects.toThrow('需要联网');
  });
});
