import type { Child } from '@marwinto/desktop-host';
import { bridgeFailureMessage } from '@marwinto/shared/bridge';
import type { FailedRun, RunMessage, TransportFailure, TransportRequest } from '../../worker/messages.ts';
import { isTransportRequest } from './transport.ts';

const EXIT_LIMIT_MS = 3000;
const KILL_LIMIT_MS = 300;

type Relay = (request: TransportRequest) => Promise<unknown>;

interface ActiveRun {
  readonly runId: number;
  readonly relay: Relay;
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

type Answer = FailedRun & {
  readonly kind?: unknown;
  readonly runId?: unknown;
  readonly receipt?: unknown;
  readonly catalog?: unknown;
};

/** The shell's end of one worker, which has at most one run at a time. */
export class WorkerProcess {
  readonly folder: string;
  readonly exited: Promise<void>;
  private readonly child: Child;
  private active: ActiveRun | null = null;

  constructor(child: Child, folder: string) {
    this.folder = folder;
    this.child = child;
    child.onMessage((message) => this.receive(message));
    this.exited = new Promise((resolve) => {
      child.onExit(() => {
        resolve();
        this.endRun()?.reject(new Error('目录进程已退出'));
      });
    });
  }

  /** Settles when the worker has answered, or is gone. Its requests to the server go through the relay. */
  run(message: RunMessage, relay: Relay): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.active = { runId: message.runId, relay, resolve, reject };
      try {
        this.child.postMessage(message);
      } catch (error) {
        this.active = null;
        throw error;
      }
    });
  }

  /** Asks the worker to end, and ends it when it doesn't. */
  async shutDown(runId: number): Promise<void> {
    try {
      this.child.postMessage({ kind: 'shutdown', runId });
    } catch {
      this.kill();
      return;
    }
    if (await settlesWithin(this.exited, EXIT_LIMIT_MS)) return;
    this.kill();
    await settlesWithin(this.exited, KILL_LIMIT_MS);
  }

  private kill(): void {
    try {
      this.child.kill();
    } catch {
      // It has ended by itself.
    }
  }

  private endRun(): ActiveRun | null {
    const run = this.active;
    this.active = null;
    return run;
  }

  private receive(message: unknown): void {
    if (typeof message !== 'object' || message === null || !this.active) return;
    if (isTransportRequest(message)) {
      void this.answer(message, this.active.relay);
      return;
    }
    const answer: Answer = message;
    if (answer.kind === 'shutdown_ok') return;
    if (answer.runId !== undefined && answer.runId !== this.active.runId) return;
    const run = this.endRun();
    if (answer.kind === 'complete') run?.resolve(answer.receipt ?? answer.catalog);
    else run?.reject(errorOf(answer));
  }

  private async answer(request: TransportRequest, relay: Relay): Promise<void> {
    const { rpcId } = request;
    try {
      this.child.postMessage({ rpcId, page: await relay(request) });
    } catch (error) {
      try {
        this.child.postMessage({ rpcId, error: describe(error) });
      } catch {
        // The worker is gone, and its run has failed with it.
      }
    }
  }
}

async function settlesWithin(work: Promise<void>, limitMs: number): Promise<boolean> {
  const limit = Promise.withResolvers<false>();
  const timer = setTimeout(limit.resolve, limitMs, false);
  const isSettled = await Promise.race([work.then(() => true), limit.promise]);
  clearTimeout(timer);
  return isSettled;
}

function errorOf({ message, status, code, category, migrationDiagnostic }: FailedRun): Error {
  return Object.assign(new Error(message || '目录读取失败'), { status, code, category, migrationDiagnostic });
}

function describe(error: unknown): TransportFailure {
  const { status, code, category }: TransportFailure = Object(error);
  return { status, code, category, message: bridgeFailureMessage(error) };
}
