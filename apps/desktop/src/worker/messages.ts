import type { DiagnosticFields } from '@marwinto/client-core/diagnostics';
import type { MayPass, SyncTransport as SyncRoad } from '@marwinto/client-core/sync';
import type { V2Executor } from '@marwinto/client-core/trading';
import type { CatalogAction, CatalogScope, FirstSyncProgress, TillState } from '@marwinto/shared/bridge';

export type { CatalogAction, CatalogScope };

/** Matches the name of a catalog's folder. Replaced catalogs lie beside it. */
export const GENERATION_NAME = /^(initial|[a-f0-9-]{36})$/;
/** A file in the folder of a catalog that has replaced another one. It holds the name of the other's folder. */
export const PREVIOUS_GENERATION_FILE = 'previous-generation';
/**
 * The same for catalogs that could no longer be read as a database, a name on each line. What waits in them for the
 * server is still to be saved.
 */
export const DAMAGED_GENERATION_FILE = 'damaged-generation';
/** The damaged-generation file gets this name once saved, until the server has it: this catalog may be damaged too. */
export const SAVED_GENERATION_FILE = 'saved-generation';
/** Marks the folder of a damaged catalog, which is never removed. */
export const KEPT_FILE = 'damaged';

/** The error code of a run that has met a damaged file. */
export const CATALOG_DAMAGED = 'CATALOG_DAMAGED';

/** The argument that starts a worker which only reads, beside the one that writes. */
export const LONG_READS = 'long-reads';
/** The error code with which the reading worker leaves a run to the writing one. */
export const LEFT_TO_THE_TILL = 'LEFT_TO_THE_TILL';

export interface RunMessage {
  readonly kind: 'run';
  readonly runId: number;
  readonly scope: CatalogScope;
  readonly action: CatalogAction;
}

/** Asks the worker to read ahead. It has no answer. */
export interface ReadAheadMessage {
  readonly kind: 'readAhead';
  readonly scope: CatalogScope;
}

export interface ShutdownMessage {
  readonly kind: 'shutdown';
  readonly runId: number;
}

export interface RunAnswer {
  readonly answer?: unknown;
  /** The state of the till after a write. */
  readonly till?: TillState;
}

export interface FailedRun extends TransportFailure {
  readonly migrationDiagnostic?: unknown;
}

/** Tells that the run waits for something. Until its request to go on is answered, the shell may send other runs. */
export interface GiveWayMessage {
  readonly kind: 'giveWay';
  readonly runId: number;
  readonly mayPass: MayPass;
}

export interface GoOnRequest {
  readonly kind: 'goOn';
  readonly rpcId: number;
  readonly runId: number | null;
}

export interface ProgressMessage {
  readonly kind: 'progress';
  readonly runId: number | null;
  readonly progress: FirstSyncProgress;
}

/** Reports a failure, without data of the shop. */
export interface DiagnosticMessage {
  readonly kind: 'diagnostic';
  readonly event: string;
  readonly fields: DiagnosticFields;
}

export type WorkerMessage =
  | ProgressMessage
  | GiveWayMessage
  | GoOnRequest
  | ({ readonly kind: 'complete'; readonly runId: number } & RunAnswer)
  | ({ readonly kind: 'failed'; readonly runId: number } & FailedRun)
  | { readonly kind: 'shutdown_ok'; readonly runId: number };

export const TRANSPORT_METHODS = ['pull', 'push', 'v2Command', 'conflictArchive'] as const;
export type TransportMethod = (typeof TRANSPORT_METHODS)[number];

/** The work that the shell does for the worker, which has no network. */
export type ServerWork =
  | { readonly kind: 'pull'; readonly payload: Parameters<SyncTransport['pull']>[0] }
  | { readonly kind: 'push'; readonly payload: Parameters<SyncTransport['push']>[0] }
  | { readonly kind: 'conflictArchive'; readonly payload: Parameters<SyncTransport['conflictArchive']>[0] }
  | { readonly kind: 'v2Command'; readonly payload: ServerCommand; readonly shopId?: string | undefined };

export type TransportRequest = ServerWork & { readonly rpcId: number; readonly runId: number | null };

export interface ServerCommand {
  readonly name: CommandName;
  readonly input: unknown;
  readonly idempotencyKey?: string | undefined;
}

export type TransportReply =
  | { readonly rpcId: number; readonly page: unknown }
  | { readonly rpcId: number; readonly error: TransportFailure };

export interface TransportFailure {
  readonly status?: number | undefined;
  readonly code?: string | undefined;
  /** Tells a refusal by the business rules from a server in trouble, whatever the status. */
  readonly category?: string | undefined;
  readonly message?: string | undefined;
}

type CommandName = Parameters<V2Executor>[0];

export interface CommandOptions {
  readonly signal?: AbortSignal | undefined;
  readonly shopId?: string | undefined;
  readonly idempotencyKey?: string | undefined;
}

/** The requests to the server. In the worker they go by way of the shell. */
export interface SyncTransport extends Required<SyncRoad> {
  v2Command(name: CommandName, input: unknown, options?: CommandOptions): Promise<unknown>;
  /** Tells the user how far the first synchronisation is. It sends nothing to the server. */
  readonly tellProgress?: (progress: FirstSyncProgress) => void;
}
