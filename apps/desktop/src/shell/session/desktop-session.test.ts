/*
 * Tests the desktop session from the stored login to its end: signing in, checking, changing
 * shops, syncing, version policy and signing out. Each test opens a session of its own with
 * prepared server answers and, where needed, another stored login or storage. They then compare
 * the snapshot, the stored text and the requests sent. Many cases are about timing, where an
 * answer arrives late, never or after a change of shop.
 */
import { bootstrap, shop } from '@marwinto/shared/server-api/testing';
import { describe, expect, it, vi } from 'vitest';
import {
  answered,
  FOREIGN_SHOP,
  loginData,
  OTHER_SHOP,
  offline,
  openSession,
  PHONE,
  refused,
} from './testing/signed-in.ts';

describe('a stored login', () => {
  // The snapshot is compared in full, so a new field has to be added here too. It is read straight
  // after opening, before any check has run, which is why pending is true.
  it('is there at once, and works without the server if that has confirmed it', () => {
    const { session } = openSession();
    expect(session.snapshot()).toEqual({
      userId: loginData.user.id,
      name: '小岚',
      tenantId: loginData.user.tenantId,
      isSuperAdmin: false,
      shop: '一号店',
      shopId: shop.id,
      permissions: ['sales.create'],
      shops: [
        { id: shop.id, name: '一号店', isDefault: true },
        { id: OTHER_SHOP.id, name: '二号店', isDefault: false },
      ],
      pending: true,
      canReadCatalog: true,
      needsPasswordSetup: false,
    });
    expect(session.requireActiveShopId()).toBe(shop.id);
    // The snapshot must not carry the token along.
    expect(JSON.stringify(session.snapshot())).not.toContain(loginData.token);
    // This login lacks the mark catalogVerified, and without it no shop is handed out before a
    // check.
    const unconfirmed = openSession({}, { stored: loginData }).session;
    expect(() => unconfirmed.requireActiveShopId()).toThrow('请先登录当前账号');
  });

  // Three ways to be unusable: no JSON, JSON without the needed fields, and a login that is
  // complete but for an empty token. Opening the session is enough to clear the storage.
  it.each([['not JSON'], ['{}'], [JSON.stringify({ ...loginData, token: '' })]])(
    '%s is removed',
    (stored) => {
      const { session, readStored } = openSession({}, { stored });
      expect([session.snapshot(), readStored()]).toEqual([null, undefined]);
    },
  );
});

it('is not written again as long as it stays the same', () => {
  const stored = { ...loginData, catalogVerified: true };
  // Throws so that the last line can show that a real write reaches the storage and its failure
  // reaches the caller.
  const write = vi.fn(() => {
    throw new Error('ENOSPC');
  });
  const storage = { read: () => JSON.stringify(stored), write, clear: () => undefined };
  const { session } = openSession({}, { storage });
  // The user is a copy, so the comparison has to go by content and not by identity.
  session.updateUser({ ...loginData.user }, true);
  expect(write).not.toHaveBeenCalled();
  expect(() => session.remember(false)).toThrow('ENOSPC');
});

