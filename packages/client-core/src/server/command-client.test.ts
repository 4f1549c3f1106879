/*
 * Drives the command client against a server that plays back prepared answers and records the
 * requests it receives. A test lists its answers in order, makes its calls, then compares the
 * recorded requests, the returned data or the failure. Several tests make more calls than they
 * list answers for and count on the last answer being given again. An answer may also be a
 * function, which lets a test change the client while a request is under way.
 */
import { bootstrap, ID } from '@marwinto/shared/server-api/testing';
import { describe, expect, it, vi } from 'vitest';
import { readHeaderCaseInsensitive, serializeQueryParams, type V2CommandName } from './command-client.ts';
import { recordedServer, refusal, success } from './testing/recorded-server.ts';

/**
 * The space in front of the tag is deliberate: the tests expect the trimmed "1", still in its
 * quotes, both in the result and in If-None-Match.
 */
const ETAG = { ETag: ' "1" ' };

/**
 * Turns a rejection into a plain value to match against. Both handlers go to one then(), so the
 * error thrown by unreachable isn't caught by the second handler and fails the test.
 */
async function failureOf(call: Promise<unknown>): Promise<Record<string, unknown>> {
  return await call.then(
    () => expect.unreachable('must fail'),
    (error) => error,
  );
}

describe('queries and commands', () => {
  it('send a query in the address and give its data with the meta', async () => {
    const page = { list: [], nextCursor: null };
    const { client, requests } = recordedServer([success(page)]);
    const input = { includeCompleted: false };
    expect(await client.queryWithMeta('preorder.list', input, { shopId: 'shop' })).toMatchObject({
      data: page,
      meta: { requestId: 'server' },
    });
    // The limit of 50 isn't in the input. It appears because the client sends what the contract's
    // schema returns, defaults included, and writes it as text.
    expect(requests).toEqual([
      {
        url: '/api/v2/queries/preorder.list',
        method: 'GET',
        headers: { 'X-Request-Id': 'request-1', 'x-shop-id': 'shop' },
        params: { limit: '50', includeCompleted: 'false' },
        timeoutMs: 20_000,
      },
    ]);
  });

  it('send a command as a body, with its key whatever its class', async () => {
    const { client, requests } = recordedServer([success({ deleted: true })]);
    const { signal } = new AbortController();
    // The spaces around the key are trimmed, and the empty shopId leads to no x-shop-id header at
    // all.
    await client.command('org.deleteRole', { id: ID }, { idempotencyKey: ' key ', signal, shopId: '' });
    expect(requests).toEqual([
      {
        url: '/api/v2/commands/org.deleteRole',
        method: 'POST',
        headers: { 'X-Request-Id': 'request-1', 'Idempotency-Key': 'key' },
        data: { id: ID },
        timeoutMs: 20_000,
        signal,
      },
    ]);
  });

  it('refuse for good what the server would never take, and send nothing', async () => {
    const { client, requests } = recordedServer([success({})]);
    // The casts let through names and inputs that the types forbid, so that the checks at run time
    // are reached.
    const send = (name: string, input: unknown = {}, idempotencyKey = 'key') =>
      client.command(name as V2CommandName, input as never, { idempotencyKey });
    const never = { status: 400, code: 'VALIDATION_FAILED' };

    expect(await failureOf(client.query('preorder.checkout' as never, {} as never))).toMatchObject({
      ...never,
      message: 'Unknown v2 query: preorder.checkout',
    });
    // A query's name is refused as a command because its kind differs, and toString must not be
    // found as an inherited property of some lookup object.
    for (const name of ['settings.get', 'ai.chat', 'toString']) {
      expect(await failureOf(send(name))).toMatchObject({ ...never, message: `Unknown v2 command: ${name}` });
    }
    // A key of spaces is empty after trimming and counts as missing.
    expect(await failureOf(send('preorder.checkout', {}, '   '))).toMatchObject({
      ...never,
      message: 'v2 command "preorder.checkout" requires an idempotencyKey',
    });
    expect(await failureOf(send('auth.loginSms', { phone: '1', code: '1234' }))).toMatchObject({
      ...never,
      issues: [{ message: '手机号格式不正确' }],
    });
    expect(requests).toEqual([]);
  });

  // The first answer fails the output schema and the second has no meta. Both end in a bare
  // ZodError. Without a status it differs from a refusal before sending, which carries 400, so the
  // caller can't take the command for one that never ran.
  it('keep a command pending when its answer breaks the contract: the server has done its work', async () => {
    const { client } = recordedServer([
      success({ deleted: 'yes' }),
      { status: 200, body: { success: true } },
    ]);
    for (const _answer of [1, 2]) {
      const failure = await failureOf(client.command('org.deleteRole', { id: ID }));
      expect(failure).toMatchObject({ name: 'ZodError' });
      expect(failure).not.toHaveProperty('status');
    }
  });

  it('tell the owner once what a failure means for the session', async () => {
    const onSessionSideEffect = vi.fn();
    const { client } = recordedServer([refusal(401, 'AUTH_EXPIRED', 'AUTH')], { onSessionSideEffect });
    const expired = { kind: 'invalidate_session', reason: 'http_401_expired' };
    expect(await failureOf(client.query('auth.getProfile', {}))).toMatchObject({
      sessionSideEffect: expired,
    });
    // Matching the whole list of calls also proves that there was exactly one.
    expect(onSessionSideEffect.mock.calls).toMatchObject([[expired]]);
    // The same refusal comes again, but this call opts out, so the count stays at one.
    await failureOf(client.command('auth.logout', {}, { skipSessionSideEffects: true }));
    expect(onSessionSideEffect).toHaveBeenCalledOnce();
  });
});

