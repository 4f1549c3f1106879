import {
  type ActionAnswer,
  type ActionArguments,
  type ActionName,
  actionRow,
  type FirstSyncProgress,
  type TillState,
} from '@marwinto/shared/bridge';
import { CUT_OFF } from '@marwinto/shared/errors';
import type { SyncTransport } from '../../worker/messages.ts';
import {
  type CatalogReader,
  CatalogRenewedError,
  untilAborted,
  WorkerEndedError,
} from '../catalog-host/index.ts';
import type { CatalogRuns, RunPurpose } from '../catalog-scope/index.ts';
import type { DesktopSession } from '../session/index.ts';

interface RunOptions {
  /** After so long the server's requests of the run fail, and it goes on without them. */
  readonly serverLimitMs?: number;
}

export interface CatalogClientParts {
  readonly session: Pick<DesktopSession, 'guard' | 'gate'>;
  readonly runs: CatalogRuns;
  readonly readCatalog: (...request: Parameters<CatalogReader>) => ReturnType<CatalogReader>;
  /** The application's data directory. */
  readonly directory: string;
  /** Something was written, or cut off while it was: the server and the other tills are to know. */
  readonly onWritten?: () => void;
  readonly onTill?: (till: TillState) => void;
  readonly onFirstSyncProgress?: (progress: FirstSyncProgress) => void;
  /** The catalog was replaced, and the page still shows the old one's data. */
  readonly onRenewed?: () => void;
}

/** Sends the worker's actions, each with its arguments and its answer, in the name of the signed-in user. */
export class CatalogClient {
  private readonly parts: CatalogClientParts;
  private diagnostic: unknown;

  constructor(parts: CatalogClientParts) {
    this.parts = parts;
  }

  /** The details of the last migration that failed. */
  get migrationDiagnostic(): unknown {
    return this.diagnostic;
  }

  /** Arguments that are only known once the login has been checked come from a function. */
  async run<Name extends ActionName>(
    name: Name,
    args: ActionArguments<Name> | (() => ActionArguments<Name>),
    options?: RunOptions,
  ): Promise<ActionAnswer<Name>> {
    return (await this.request(name, args, options)) as ActionAnswer<Name>;
  }

  /** Passes a request of the page on to the worker. */
  pass(name: string, args: readonly unknown[]): Promise<unknown> {
    return this.request(name as ActionName, args);
  }

  private async request(
    name: ActionName,
    args: readonly unknown[] | (() => readonly unknown[]),
    { serverLimitMs }: RunOptions = {},
  ): Promise<unknown> {
    const { runs, readCatalog, directory, session, onFirstSyncProgress: tellProgress } = this.parts;
    const { needsServer, isSync } = actionRow(name);
    const purpose = purposeOf(name);
    const isRead = purpose === 'read' || purpose === 'leaving';
    // Reads are cancelled when the user changes, because nobody waits for their answers any more.
    const { controller, cleanup } = session.guard.createLinkedAbortController();
    const signal = isRead ? controller.signal : undefined;
    const limit = new AbortController();
    const timer = serverLimitMs === undefined ? undefined : setTimeout(() => limit.abort(), serverLimitMs);
    try {
      const { answer, till } = await runs.catalog(
        (scope, sync) =>
          readCatalog(
            directory,
            scope,
            { name, args: typeof args === 'function' ? args() : args },
            { ...(timer ? endedBy(limit.signal, sync) : sync), ...(tellProgress && { tellProgress }) },
            signal,
          ),
        // A synchronisation that can't succeed would only keep the page waiting.
        purpose === 'sync' || needsServer === true,
        purpose,
      );
      if (isSync) session.gate.clearPending();
      if (till) this.parts.onTill?.(till);
      return answer;
    } catch (error) {
      if (error instanceof Error && 'migrationDiagnostic' in error && error.migrationDiagnostic) {
        this.diagnostic = error.migrationDiagnostic;
      }
      if (error instanceof CatalogRenewedError) this.parts.onRenewed?.();
      if (error instanceof WorkerEndedError) throw new Error(CUT_OFF, { cause: error });
      throw error;
    } finally {
      clearTimeout(timer);
      cleanup();
      if (!isRead && !isSync) this.parts.onWritten?.();
    }
  }
}

function purposeOf(name: ActionName): RunPurpose {
  // A synchronisation runs in the background, and makes way for the page.
  if (name === 'sync') return 'sync';
  if (name === 'assertNoPendingChanges' || name === 'handIn') return 'leaving';
  const { writes, staysHere, passesSync } = actionRow(name);
  if (!writes || staysHere) return 'read';
  return passesSync ? 'sale' : 'write';
}

function endedBy(signal: AbortSignal, sync: SyncTransport): SyncTransport {
  return {
    pull: (...request) => untilAborted(signal, () => sync.pull(...request)),
    push: (...request) => untilAborted(signal, () => sync.push(...request)),
    v2Command: (...request) => untilAborted(signal, () => sync.v2Command(...request)),
    conflictArchive: (...request) => untilAborted(signal, () => sync.conflictArchive(...request)),
  };
}
