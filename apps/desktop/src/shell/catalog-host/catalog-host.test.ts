import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { CatalogAction, CatalogActionKind } from '@marwinto/shared/bridge';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type CatalogReader, createCatalogReader } from './index.ts';

interface FakeWorker {
  readonly folder: string;
  /** What the host has posted, the latest last. */
  readonly received: Record<string, unknown>[];
  readonly kill: () => void;
  post(message: object): void;
  exit(): void;
  /** It is dead, and its exit is still to be noticed. */
  isDead: boolean;
}

const scope = { online: true, tenantId: 't', userId: 'u', shopId: 's', permissions: ['*'] };
const CANCELLED = '同步已取消';

let directory: string;
let workers: FakeWorker[];
let readCatalog: CatalogReader;

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'catalog-host-'));
  workers = [];
  readCatalog = createCatalogReader({ program: 'worker.ts', fork: startFake });
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(directory, { recursive: true });
});

function startFake(_program: string, _args: readonly string[], folder: string) {
  const received: Record<string, unknown>[] = [];
  const listeners = { message: (_: unknown): void => undefined, exit: (_: number | null): void => undefined };
  const kill = vi.fn();
  const worker: FakeWorker = {
    folder,
    received,
    kill,
    post: (message) => listeners.message(message),
    exit: () => listeners.exit(0),
    isDead: false,
  };
  workers.push(worker);
  return {
    postMessage(message: object) {
      if (worker.isDead) throw new Error('worker.ts has ended');
      received.push({ ...message });
    },
    kill,
    onMessage(listener: (message: unknown) => void) {
      listeners.message = listener;
    },
    onExit(listener: (code: number | null) => void) {
      listeners.exit = listener;
    },
  };
}

/** The host looks at nothing but the kind. */
const read = (kind?: CatalogActionKind, signal?: AbortSignal, sync = {}) =>
  readCatalog(directory, scope, '', sync, signal, kind && ({ kind } as CatalogAction));

/** The message that a worker gets next, with the worker. */
async function next(kind: string, count = 1) {
  return await vi.waitFor(() => {
    const found = workers.flatMap((worker) =>
      worker.received.filter((message) => message.kind === kind).map((message) => ({ worker, message })),
    )[count - 1];
    if (!found) throw new Error(`No worker has got ${count} of ${kind}`);
    const { runId } = found.message;
    return {
      ...found,
      complete: (answer: object) => found.worker.post({ kind: 'complete', runId, ...answer }),
    };
  });
}

const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

