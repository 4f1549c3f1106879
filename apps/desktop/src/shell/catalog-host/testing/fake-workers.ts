import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ActionName } from '@marwinto/shared/bridge';
import { afterEach, beforeEach, vi } from 'vitest';
import { type CatalogReader, createCatalogReader } from '../catalog-reader.ts';

export interface FakeWorker {
  readonly folder: string;
  readonly args: readonly string[];
  /** The messages that the host has posted, the latest last. */
  readonly received: Record<string, unknown>[];
  readonly kill: () => void;
  post(message: object): void;
  exit(): void;
  /** The worker is dead, and the host hasn't noticed its exit yet. */
  isDead: boolean;
}

export const scope = { online: true, tenantId: 't', userId: 'u', shopId: 's', permissions: ['*'] };
export const CANCELLED = '同步已取消';

export let directory: string;
export let workers: FakeWorker[];
export let readCatalog: CatalogReader;

/** Gives each test of a file a host whose workers say what the test lets them say. */
export function provideFakeWorkers(): void {
  beforeEach(() => {
    directory = mkdtempSync(join(tmpdir(), 'catalog-host-'));
    workers = [];
    readCatalog = createCatalogReader({ program: 'worker.ts', fork: startFake });
  });
  afterEach(() => {
    vi.useRealTimers();
    rmSync(directory, { recursive: true });
  });
}

function startFake(_program: string, args: readonly string[], folder: string) {
  const received: Record<string, unknown>[] = [];
  const listeners = { message: (_: unknown): void => undefined, exit: (_: number | null): void => undefined };
  const kill = vi.fn();
  const worker: FakeWorker = {
    folder,
    args,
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

/** Runs an action without arguments, because the host looks only at its name. */
export const read = async (name: ActionName, signal?: AbortSignal, sync = {}, where = scope) =>
  (await readCatalog(directory, where, { name, args: [] }, sync, signal)).answer;

/** The message that a worker gets next, with the worker. */
export async function next(kind: string, count = 1) {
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

export const settled = () => new Promise((resolve) => setTimeout(resolve, 5));
