import { openStorages, Storage } from '@marwinto/object-store';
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
  run = async () => ({ catalog: 'view' });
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

const start = (runId: number, tenantId = 'a') =>
  send({ kind: 'run', runId, keyword: '', scope: { tenantId, permissions: [] } });
const answered = (count: number) => vi.waitFor(() => expect(posted).toHaveLength(count));

it('asks the server by way of the shell, and goes on with the reply', async () => {
  run = async () => {
    const failure = await server.push('changes', undefined, 'shop').then(
      () => null,
      (error: ApiClientError) => error,
    );
    const page = await server.v2Command('name', 'input');
    return { receipt: [page, failure?.message, failure?.code, failure?.sessionSideEffect?.kind] };
  };
  start(5);
  await answered(1);
  expect(posted[0]).toEqual({ kind: 'push', rpcId: 1, runId: 5, payload: 'changes', shopId: 'shop' });
  for (const stray of [null, 'text', { kind: 'unknown' }, { rpcId: 99, page: 1 }]) send(stray);
  send({ rpcId: 1, page: 'ignored', error: { status: 401, code: 'AUTH_EXPIRED' } });
  await answered(2);
  expect(posted[1]).toEqual({
    kind: 'v2Command',
    rpcId: 2,
    runId: 5,
    payload: { name: 'name', input: 'input' },
  });
  send({ rpcId: 2, page: 'page' });
  await answered(3);
  expect(posted[2]).toEqual({
    kind: 'complete',
    runId: 5,
    receipt: ['page', '请求失败', 'AUTH_EXPIRED', 'invalidate_session'],
  });
});

it('serves others while a synchronisation gives way, and asks the server in the name of each', async () => {
  run = async (_scope, _keyword, action, giveWay) => {
    if (!giveWay) return { receipt: await server.pull('of the page') };
    const page = await giveWay(server.pull('of the sync'));
    return { receipt: [action?.kind, page] };
  };
  const scope = { tenantId: 'a', permissions: [] };
  send({ kind: 'run', runId: 1, keyword: '', scope, action: { kind: 'sync' } });
  await answered(2);
  expect(posted).toMatchObject([
    { rpcId: 1, runId: 1 },
    { kind: 'giveWay', runId: 1, mayPass: 'everybody' },
  ]);
  start(2);
  await answered(3);
  expect(posted[2]).toMatchObject({ rpcId: 2, runId: 2, payload: 'of the page' });
  send({ rpcId: 1, page: 'news' });
  await answered(4);
  expect(posted[3]).toMatchObject({ kind: 'goOn', rpcId: 3, runId: 1 });
  send({ rpcId: 2, page: 'answer' });
  await answered(5);
  send({ rpcId: 3 });
  await answered(6);
  expect(posted.slice(4)).toEqual([
    { kind: 'complete', runId: 2, receipt: 'answer' },
    { kind: 'complete', runId: 1, receipt: ['sync', 'news'] },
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
  expect(posted[4]).toEqual({ kind: 'complete', runId: 5, catalog: 'view' });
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
    { kind: 'complete', runId: 2, catalog: 'view' },
  ]);
  expect(readAhead).toHaveBeenCalledExactlyOnceWith(scope);
});

it('ends when it is told, after the run at work', async () => {
  run = async () => ({ receipt: await server.pull('cursor') });
  start(1);
  send({ kind: 'shutdown', runId: 2 });
  await answered(1);
  expect(exit).not.toHaveBeenCalled();
  send({ rpcId: 1, page: 'page' });
  await answered(3);
  expect(posted.slice(1)).toEqual([
    { kind: 'complete', runId: 1, receipt: 'page' },
    { kind: 'shutdown_ok', runId: 2 },
  ]);
  expect(log).toEqual(['open a', 'close a']);
  expect(exit).toHaveBeenCalledOnce();
});