describe('runs', () => {
  it('take turns on one worker, and each shop has its own', async () => {
    const answers = [read('quote'), read()];
    const first = await next('run');
    expect(first.message).toEqual({ kind: 'run', runId: 1, scope, keyword: '', action: { kind: 'quote' } });
    expect(first.worker.folder).toMatch(/catalog[\\/][0-9a-f]{64}[\\/]initial$/);
    await settled();
    expect(first.worker.received).toHaveLength(1);
    first.worker.post({ kind: 'failed', runId: 7, message: 'of an earlier run' });
    first.complete({ receipt: 'quote', catalog: 'view' });
    (await next('run', 2)).complete({ catalog: 'view' });
    expect(await Promise.all(answers)).toEqual(['quote', 'view']);

    const other = readCatalog(directory, { ...scope, shopId: 'other' }, '', {});
    (await next('shutdown')).worker.exit();
    const third = await next('run', 3);
    expect(dirname(third.worker.folder)).not.toBe(dirname(first.worker.folder));
    third.complete({ catalog: 'other view' });
    expect(await other).toBe('other view');
  });

  it('can be cancelled while they wait; once begun, only when they write nothing', async () => {
    const [waiting, reading, writing] = [1, 2, 3].map(() => new AbortController());
    const begun = read('quote', reading?.signal);
    const queued = read('submit', waiting?.signal);
    const submitted = read('submit', writing?.signal);
    const first = await next('run');

    waiting?.abort();
    reading?.abort();
    await expect(begun).rejects.toThrow(CANCELLED);
    await settled();
    expect(first.worker.received).toHaveLength(1);
    first.complete({ receipt: 'too late' });
    await expect(queued).rejects.toThrow(CANCELLED);

    const second = await next('run', 2);
    writing?.abort();
    second.complete({ catalog: 'sold' });
    expect(await submitted).toBe('sold');
    await expect(read('submit', AbortSignal.abort())).rejects.toThrow(CANCELLED);
  });

  it('fail as the worker says', async () => {
    const refused = read();
    const { worker, message } = await next('run');
    worker.post({ kind: 'failed', runId: message.runId, message: '库存不足', status: 409, code: 'STOCK' });
    await expect(refused).rejects.toMatchObject({ message: '库存不足', status: 409, code: 'STOCK' });
  });

  it('go on with another worker when theirs ends, unless they may have written twice', async () => {
    const reading = read('quote');
    const selling = read('submit');
    (await next('run')).worker.exit();
    (await next('run', 2)).complete({ receipt: 'quote' });
    (await next('run', 3)).worker.exit();
    (await next('run', 4)).complete({ catalog: 'sold' });
    expect(await Promise.all([reading, selling])).toEqual(['quote', 'sold']);

    const [returning, voiding] = [read('return'), read('void')];
    (await next('run', 5)).worker.exit();
    await expect(returning).rejects.toThrow('目录进程已退出');
    (await next('run', 6)).complete({ catalog: 'void' });
    expect(await voiding).toBe('void');

    // What never reached a worker was not begun either.
    for (const dead of workers) dead.isDead = true;
    const unsent = read('void');
    (await next('run', 7)).complete({ catalog: 'void again' });
    expect(await unsent).toBe('void again');
    const hopeless = read('quote');
    (await next('run', 8)).worker.exit();
    (await next('run', 9)).worker.exit();
    await expect(hopeless).rejects.toThrow('目录进程已退出');
  });
});

describe('a catalog that the server no longer knows', () => {
  it.each([
    ['submit', 'fresh view'],
    ['preorderCatalog', 'repeated'],
  ] as const)('is begun anew; %s is answered with the %s', async (kind, expected) => {
    const answer = read(kind);
    const first = await next('run');
    first.worker.post({ kind: 'failed', runId: first.message.runId, message: 'CATALOG_CURSOR_EXPIRED' });
    (await next('shutdown')).worker.exit();
    const second = await next('run', 2);
    expect(second.message.action).toBeUndefined();
    second.complete({ catalog: 'fresh view' });
    if (expected === 'repeated') (await next('run', 3)).complete({ receipt: 'repeated' });
    expect(await answer).toBe(expected);

    const catalog = dirname(second.worker.folder);
    expect(readFileSync(join(catalog, 'generation'), 'utf8')).toBe(basename(second.worker.folder));
    expect(readdirSync(catalog).sort()).toEqual(
      ['generation', 'initial', basename(second.worker.folder)].sort(),
    );
    expect(readFileSync(join(second.worker.folder, 'previous-generation'), 'utf8')).toBe('initial');
    writeFileSync(join(catalog, 'generation'), 'initial\n');
    await expect(read()).rejects.toThrow('目录版本标记损坏');
  });
});

it('a sale that waits behind an expired catalog is recorded in the fresh one', async () => {
  const uploaded = read('upload');
  const sold = read('submit');
  const first = await next('run');
  first.worker.post({ kind: 'failed', runId: first.message.runId, message: 'CATALOG_CURSOR_EXPIRED' });
  (await next('shutdown')).worker.exit();
  (await next('run', 2)).complete({ catalog: 'fresh view' });
  const sale = await next('run', 3);
  expect(sale.worker).toBe(workers[1]);
  sale.complete({ catalog: 'sold' });
  expect(await Promise.all([uploaded, sold])).toEqual(['fresh view', 'sold']);
});