describe('signing in', () => {
  it('keeps what the server gave', async () => {
    const { session, sent, readStored } = openSession(
      { 'auth.loginSms': answered(loginData) },
      { stored: null },
    );
    expect(await session.login(PHONE, '1234', 'till')).toMatchObject({ name: '小岚', pending: true });
    // The device id comes from the caller, the device type from the client set-up.
    expect(sent('auth.loginSms')).toMatchObject([{ data: { deviceId: 'till', deviceType: 'desktop' } }]);
    // The login is stored without catalogVerified, as no check has confirmed it yet.
    expect(readStored()).toEqual(loginData);
    await expect(session.login(PHONE, '1234', 'till')).rejects.toThrow('请先退出当前账号');
  });

  it('changes nothing when the code is wrong', async () => {
    const refusal = refused(400, 'AUTH_INVALID_CREDENTIALS', '验证码错误');
    const { session, readStored } = openSession({ 'auth.loginSms': refusal }, { stored: null });
    await expect(session.login(PHONE, '1234', 'till')).rejects.toThrow('验证码错误');
    // A generation still at 0 shows that the failed attempt counted as no change of session.
    expect([session.guard.getGeneration(), readStored()]).toEqual([0, undefined]);
  });

  it('waits for the initial password', async () => {
    // The login is marked as confirmed, yet the missing password outweighs that and keeps the
    // catalogue shut.
    const stored = { ...loginData, needsPasswordSetup: true, catalogVerified: true };
    const { session, sent } = openSession({ 'auth.setPassword': answered({}) }, { stored });
    expect(session.snapshot()).toMatchObject({ needsPasswordSetup: true, canReadCatalog: false });
    await expect(session.switchShop(OTHER_SHOP.id)).rejects.toThrow('请先完成登录');
    await expect(session.setupInitialPassword({ password: 'abc' })).rejects.toThrow('密码至少8个字符');
    expect(await session.setupInitialPassword({ password: 'abcdefg1' })).toMatchObject({
      canReadCatalog: true,
    });
    // Exactly one command was sent, so the password of three characters was turned down before any
    // request. Setting a password doesn't count as a check of the login either.
    expect([sent('auth.setPassword').length, session.verified]).toEqual([1, false]);
    await expect(session.setupInitialPassword({ password: 'abcdefg1' })).rejects.toThrow(
      '当前账号无需设置初始密码',
    );
  });
});

describe('the check of the login', () => {
  it('takes over new rights once, and leaves the shop to the user though it is lost', async () => {
    const { session, server } = openSession();
    // The answer lacks the current shop and holds one of another tenant. The session keeps the
    // first as its shop but without access to the catalogue, and drops the foreign one from the
    // list.
    server.bootstrap = answered({ ...bootstrap, shops: [FOREIGN_SHOP, OTHER_SHOP] });
    const lost = { shopId: shop.id, shops: [{ name: '二号店' }], canReadCatalog: false };
    expect(await session.check()).toMatchObject(lost);
    // The second answer would give the shop back, but rights were already taken over in this
    // session, so nothing changes.
    server.bootstrap = answered(bootstrap);
    expect(await session.check()).toMatchObject(lost);
  });

  it.each([
    ['no connection', offline],
    ['a fault of the server', refused(500, 'INTERNAL_ERROR')],
    ['a login page of the Wi-Fi', { status: 200, body: null }],
  ])('keeps the login when there is %s', async (_case, answer) => {
    const { session, onRevoked } = openSession({ bootstrap: answer });
    expect(await session.check()).toMatchObject({ name: '小岚' });
    // The check counts as done although no usable answer came; otherwise a till without a
    // connection would stay pending.
    expect([session.verified, onRevoked.mock.calls.length]).toEqual([true, 0]);
  });

  it('does not wait for a server that hangs', async () => {
    // Settles only when its signal is aborted, so the test can end only through the time limit of
    // 20 ms.
    const hang = ({ signal }: { signal: AbortSignal }) =>
      new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
    const { session } = openSession({ bootstrap: hang }, { sessionCheckTimeoutMs: 20 });
    expect(await session.check()).toMatchObject({ name: '小岚' });
  });

  it.each([refused(401, 'AUTH_EXPIRED'), refused(403, 'AUTH_USER_DISABLED')])(
    'ends a login that the server refuses (%#)',
    async (refusal) => {
      // Unlike a fault or a lost connection, these refusals clear the stored login and report it
      // once.
      const { session, onRevoked, readStored } = openSession({ bootstrap: refusal });
      expect(await session.check()).toBeNull();
      expect([onRevoked.mock.calls.length, readStored()]).toEqual([1, undefined]);
    },
  );

  it('says nothing about the next login', async () => {
    // Gets the resolver once the request is made, so that the test can choose the moment of the
    // answer.
    let answer: (response: unknown) => void = () => undefined;
    const slow = () => new Promise((resolve) => (answer = resolve));
    const { session, onRevoked } = openSession({ bootstrap: slow });
    const check = session.check();
    // The switch comes while the check is under way. The refusal then belongs to the state before
    // it and must not end the present login.
    await session.switchShop(OTHER_SHOP.id);
    answer(refused(401, 'AUTH_EXPIRED'));
    expect(await check).toMatchObject({ shopId: OTHER_SHOP.id });
    expect(onRevoked).not.toHaveBeenCalled();
  });
});

