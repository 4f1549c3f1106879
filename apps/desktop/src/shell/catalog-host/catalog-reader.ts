import { mkdirSync } from 'node:fs';
import { startChild } from '@marwinto/desktop-host';
import type { CatalogAction, CatalogScope, SyncTransport } from '../../worker/messages.ts';
import { currentGeneration, openCatalogDirectory, startGeneration } from './generation.ts';
import { dispatchTransportMessage } from './transport.ts';
import { WorkerProcess } from './worker-process.ts';
import { WRITE_ACTION_KINDS } from './write-actions.ts';

/** Work that a fresh catalog answers as well as the old one; any other is answered with the fresh view. */
const REPEATED_AFTER_ROTATION: ReadonlySet<string> = new Set([
  'prepareShare',
  'matchPurchaseImage',
  'preorderCatalog',
]);

export interface CatalogReader {
  /** Runs one action in the catalog of the scope, or reads its view, and answers what the worker answers. */
  (
    directory: string,
    scope: CatalogScope,
    keyword: string,
    sync: Partial<SyncTransport>,
    signal?: AbortSignal,
    action?: CatalogAction,
  ): Promise<unknown>;
  /** Ends the worker once all runs asked for before have ended. */
  close(): Promise<void>;
}

export interface CatalogReaderOptions {
  /** The worker's program. */
  readonly program: string;
  readonly fork?: typeof startChild;
}

interface Run {
  readonly folder: string;
  readonly scope: CatalogScope;
  readonly keyword: string;
  readonly sync: Partial<SyncTransport>;
  readonly signal: AbortSignal | undefined;
  readonly action?: CatalogAction | undefined;
}

export function createCatalogReader(options: CatalogReaderOptions): CatalogReader {
  const host = new CatalogHost(options);

  // Nothing may be awaited before the run is queued: runs keep the order of their calls.
  async function readCatalog(
    ...[directory, scope, keyword, sync, signal, action]: Parameters<CatalogReader>
  ) {
    const catalog = openCatalogDirectory(directory, scope);
    const run: Run = { folder: currentGeneration(catalog), scope, keyword, sync, signal };
    try {
      return await host.run({ ...run, action });
    } catch (error) {
      if (!(error instanceof Error && error.message === 'CATALOG_CURSOR_EXPIRED')) throw error;
    }
    await host.shutDown();
    const freshRun = { ...run, folder: startGeneration(catalog) };
    const view = await host.run(freshRun);
    return action && REPEATED_AFTER_ROTATION.has(action.kind)
      ? await host.run({ ...freshRun, action })
      : view;
  }
  return Object.assign(readCatalog, { close: () => host.close() });
}

/** Keeps one worker for the folder in use and gives it one run at a time. */
class CatalogHost {
  readonly #program: string;
  readonly #fork: typeof startChild;
  #worker: WorkerProcess | null = null;
  #closing: Promise<void> | null = null;
  #nextRunId = 1;
  #queue: Promise<unknown> = Promise.resolve();

  constructor({ program, fork = startChild }: CatalogReaderOptions) {
    this.#program = program;
    this.#fork = fork;
  }

  run(run: Run): Promise<unknown> {
    if (run.signal?.aborted) return Promise.reject(cancelled());
    return new Promise((resolve, reject) => {
      this.#queue = this.#queue.then(() => this.#execute(run, reject)).then(resolve, reject);
    });
  }

  /** Settles when the worker is through with the run, which for a cancelled one is after `cancel`. */
  async #execute({ folder, sync, signal, ...run }: Run, cancel: (reason: Error) => void): Promise<unknown> {
    if (signal?.aborted) throw cancelled();
    const worker = await this.#workerFor(folder);
    const isWrite = run.action !== undefined && WRITE_ACTION_KINDS.has(run.action.kind);
    if (signal?.aborted && !isWrite) throw cancelled();

    const relay = new AbortController();
    const onAbort = (): void => {
      relay.abort();
      cancel(cancelled());
    };
    if (!isWrite) signal?.addEventListener('abort', onAbort, { once: true });
    try {
      return await worker.run({ kind: 'run', runId: this.#nextRunId++, ...run }, (request) =>
        dispatchTransportMessage(sync, request, relay.signal),
      );
    } finally {
      signal?.removeEventListener('abort', onAbort);
    }
  }

  async #workerFor(folder: string): Promise<WorkerProcess> {
    if (this.#closing || this.#worker?.folder !== folder) await this.shutDown();
    if (this.#worker) return this.#worker;
    mkdirSync(folder, { recursive: true });
    const worker = new WorkerProcess(this.#fork(this.#program, [], folder), folder);
    this.#worker = worker;
    void worker.exited.then(() => this.#forget(worker));
    return worker;
  }

  /** Everybody who asks while a worker is being ended waits for the same end. */
  shutDown(): Promise<void> {
    const worker = this.#worker;
    if (worker && !this.#closing) {
      this.#closing = worker.shutDown(this.#nextRunId++).then(() => {
        this.#forget(worker);
        this.#closing = null;
      });
    }
    return this.#closing ?? Promise.resolve();
  }

  #forget(worker: WorkerProcess): void {
    if (this.#worker === worker) this.#worker = null;
  }

  async close(): Promise<void> {
    await this.#queue;
    await this.shutDown();
  }
}

function cancelled(): Error {
  return new Error('同步已取消');
}
