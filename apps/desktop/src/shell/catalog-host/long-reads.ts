import { mkdirSync } from 'node:fs';
import type { CatalogAction, CatalogScope } from '@marwinto/shared/bridge';
import { CATALOG_DAMAGED, LEFT_TO_THE_TILL, type RunAnswer } from '../../worker/messages.ts';
import { currentGeneration } from './generation.ts';
import { cancelled } from './server-patience.ts';
import { type RunService, WorkerEndedError, type WorkerProcess } from './worker-process.ts';

/** After this long without a read the worker is ended: its memory is worth more than the moment in which it starts. */
const IDLE_LIMIT_MS = 2 * 60_000;

/** The worker for long reads never needs the server. */
const NO_SERVICE: RunService = {
  relay: () => Promise.reject(new Error('Long reads work without the server')),
  openRoad: () => undefined,
  closeRoad: async () => undefined,
  tellProgress: () => undefined,
};

export interface LongRead {
  /** The folder of the catalog's generations. */
  readonly catalog: string;
  readonly scope: CatalogScope;
  readonly action: CatalogAction;
  readonly signal: AbortSignal | undefined;
}

/**
 * Runs what reads long in a worker of its own, beside the one that writes. It starts when it is first needed, and since it
 * only reads, it can be ended at any time.
 */
export class LongReads {
  private readonly startWorker: (folder: string) => WorkerProcess;
  private worker: WorkerProcess | null = null;
  private queue: Promise<unknown> = Promise.resolve();
  private idleTimer: NodeJS.Timeout | undefined;
  private nextRunId = 1;
  private isClosed = false;

  constructor(startWorker: (folder: string) => WorkerProcess) {
    this.startWorker = startWorker;
  }

  /** Runs one read at a time, after all earlier writes. What it can't read yet is left to the till's worker. */
  run(
    read: LongRead,
    writesBefore: Promise<unknown>,
    leaveToTill: () => Promise<RunAnswer>,
  ): Promise<RunAnswer> {
    const answer = Promise.all([this.queue, writesBefore]).then(() => this.execute(read, leaveToTill));
    this.queue = answer.catch(() => undefined);
    return answer;
  }

  /** Ends the worker. A read that it was at is repeated by a new one, unless the read was cancelled. */
  end(): void {
    clearTimeout(this.idleTimer);
    this.worker?.kill();
    this.worker = null;
  }

  close(): void {
    this.isClosed = true;
    this.end();
  }

  private async execute(read: LongRead, leaveToTill: () => Promise<RunAnswer>): Promise<RunAnswer> {
    const { signal } = read;
    const end = (): void => this.end();
    signal?.addEventListener('abort', end, { once: true });
    try {
      return await this.readTwice(read);
    } catch (error) {
      // The till's own worker writes the file, so it also replaces a damaged one.
      if (![LEFT_TO_THE_TILL, CATALOG_DAMAGED].includes(Object(error).code)) throw error;
    } finally {
      signal?.removeEventListener('abort', end);
    }
    return await leaveToTill();
  }

  private async readTwice(read: LongRead): Promise<RunAnswer> {
    try {
      return await this.readOnce(read);
    } catch (error) {
      if (!(error instanceof WorkerEndedError)) throw error;
      // The worker's exit may not have been noticed yet, and the next read would get the dead worker again.
      this.end();
    }
    return await this.readOnce(read);
  }

  private async readOnce({ catalog, scope, action, signal }: LongRead): Promise<RunAnswer> {
    if (this.isClosed || signal?.aborted) throw cancelled();
    const worker = this.workerFor(currentGeneration(catalog));
    clearTimeout(this.idleTimer);
    try {
      return await worker.run({ kind: 'run', runId: this.nextRunId++, scope, action }, NO_SERVICE);
    } finally {
      this.idleTimer = setTimeout(() => this.end(), IDLE_LIMIT_MS).unref();
    }
  }

  private workerFor(folder: string): WorkerProcess {
    if (this.worker?.folder === folder) return this.worker;
    this.end();
    mkdirSync(folder, { recursive: true });
    this.worker = this.startWorker(folder);
    return this.worker;
  }
}