describe('the current shop', () => {
  it('changes to another one of the tenant only, and ends what was asked for the old one', async () => {
    const { session, request, readStored } = openSession();
    // Stays open until aborted and rejects with the reason of the signal, which makes that reason
    // visible below.
    request.mockImplementation(
      (({ signal }: { signal: AbortSignal }) =>
        new Promise((_resolve, reject) =>
          signal.addEventListener('abort', () => reject(signal.reason)),
        )) as never,
    );
    const running = session.requestJson({ url: '/x', method: 'GET' });
    // The refused switch comes first, with the request still running. The reason seen at the end
    // is that of the switch that succeeded.
    await expect(session.switchShop(FOREIGN_SHOP.id)).rejects.toThrow('当前账号无权切换到该门店');
    expect(await session.switchShop(OTHER_SHOP.id)).toMatchObject({ shop: '二号店' });
    await expect(running).rejects.toBe('auth_shop_switched');
    // The confirmation outlives the switch, so the other shop also works at the next start without
    // the server.
    expect(readStored()).toMatchObject({ catalogVerified: true, user: { shopId: OTHER_SHOP.id } });
  });

  it('stays when the shops are read again, though it is gone', async () => {
    const { session, server } = openSession();
    // The profile names the other shop as the current one, which must not move this session there.
    const profile = (shops: unknown[]) =>
      answered({ user: { ...loginData.user, shopId: OTHER_SHOP.id, shops } });
    server['auth.getProfile'] = profile([{ ...shop, name: '总店' }, OTHER_SHOP]);
    expect(await session.refreshProfileShops()).toMatchObject({ shop: '总店' });
    // Now the current shop is missing from the list. It stays selected, but the catalogue can no
    // longer be read.
    server['auth.getProfile'] = profile([OTHER_SHOP]);
    expect(await session.refreshProfileShops()).toMatchObject({ shopId: shop.id, canReadCatalog: false });
  });

  it('is given to those who may work there', () => {
    const { session } = openSession();
    expect(session.requireActiveShopId('sales.create', '无权')).toBe(shop.id);
    // The login has only the right to sell. Without a message the missing right isn't enforced;
    // with one it throws that message.
    expect(session.requireActiveShopId('customer.view')).toBe(shop.id);
    expect(() => session.requireActiveShopId('customer.view', '无权')).toThrow('无权');
  });
});

it('forgets all of the user who signs out, and has the server forget his login', async () => {
  const { session, readStored, onRevoked, v2Request } = openSession({ 'auth.logout': offline });
  // Something has to be in the cache and among the attempts, or their emptiness afterwards would
  // prove nothing.
  session.caches.defaultBaseUnitByTenant.set('t', '件');
  session.preorderAttempts.set('k', { idempotencyKey: 'i' });
  session.logout();
  // The command still carries the token although the session is empty by now, so the token has to
  // be taken before the login is forgotten. As the server is offline, this also shows that signing
  // out doesn't depend on its answer.
  const told = v2Request.mock.calls.map(([{ url }, token]) => [url, token]);
  expect(told).toEqual([['/api/v2/commands/auth.logout', loginData.token]]);
  expect([session.snapshot(), session.getAuthContext(), readStored()]).toEqual([null, undefined, undefined]);
  expect([
    session.verified,
    session.preorderAttempts.size,
    session.caches.defaultBaseUnitByTenant.size,
  ]).toEqual([false, 0, 0]);
  // The callback is for logins that the server ends, not for a user who leaves.
  expect(onRevoked).not.toHaveBeenCalled();
});

