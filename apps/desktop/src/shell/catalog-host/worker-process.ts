import { recordSessionDiagnostic } from '@marwinto/client-core/diagnostics';
import type { MayPass } from '@marwinto/client-core/sync';
import type { Child } from '@marwinto/desktop-host';
import type { CatalogScope, FirstSyncProgress } from '@marwinto/shared/bridge';
import { bridgeFailureMessage } from '@marwinto/shared/bridge';
import type {
  DiagnosticMessage,
  FailedRun,
  GiveWayMessage,
  GoOnRequest,
  ProgressMessage,
  RunAnswer,
  RunMessage,
  TransportFailure,
  TransportRequest,
} from '../../worker/messages.ts';
import { settledWithin } from '../settled-within.ts';
import { isTransportRequest } from './transport.ts';

const EXIT_LIMIT_MS = 3000;
const KILL_LIMIT_MS = 300;

/** The worker has ended, by itself or by somebody's hand, before it could answer a run. */
export class WorkerEndedError extends Error {
  override readonly name = 'WorkerEndedError';
  /** False if the run never reached the worker, and can be sent again. */
  readonly mayHaveBegun: boolean;

  constructor(mayHaveBegun: boolean, options?: ErrorOptions) {
    super('目录进程已退出', options);
    this.mayHaveBegun = mayHaveBegun;
  }
}

/** The services of the shell for a run that the worker is at. */
export interface RunService {
  /** Sends a request to the server. */
  readonly relay: (request: TransportRequest) => Promise<unknown>;
  /** Lets other runs be sent to the worker now. */
  readonly openRoad: (mayPass: MayPass) => void;
  /** Settles when the last of those runs is through. */
  readonly closeRoad: () => Promise<void>;
  readonly tellProgress: (progress: FirstSyncProgress) => void;
}

interface ActiveRun {
  readonly runId: number;
  readonly service: RunService;
  resolve(answer: RunAnswer): void;
  reject(error: Error): void;
}

type Answer = FailedRun & RunAnswer & { readonly kind?: unknown; readonly runId?: unknown };

/** The shell's end of one worker. It has one run at a time, and another beside it while that one gives way. */
export class WorkerProcess {
  readonly folder: string;
  readonly exited: Promise<void>;
  private readonly child: Child;
  /** The runs that haven't ended. The latest is at work. */
  private active: readonly ActiveRun[] = [];

  constructor(child: Child, folder: string) {
    this.folder = folder;
    this.child = child;
    child.onMessage((message) => this.receive(message));
    this.exited = new Promise((resolve) => {
      child.onExit((exitCode) => {
        resolve();
        if (this.active.length > 0) recordSessionDiagnostic('catalog.worker_failed', { exitCode });
        for (const run of this.active) this.endRun(run).reject(new WorkerEndedError(true));
      });
    });
  }

  /** Settles when the worker has answered, or is gone. Its requests to the server go through the relay. */
  run(message: RunMessage, service: RunService): Promise<RunAnswer> {
    return new Promise((resolve, reject) => {
      const run = { runId: message.runId, service, resolve, reject };
      this.active = [...this.active, run];
      try {
        this.child.postMessage(message);
      } catch (error) {
        this.endRun(run);
        throw new WorkerEndedError(false, { cause: error });
      }
    });
  }

  readAhead(scope: CatalogScope): void {
    this.child.postMessage({ kind: 'readAhead', scope });
  }

  /** Asks the worker to end, and ends it when it doesn't. */
  async shutDown(runId: number): Promise<void> {
    try {
      this.child.postMessage({ kind: 'shutdown', runId });
    } catch {
      this.kill();
      return;
    }
    if ((await settledWithin(this.exited, EXIT_LIMIT_MS)) !== 'late') return;
    this.kill();
    await settledWithin(this.exited, KILL_LIMIT_MS);
  }

  kill(): void {
    try {
      this.child.kill();
    } catch {
      // The worker has ended by itself.
    }
  }

  private endRun(run: ActiveRun): ActiveRun {
    this.active = this.active.filter((other) => other !== run);
    return run;
  }

  private receive(message: unknown): void {
    if (typeof message !== 'object' || message === null) return;
    const answer: Answer = message;
    if (answer.kind === 'diagnostic') {
      const { event, fields } = message as DiagnosticMessage;
      recordSessionDiagnostic(event, fields);
      return;
    }
    const run = this.active.find(({ runId }) => runId === answer.runId);
    if (isTransportRequest(message)) {
      // Work that a run has left behind may still ask for the server when the run has ended.
      const service = (run ?? this.active.at(-1))?.service;
      if (service) void this.answer(message.rpcId, () => service.relay(message));
      return;
    }
    if (!run) return;
    switch (answer.kind) {
      case 'progress':
        run.service.tellProgress((message as ProgressMessage).progress);
        break;
      case 'giveWay':
        run.service.openRoad((message as GiveWayMessage).mayPass);
        break;
      case 'goOn':
        void this.answer((message as GoOnRequest).rpcId, run.service.closeRoad);
        break;
      case 'complete':
        this.endRun(run).resolve(answer);
        break;
      case 'failed':
        this.endRun(run).reject(errorOf(answer));
    }
  }

  private async answer(rpcId: number, work: () => Promise<unknown>): Promise<void> {
    try {
      this.child.postMessage({ rpcId, page: await work() });
    } catch (error) {
      try {
        this.child.postMessage({ rpcId, error: describe(error) });
      } catch {
        // The worker is gone, and its run has failed with it.
      }
    }
  }
}

function errorOf({ message, status, code, category, migrationDiagnostic }: FailedRun): Error {
  return Object.assign(new Error(message || '目录读取失败'), { status, code, category, migrationDiagnostic });
}

function describe(error: unknown): TransportFailure {
  const { status, code, category }: TransportFailure = Object(error);
  return { status, code, category, message: bridgeFailureMessage(error) };
}
