import type { DiagnosticFields } from '@marwinto/client-core/diagnostics';
import type { MayPass, SyncTransport as SyncRoad } from '@marwinto/client-core/sync';
import type { V2Executor } from '@marwinto/client-core/trading';
import type { CatalogAction, CatalogScope, FirstSyncProgress, TillState } from '@marwinto/shared/bridge';

export type { CatalogAction, CatalogScope };

/** The name of a catalog's folder, beside those that it has replaced. */
export const GENERATION_NAME = /^(initial|[a-f0-9-]{36})$/;
/** In the folder of a catalog that has replaced another one: the name of the other's folder, beside this one. */
export const PREVIOUS_GENERATION_FILE = 'previous-generation';
/**
 * The same where the other catalog can no longer be read as a database, and with those that it had replaced for the same
 * reason, a line each. What waits in them is still to be saved.
 */
export const DAMAGED_GENERATION_FILE = 'damaged-generation';
/** Becomes of that file once it is saved, until the server has it: this catalog may be damaged too. */
export const SAVED_GENERATION_FILE = 'saved-generation';
/** In the folder of a damaged catalog. Nothing of it is ever removed. */
export const KEPT_FILE = 'damaged';

/** The code of a run that has met a damaged file. */
export const CATALOG_DAMAGED = 'CATALOG_DAMAGED';

/** The argument of a worker that only reads, beside the one that writes. */
export const LONG_READS = 'long-reads';
/** The code with which it leaves a run to the other one. */
export const LEFT_TO_THE_TILL = 'LEFT_TO_THE_TILL';

export interface RunMessage {
  readonly kind: 'run';
  readonly runId: number;
  readonly scope: CatalogScope;
  readonly action: CatalogAction;
}

/** Nobody waits for an answer. */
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
  /** How the till stands after a write. */
  readonly till?: TillState;
}

export interface FailedRun extends TransportFailure {
  readonly migrationDiagnostic?: unknown;
}

/** The run waits for something: until its request to go on is answered, the shell may send others. */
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

/** Something went wrong, told without data of the shop. */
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

/** Work that the worker can't do without the network. */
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
  /** Tells a refusal of the business from a server in trouble, whatever the status. */
  readonly category?: string | undefined;
  readonly message?: string | undefined;
}

type CommandName = Parameters<V2Executor>[0];

export interface CommandOptions {
  readonly signal?: AbortSignal | undefined;
  readonly shopId?: string | undefined;
  readonly idempotencyKey?: string | undefined;
}

/** The road to the server, in the worker by way of the shell. */
export interface SyncTransport extends Required<SyncRoad> {
  v2Command(name: CommandName, input: unknown, options?: CommandOptions): Promise<unknown>;
  /** Nothing is sent: the user hears of it. */
  readonly tellProgress?: (progress: FirstSyncProgress) => void;
}