describe('the road of the worker', () => {
  it('carries the login of the run', async () => {
    const { session, request } = openSession();
    request.mockResolvedValue({ changes: {}, timestamp: 1 });
    // The transport is bound to generation 0, where a new session starts, and to one shop.
    const sync = session.createSyncTransport(0, shop.id);
    await sync.pull({ lastPulledAt: 0, schemaVersion: 23 });
    expect(request.mock.calls).toMatchObject([[{ url: '/api/sync/pull' }, loginData.token, shop.id]]);
  });

  it('ends with the shop, also for a request that is under way', async () => {
    const { session, request, v2Request } = openSession();
    const sync = session.createSyncTransport(0, shop.id);
    let fail: (reason: unknown) => void = () => undefined;
    request.mockImplementation(() => new Promise((_resolve, reject) => (fail = reject)));
    const running = sync.push({ changes: {}, schemaVersion: 23 });
    // The push reaches the sender only after some asynchronous steps, so failing it earlier would
    // do nothing.
    await vi.waitFor(() => expect(request).toHaveBeenCalled());
    // The user gets another shop without a new generation.
    session.updateUser({ ...loginData.user, shopId: OTHER_SHOP.id });
    // The connection error is replaced by the one about the session, because the shop has changed
    // in the meantime.
    fail(new TypeError('fetch failed'));
    await expect(running).rejects.toThrow('会话已切换，请重试');
    await expect(sync.pull({ lastPulledAt: 0, schemaVersion: 23 })).rejects.toThrow('会话已切换，请重试');
    await expect(sync.v2Command('retail.createSale', {})).rejects.toThrow('会话已切换，请重试');
    // The one request is the push from before the change. The later pull and command were stopped
    // before anything was sent.
    expect([request.mock.calls.length, v2Request.mock.calls.length]).toEqual([1, 0]);
  });
});

describe('an old version', () => {
  it('meets a wall with what the server says', async () => {
    // The server's policy travels in the details of the refusal and has to arrive unchanged in the
    // status.
    const policy = { minVersion: '9.0' };
    const refusal = refused(426, 'CLIENT_VERSION_TOO_OLD');
    const { session } = openSession({
      bootstrap: { ...refusal, body: { ...(refusal.body as object), details: policy } },
    });
    await session.check();
    expect(session.versionGate.controller.getForceUpgradeStatusSnapshot()).toEqual({
      needsForceUpgrade: true,
      policy,
    });
  });

  it('is not held up by a policy that cannot be read', async () => {
    const { session } = openSession({ 'system.appVersionPolicy': offline }, { appEnv: 'production' });
    // In this environment the gate starts out pending. The failed reading rejects and yet releases
    // it, so the user can go on working.
    expect(session.versionGate.controller.isVersionGatePending()).toBe(true);
    await expect(session.checkAppVersionPolicy()).rejects.toThrow();
    expect(session.versionGate.controller.isVersionGatePending()).toBe(false);
  });
});

it('sends commands through the plain sender when there is no other', async () => {
  const { session, request } = openSession({}, { v2Request: undefined });
  // The plain sender gives the body alone, without a status around it, so only that part is
  // mocked.
  request.mockResolvedValueOnce((answered({ count: 3 }) as { body: unknown }).body);
  expect(await session.clients.preorderApi.fetchCount('s')).toBe(3);
  const { body } = refused(409, 'CONFLICT');
  // Here a refusal is a thrown error with the status and body attached. The client must get the
  // server's own sentence out of it, not "HTTP 409".
  request.mockRejectedValueOnce(Object.assign(new Error('HTTP 409'), { status: 409, responseBody: body }));
  await expect(session.clients.preorderApi.fetchCount('s')).rejects.toMatchObject({
    status: 409,
    message: '服务器说不',
  });
  // An error without a status means that no answer came, and it gets the code for the network.
  request.mockRejectedValueOnce(new TypeError('fetch failed'));
  await expect(session.clients.preorderApi.fetchCount('s')).rejects.toMatchObject({ code: 'NETWORK_ERROR' });
});

it('ends a revoked login also while its file is locked', () => {
  const { session, onRevoked } = openSession(
    {},
    {
      storage: {
        read: () => JSON.stringify(loginData),
        write: () => undefined,
        // Stands for a file that can't be deleted. The login must still end in memory and be
        // reported, so the failure may not escape from the call below.
        clear: () => {
          throw new Error('EBUSY');
        },
      },
    },
  );
  session.endRevokedLogin();
  expect(session.snapshot()).toBeNull();
  expect(onRevoked).toHaveBeenCalledOnce();
});
