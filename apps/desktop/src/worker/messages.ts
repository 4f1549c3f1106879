import type { MayPass } from '@marwinto/client-core/sync';
import type { CatalogAction, CatalogScope, FirstSyncProgress } from '@marwinto/shared/bridge';

export type { CatalogAction, CatalogScope };

/** In the folder of a catalog that has replaced another one: the name of the other's folder, beside this one. */
export const PREVIOUS_GENERATION_FILE = 'previous-generation';

export interface RunMessage {
  readonly kind: 'run';
  readonly runId: number;
  readonly scope: CatalogScope;
  /** The text of the quick search, if any. */
  readonly keyword: string;
  readonly action?: CatalogAction | undefined;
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

/** The outcome of a run: the receipt of one operation, or the whole view of the catalog. */
export type RunAnswer = { readonly receipt?: unknown } | { readonly catalog: unknown };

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
export interface TransportRequest {
  readonly kind: TransportMethod;
  readonly rpcId: number;
  readonly runId: number | null;
  readonly payload: unknown;
  readonly shopId?: string | undefined;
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

export interface CommandOptions {
  readonly signal?: AbortSignal | undefined;
  readonly shopId?: string | undefined;
  readonly idempotencyKey?: string | undefined;
}

/** The road to the server, in the worker by way of the shell. */
export interface SyncTransport {
  pull(request: unknown, signal?: AbortSignal): Promise<unknown>;
  push(request: unknown, signal?: AbortSignal, shopId?: string): Promise<unknown>;
  v2Command(name: string, input: unknown, options?: CommandOptions): Promise<unknown>;
  conflictArchive(message: unknown, signal?: AbortSignal): Promise<unknown>;
  /** Nothing is sent: the user hears of it. */
  readonly tellProgress?: (progress: FirstSyncProgress) => void;
}