describe('the till and a server that hangs', () => {
  const hanging = { pull: () => new Promise(() => undefined), v2Command: async () => 'booked' };
  const later = { kind: 'pull', payload: { lastPulledAt: 7 } };
  const replyTo = (worker: FakeWorker, rpcId: number) =>
    worker.received.find((message) => message.rpcId === rpcId);
  const ended = { error: { message: CANCELLED } };

  it('a sale waits for no synchronisation, unless the server has just booked it', async () => {
    const sold = read('submit', undefined, hanging);
    const { worker, complete } = await next('run');
    vi.useFakeTimers();
    worker.post({ ...later, rpcId: 1 });
    await vi.advanceTimersByTimeAsync(0);
    expect(replyTo(worker, 1)).toMatchObject(ended);

    worker.post({ kind: 'v2Command', payload: { name: 'retail.createSale' }, rpcId: 2 });
    await vi.advanceTimersByTimeAsync(0);
    worker.post({ ...later, rpcId: 3 });
    await vi.advanceTimersByTimeAsync(4999);
    expect(replyTo(worker, 3)).toBeUndefined();
    await vi.advanceTimersByTimeAsync(1);
    expect(replyTo(worker, 3)).toMatchObject(ended);
    complete({ catalog: 'sold' });
    expect(await sold).toBe('sold');
  });

  it('what was written here waits five seconds for news, and only once', async () => {
    const written = read('createSalesExchange', undefined, hanging);
    const { worker, complete } = await next('run');
    vi.useFakeTimers();
    worker.post({ ...later, rpcId: 1 });
    await vi.advanceTimersByTimeAsync(4999);
    expect(replyTo(worker, 1)).toBeUndefined();
    await vi.advanceTimersByTimeAsync(1);
    expect(replyTo(worker, 1)).toMatchObject(ended);
    worker.post({ ...later, rpcId: 2 });
    await vi.advanceTimersByTimeAsync(0);
    expect(replyTo(worker, 2)).toMatchObject(ended);
    complete({ catalog: 'written' });
    expect(await written).toBe('written');
  });

  it('a synchronisation makes way for the page, but the fourth in a row insists', async () => {
    vi.useFakeTimers();
    const startSync = async (round: number, payload = later.payload) => {
      const synced = read('sync', undefined, hanging);
      const run = await next('run', 2 * round - 1);
      run.worker.post({ kind: 'pull', payload, rpcId: round });
      await vi.advanceTimersByTimeAsync(3000);
      expect(replyTo(run.worker, round)).toBeUndefined();
      const waiting = read('quote');
      await vi.advanceTimersByTimeAsync(200);
      return {
        reply: () => replyTo(run.worker, round),
        async end() {
          run.complete({ catalog: 'view' });
          (await next('run', 2 * round)).complete({ receipt: 'quote' });
          await Promise.all([synced, waiting]);
        },
      };
    };
    const first = await startSync(1, { lastPulledAt: 0 });
    expect(first.reply()).toBeUndefined();
    await first.end();
    for (const round of [2, 3, 4]) {
      const { reply, end } = await startSync(round);
      expect(reply()).toMatchObject(ended);
      await end();
    }
    const insisting = await startSync(5);
    expect(insisting.reply()).toBeUndefined();
    await vi.advanceTimersByTimeAsync(2000);
    expect(insisting.reply()).toMatchObject(ended);
    await insisting.end();
  });
});

