import type {
  ActionAnswer,
  ActionFields,
  CatalogAction,
  CatalogActionKind,
  CatalogView,
  FirstSyncProgress,
} from '@marwinto/shared/bridge';
import type { SyncTransport } from '../../worker/messages.ts';
import { ACTION_EFFECTS, type CatalogReader, untilAborted, WorkerEndedError } from '../catalog-host/index.ts';
import type { CatalogRuns, RunPurpose } from '../catalog-scope/index.ts';
import type { DesktopSession } from '../session/index.ts';

/** Of the page's actions only these refuse to work without the server's word. */
const ONLINE_ONLY: ReadonlySet<CatalogActionKind> = new Set([
  'void',
  'return',
  'exchange',
  'collect',
  'voidReceipt',
]);

const WORKER_ENDED = '程序刚才中断，现已恢复。请先核对这一步是否已经完成，再继续操作';

interface RunOptions {
  /** After so long the server's requests of the run fail, and it goes on without them. */
  readonly serverLimitMs?: number;
}

export interface CatalogClientParts {
  readonly session: Pick<DesktopSession, 'guard' | 'gate'>;
  readonly runs: CatalogRuns;
  readonly readCatalog: (...request: Parameters<CatalogReader>) => Promise<unknown>;
  /** The application's data directory. */
  readonly directory: string;
  /** A write was cut off, and what the server has booked of it may not be here. */
  readonly onCutOff?: () => void;
  readonly onFirstSyncProgress?: (progress: FirstSyncProgress) => void;
}

/** Sends the worker's actions, each with its fields and its answer, in the name of the signed-in user. */
export class CatalogClient {
  private readonly parts: CatalogClientParts;
  private diagnostic: unknown;

  constructor(parts: CatalogClientParts) {
    this.parts = parts;
  }

  /** What the last migration that failed has left to say. */
  get migrationDiagnostic(): unknown {
    return this.diagnostic;
  }

  /** The view of the counter, with what the keyword finds. */
  async view(keyword = ''): Promise<CatalogView> {
    const view = await this.request('read', keyword, undefined);
    this.parts.session.gate.clearPending();
    return view as CatalogView;
  }

  /** Fields that are only known once the login has been checked come from a function. */
  async run<Kind extends CatalogActionKind>(
    kind: Kind,
    fields: ActionFields<Kind> | (() => ActionFields<Kind>),
    options?: RunOptions,
  ): Promise<ActionAnswer<Kind>> {
    // The next customer's first scan waits for "next", which writes nothing that leaves this device.
    const purpose = kind === 'next' || ACTION_EFFECTS[kind] === 'read' ? 'read' : 'write';
    const answer = await this.request(purpose, '', { kind, fields }, options);
    if (kind === 'sync' || kind === 'upload') this.parts.session.gate.clearPending();
    return answer as ActionAnswer<Kind>;
  }

  /** A synchronisation in the background, which makes way for the page. */
  async synchronise(): Promise<void> {
    await this.request('sync', '', { kind: 'sync', fields: {} });
    this.parts.session.gate.clearPending();
  }

  private async request(
    purpose: RunPurpose,
    keyword: string,
    action: { readonly kind: CatalogActionKind; readonly fields: unknown } | undefined,
    { serverLimitMs }: RunOptions = {},
  ): Promise<unknown> {
    const { runs, readCatalog, directory, session, onFirstSyncProgress: tellProgress } = this.parts;
    // Nobody waits any more for what another user wanted to see.
    const { controller, cleanup } = session.guard.createLinkedAbortController();
    const signal = purpose === 'read' ? controller.signal : undefined;
    const limit = new AbortController();
    const timer = serverLimitMs === undefined ? undefined : setTimeout(() => limit.abort(), serverLimitMs);
    try {
      return await runs.catalog(
        (scope, sync) =>
          readCatalog(
            directory,
            scope,
            keyword,
            { ...(timer ? endedBy(limit.signal, sync) : sync), ...(tellProgress && { tellProgress }) },
            signal,
            action && toMessage(action.kind, action.fields),
          ),
        // A synchronisation that can't succeed would only keep the page waiting.
        purpose === 'sync' || (action !== undefined && ONLINE_ONLY.has(action.kind)),
        purpose,
      );
    } catch (error) {
      if (error instanceof Error && 'migrationDiagnostic' in error && error.migrationDiagnostic) {
        this.diagnostic = error.migrationDiagnostic;
      }
      if (!(error instanceof WorkerEndedError)) throw error;
      if (purpose === 'write') this.parts.onCutOff?.();
      throw new Error(WORKER_ENDED, { cause: error });
    } finally {
      clearTimeout(timer);
      cleanup();
    }
  }
}

/** The kind comes last: no field of that name can choose another action. */
function toMessage(kind: CatalogActionKind, fields: unknown): CatalogAction {
  const values = typeof fields === 'function' ? fields() : fields;
  return { ...values, kind } as CatalogAction;
}

function endedBy(signal: AbortSignal, sync: SyncTransport): SyncTransport {
  return {
    pull: (...request) => untilAborted(signal, () => sync.pull(...request)),
    push: (...request) => untilAborted(signal, () => sync.push(...request)),
    v2Command: (...request) => untilAborted(signal, () => sync.v2Command(...request)),
    conflictArchive: (...request) => untilAborted(signal, () => sync.conflictArchive(...request)),
  };
}
