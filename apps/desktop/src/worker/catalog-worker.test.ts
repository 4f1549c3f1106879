import { DamagedFileError, openStorages, Storage } from '@marwinto/object-store';
import type { ApiClientError } from '@marwinto/shared/server-api';
import { beforeEach, expect, it, vi } from 'vitest';
import { type CatalogSession, type OpenSession, serveCatalog } from './catalog-worker.ts';
import type { SyncTransport } from './messages.ts';

type Run = CatalogSession['run'];

let posted: Record<string, unknown>[];
let send: (message: unknown) => void;
let log: string[];
let run: Run;
let server: SyncTransport;
const exit = vi.fn();

const openSession = vi.fn<OpenSession>(async (transport, tenantId) => {
  log.push(`open ${tenantId}`);
  server = transport;
  return { run: (...args) => run(...args), close: async () => void log.push(`close ${tenantId}`) };
});

beforeEach(() => {
  posted = [];
  log = [];
  run = async () => ({ answer: 'view' });
  exit.mockClear();
  serveCatalog(openSession, {
    postMessage(message, sent) {
      posted.push(JSON.parse(JSON.stringify(message)));
      sent?.();
    },
    onMessage: (listener) => {
      send = listener;
    },
    exit,
  });
});

const start = (runId: number, tenantId = 'a', name = 'catalog') =>
  send({ kind: 'run', runId, scope: { tenantId, permissions: [] }, action: { name, args: ['x', null] } });
const PULL = { lastPulledAt: 7, schemaVersion: 27 };
const PUSH = { changes: {}, schemaVersion: 27 };
const answered = (count: number) => vi.waitFor(() => expect(posted).toHaveLength(count));

it('asks the server by way of the shell, and goes on with the reply', async () => {
  run = async () => {
    const failure = await server.push(PUSH).then(
      () => null,
      (error: ApiClientError) => error,
    );
    const page = await server.v2Command('retail.topUp', 'input', { shopId: 'shop' });
    return { answer: [page, failure?.message, failure?.code, failure?.sessionSideEffect?.kind] };
  };
  start(5);
  await answered(1);
  expect(posted[0]).toEqual({ kind: 'push', rpcId: 1, runId: 5, payload: PUSH });
  for (const stray of [null, 'text', { kind: 'unknown' }, { rpcId: 99, page: 1 }]) send(stray);
  send({ rpcId: 1, page: 'ignored', error: { status: 401, code: 'AUTH_EXPIRED' } });
  await answered(2);
  expect(posted[1]).toEqual({
    kind: 'v2Command',
    rpcId: 2,
    runId: 5,
    payload: { name: 'retail.topUp', input: 'input' },
    shopId: 'shop',
  });
  send({ rpcId: 2, page: 'page' });
  await answered(3);
  expect(posted[2]).toEqual({
    kind: 'complete',
    runId: 5,
    answer: ['page', '请求失败', 'AUTH_EXPIRED', 'invalidate_session'],
  });
});

it('serves others while a synchronisation gives way, and asks the server in the name of each', async () => {
  run = async (_scope, { name, args }, giveWay) => {
    if (!giveWay) return { answer: await server.pull({ ...PULL, reason: 'page' }) };
    const page = await giveWay(server.pull(PULL));
    return { answer: [name, args, page] };
  };
  start(1, 'a', 'sync');
  await answered(2);
  expect(posted).toMatchObject([
    { rpcId: 1, runId: 1 },
    { kind: 'giveWay', runId: 1, mayPass: 'everybody' },
  ]);
  start(2);
  await answered(3);
  expect(posted[2]).toMatchObject({ rpcId: 2, runId: 2, payload: { reason: 'page' } });
  send({ rpcId: 1, page: 'news' });
  await answered(4);
  expect(posted[3]).toMatchObject({ kind: 'goOn', rpcId: 3, runId: 1 });
  send({ rpcId: 2, page: 'answer' });
  await answered(5);
  send({ rpcId: 3 });
  await answered(6);
  expect(posted.slice(4)).toEqual([
    { kind: 'complete', runId: 2, answer: 'answer' },
    { kind: 'complete', runId: 1, answer: ['sync', ['x'], 'news'] },
  ]);
});