describe('a synchronisation that gives way', () => {
  it('lets the page pass, one run after the other, and goes on when all are through', async () => {
    const synced = read('sync', undefined, { pull: () => new Promise(() => undefined) });
    const sync = await next('run');
    const { worker } = sync;
    const { runId } = sync.message;
    const first = read('quote');
    await settled();
    expect(worker.received).toHaveLength(1);

    worker.post({ kind: 'giveWay', runId, mayPass: 'everybody' });
    const passing = await next('run', 2);
    const second = read('saveProduct');
    worker.post({ kind: 'goOn', rpcId: 1, runId });
    await settled();
    expect(worker.received).toHaveLength(2);
    passing.complete({ receipt: 'quote' });
    (await next('run', 3)).complete({ catalog: 'saved' });
    expect(await Promise.all([first, second])).toEqual(['quote', 'saved']);
    await vi.waitFor(() => expect(worker.received.at(-1)).toEqual({ rpcId: 1, page: undefined }));

    const late = read('quote');
    await settled();
    expect(worker.received).toHaveLength(4);
    sync.complete({ catalog: 'view' });
    (await next('run', 4)).complete({ receipt: 'late' });
    expect(await Promise.all([synced, late])).toEqual(['view', 'late']);
  });

  it('lets only the counter pass while it pushes, in the order of asking, and nobody of another shop', async () => {
    const synced = read('sync');
    const { worker, message, complete } = await next('run');
    worker.post({ kind: 'giveWay', runId: message.runId, mayPass: 'counter' });
    const sold = read('submit');
    (await next('run', 2)).complete({ catalog: 'sold' });
    const others = [read('void'), read('quote'), readCatalog(directory, { ...scope, shopId: 'o' }, '', {})];
    await settled();
    expect(worker.received).toHaveLength(2);
    complete({ catalog: 'view' });
    (await next('run', 3)).complete({ catalog: 'void' });
    (await next('run', 4)).complete({ receipt: 'quote' });
    (await next('shutdown')).worker.exit();
    (await next('run', 5)).complete({ catalog: 'other' });
    expect(await Promise.all([synced, sold, ...others])).toEqual(['view', 'sold', 'void', 'quote', 'other']);
  });
});

describe('requests to the server', () => {
  it('go through the session of the run, and fail in the worker as they did here', async () => {
    const refusal = Object.assign(new Error('拒绝'), { status: 403, code: 'NO' });
    const sync = {
      push: vi.fn(async () => 'pushed'),
      v2Command: vi.fn(async () => Promise.reject(refusal)),
    };
    const controller = new AbortController();
    const run = read('quote', controller.signal, sync);
    const { worker } = await next('run');
    worker.post({ kind: 'push', rpcId: 1, payload: 'changes', shopId: 's' });
    worker.post({ kind: 'v2Command', rpcId: 2, payload: { name: 'n', input: 'i', idempotencyKey: 'k' } });
    worker.post({ kind: 'pull', rpcId: 3, payload: {} });
    await vi.waitFor(() => expect(worker.received).toHaveLength(4));
    expect(worker.received.slice(1).sort((a, b) => Number(a.rpcId) - Number(b.rpcId))).toEqual([
      { rpcId: 1, page: 'pushed' },
      { rpcId: 2, error: { message: '拒绝', status: 403, code: 'NO' } },
      { rpcId: 3, error: { message: 'Sync transport missing handler: pull' } },
    ]);
    expect(sync.push).toHaveBeenCalledWith('changes', expect.any(AbortSignal), 's');
    const [name, input, options] = sync.v2Command.mock.lastCall as unknown as [
      string,
      string,
      { signal: AbortSignal },
    ];
    expect([name, input, options]).toEqual([
      'n',
      'i',
      { signal: expect.any(AbortSignal), idempotencyKey: 'k' },
    ]);
    controller.abort();
    expect(options.signal.aborted).toBe(true);
    await expect(run).rejects.toThrow(CANCELLED);
  });
});

it('ends its worker after the last run, by force when it must', async () => {
  const run = read();
  const first = await next('run');
  vi.useFakeTimers();
  const closed = vi.fn();
  const closing = readCatalog.close().then(closed);
  first.complete({ catalog: 'view' });
  await run;
  await vi.advanceTimersByTimeAsync(2999);
  expect(first.worker.received.at(-1)).toEqual({ kind: 'shutdown', runId: 2 });
  expect(first.worker.kill).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(first.worker.kill).toHaveBeenCalledOnce();
  expect(closed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(300);
  await closing;
});