describe('the bootstrap', () => {
  it('is answered from the cache while the server has nothing new', async () => {
    const { client, requests } = recordedServer([success(bootstrap, undefined, ETAG), { status: 304 }]);
    const { data } = await client.bootstrap({ cacheScopeKey: 'a' });
    // The 304 has no body. The data is the object kept from the first call, and the tag is the one
    // stored with it.
    expect(await client.bootstrap({ cacheScopeKey: 'a' })).toEqual({ data, notModified: true, etag: '"1"' });
    expect(requests[1]?.headers).toEqual({ 'X-Request-Id': 'request-2', 'If-None-Match': '"1"' });
  });

  it('revalidates neither for another scope, nor without a tag, nor when a refresh is forced', async () => {
    // Only the first answer has a tag. The forced call ignores it and stores an entry without one,
    // so the third call has nothing to send. Going to scope b and back to a drops the entry each
    // time.
    const { client, requests } = recordedServer([success(bootstrap, undefined, ETAG), success(bootstrap)]);
    await client.bootstrap({ cacheScopeKey: 'a' });
    await client.bootstrap({ cacheScopeKey: 'a', forceRefresh: true, platform: 'windows' });
    await client.bootstrap({ cacheScopeKey: 'a' });
    await client.bootstrap({ cacheScopeKey: 'b' });
    await client.bootstrap({ cacheScopeKey: 'a' });
    expect(requests.map(({ headers }) => headers['If-None-Match'])).toEqual(Array(5).fill(undefined));
    expect(requests[1]?.params).toEqual({ platform: 'windows' });
  });

  // The cache is emptied while the second request is under way, so its 304 refers to an entry that
  // no longer exists. The client then repeats the call without a tag and gets a full answer, hence
  // three requests with three ids.
  it('asks once more when the entry that the server confirmed is gone', async () => {
    const { client, requests } = recordedServer([
      success(bootstrap, undefined, ETAG),
      async () => {
        client.clearBootstrapCache();
        return { status: 304 };
      },
      success(bootstrap),
    ]);
    await client.bootstrap();
    expect(await client.bootstrap()).toMatchObject({ notModified: false });
    expect(requests.map(({ headers }) => headers)).toEqual([
      { 'X-Request-Id': 'request-1' },
      { 'X-Request-Id': 'request-2', 'If-None-Match': '"1"' },
      { 'X-Request-Id': 'request-3' },
    ]);
  });

  // The repeated call gets a 304 too. It is already a forced one, so the client doesn't ask a
  // third time but reads the empty body as an answer, which breaks the contract.
  it('fails when the server confirms what nobody has', async () => {
    const { client, requests } = recordedServer([{ status: 304 }]);
    expect(await failureOf(client.bootstrap())).toMatchObject({ code: 'CONTRACT_VIOLATION' });
    expect(requests).toHaveLength(2);
  });

  it('does not keep an answer that arrives after the session has ended', async () => {
    const { client, requests } = recordedServer([
      async () => {
        // Clearing also forgets the active scope. The answer still reaches its caller, but its
        // scope no longer matches and it isn't stored.
        client.clearBootstrapCache();
        return success(bootstrap, undefined, ETAG);
      },
      success(bootstrap),
    ]);
    expect(await client.bootstrap()).toMatchObject({ etag: '"1"' });
    await client.bootstrap();
    expect(requests[1]?.headers).not.toHaveProperty('If-None-Match');
  });
});