it('lets the counter pass while a long purchase is booked, but nobody pass who has passed himself', async () => {
  const booked = Promise.withResolvers<string>();
  run = async (_scope, { name }, giveWay) => {
    if (name === 'catalog') return { answer: giveWay === undefined };
    return { answer: giveWay ? await giveWay(booked.promise, 'counter') : 'booked at once' };
  };
  start(1, 'a', 'createPurchaseOrder');
  await answered(1);
  start(2);
  start(3, 'a', 'createPurchaseOrder');
  await answered(3);
  booked.resolve('booked');
  await answered(4);
  send({ rpcId: 1 });
  await answered(5);
  expect(posted).toEqual([
    { kind: 'giveWay', runId: 1, mayPass: 'counter' },
    { kind: 'complete', runId: 2, answer: true },
    { kind: 'complete', runId: 3, answer: 'booked at once' },
    { kind: 'goOn', rpcId: 1, runId: 1 },
    { kind: 'complete', runId: 1, answer: 'booked' },
  ]);
});

it('keeps one session a tenant, and opens another after a failure', async () => {
  for (const [index, tenant] of ['a', 'a', 'b'].entries()) start(index, tenant);
  await answered(3);
  expect(log).toEqual(['open a', 'close a', 'open b']);

  openSession.mockImplementationOnce(async () => {
    new Storage({ file: ':memory:', schema: { version: 1, tables: [] } });
    throw Object.assign(new Error('升级失败'), { migrationDiagnostic: { stage: 'migrate' } });
  });
  start(4, 'c');
  await answered(4);
  expect(posted[3]).toEqual({
    kind: 'failed',
    runId: 4,
    message: '升级失败',
    migrationDiagnostic: { stage: 'migrate' },
  });
  expect(openStorages()).toHaveLength(1);
  start(5, 'c');
  await answered(5);
  expect(openStorages()).toHaveLength(0);
  expect(posted[4]).toEqual({ kind: 'complete', runId: 5, answer: 'view' });
});

it('reads ahead of the first run, and leaves it to that run to tell a failure', async () => {
  const readAhead = vi.fn(async () => undefined);
  openSession.mockRejectedValueOnce(new Error('目录损坏'));
  openSession.mockRejectedValueOnce(new Error('目录损坏'));
  openSession.mockImplementationOnce(async () => ({ run, readAhead, close: async () => undefined }));
  const scope = { tenantId: 'a', permissions: [] };
  send({ kind: 'readAhead', scope });
  start(1);
  send({ kind: 'readAhead', scope });
  start(2);
  await answered(2);
  expect(posted).toEqual([
    { kind: 'failed', runId: 1, message: '目录损坏' },
    { kind: 'complete', runId: 2, answer: 'view' },
  ]);
  expect(readAhead).toHaveBeenCalledExactlyOnceWith(scope);
});

it('ends when it is told, after the run at work', async () => {
  run = async () => ({ answer: await server.pull(PULL) });
  start(1);
  send({ kind: 'shutdown', runId: 2 });
  await answered(1);
  expect(exit).not.toHaveBeenCalled();
  send({ rpcId: 1, page: 'page' });
  await answered(3);
  expect(posted.slice(1)).toEqual([
    { kind: 'complete', runId: 1, answer: 'page' },
    { kind: 'shutdown_ok', runId: 2 },
  ]);
  expect(log).toEqual(['open a', 'close a']);
  expect(exit).toHaveBeenCalledOnce();
});

it.each([
  new Error('database disk image is malformed'),
  new Error('Post-pull phase stock failed: database disk image is malformed'),
  new Error('目录数据库迁移失败', { cause: new DamagedFileError('The copy is damaged') }),
])('tells the shell of a damaged file: %s', async (error) => {
  run = () => Promise.reject(error);
  start(1);
  await answered(1);
  expect(posted).toMatchObject([{ kind: 'failed', code: 'CATALOG_DAMAGED' }]);
});

it.each([
  [13, '磁盘空间不足，请释放磁盘空间，然后重试'],
  [8, '本机数据不能写入，请检查数据目录的权限，然后重试'],
  [5, '本机数据正被其他程序占用，请关闭那个程序，然后重试'],
])('says in the user’s words what keeps the store from writing: %i', async (errcode, message) => {
  run = () => Promise.reject(Object.assign(new Error('database failure'), { errcode }));
  start(1);
  await answered(1);
  expect(posted).toEqual([{ kind: 'failed', runId: 1, message }]);
});