describe('effects', () => {
  it('pass on rising watermarks only, until they are reset', async () => {
    const [onSyncWatermark, onInvalidate, onServerTime] = [vi.fn(), vi.fn(), vi.fn()];
    // The first five calls see 0, 5, 3, 5 and 7, of which only 5 and 7 rise above what came
    // before. After the reset the last 3 counts as new again.
    const watermarks = [0, 5, 3, 5, 7, 3];
    const { client } = recordedServer(
      watermarks.map((syncWatermark) => success({ count: 1 }, { syncWatermark, invalidate: [] })),
      { effects: { onSyncWatermark, onInvalidate, onServerTime } },
    );
    for (const _answer of watermarks.slice(1)) await client.query('preorder.count', {});
    client.resetEffects();
    await client.query('preorder.count', {});
    expect(onSyncWatermark.mock.calls).toEqual([[5], [7], [3]]);
    // An empty list of invalidations isn't passed on, while the server's time is reported for all
    // six answers.
    expect(onInvalidate).not.toHaveBeenCalled();
    expect(onServerTime).toHaveBeenCalledTimes(6);
  });
});

describe('settings', () => {
  const barcode = { section: 'barcode', value: { enabled: true } };

  it('are read and changed by section', async () => {
    const { client, requests } = recordedServer([success(barcode)]);
    expect(await client.getSettingsSection('barcode')).toEqual({ enabled: true });
    expect(await client.patchSettings({ section: 'barcode', patch: { enabled: true } })).toEqual({
      enabled: true,
    });
    expect(requests).toMatchObject([
      { params: { section: 'barcode' } },
      { data: { section: 'barcode', patch: { enabled: true } } },
    ]);
  });

  it('fail when the server answers about something else', async () => {
    // The full payload answers the first call only. The three after it get the barcode section,
    // which is wrong for each of them in its own way.
    const { client } = recordedServer([success({ settings: bootstrap.settings }), success(barcode)]);
    expect(await client.getAllSettings()).toMatchObject({ barcode: { enabled: true } });
    await expect(client.getAllSettings()).rejects.toThrow('Expected full settings payload');
    await expect(client.getSettingsSection('print')).rejects.toThrow(
      'Unexpected settings section payload for print',
    );
    await expect(client.patchSettings({ section: 'pack-unit', patch: { enabled: true } })).rejects.toThrow(
      'Unexpected settings patch response section: barcode',
    );
  });
});

it('writes a query as text, without what has no value', () => {
  // Zero and false are values and stay, and the spaces in a text are kept. Only the empty string,
  // null and undefined are dropped.
  expect(serializeQueryParams({ a: '', b: null, c: undefined, d: 0, e: false, f: ' x ' })).toEqual({
    d: '0',
    e: 'false',
    f: ' x ',
  });
  // Undefined rather than an empty object means that the request has no params.
  expect([serializeQueryParams({ a: '' }), serializeQueryParams([1]), serializeQueryParams(null)]).toEqual(
    Array(3).fill(undefined),
  );
});

it('reads a header in any spelling', () => {
  expect(readHeaderCaseInsensitive({ ETAG: ' x ' }, 'etag')).toBe('x');
  // A header that is blank after trimming counts as absent.
  expect(readHeaderCaseInsensitive({ ETag: ' ' }, 'etag')).toBeUndefined();
  expect(readHeaderCaseInsensitive(undefined, 'etag')).toBeUndefined();
});
