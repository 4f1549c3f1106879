import type { ChangeSet, Database } from '@marwinto/object-store';
import type { IdempotentReplay, SyncChangeSet, SyncConflict } from '@marwinto/shared/sync';
import type { PulledChanges, RejectedIds } from '../helpers/index.ts';

type MaybePromise<Value> = Value | Promise<Value>;

export type ConflictPhase = 'pull' | 'push';

export type ReplayConverger = (
  database: Database,
  replays: readonly IdempotentReplay[],
  requestChanges: SyncChangeSet,
) => MaybePromise<RejectedIds>;

/** What a synchronisation asks of those who settle its conflicts. */
export interface ConflictResolver {
  /** Finds pulled rows that can't stand beside what waits here to be pushed. */
  detectPullConflicts(changes: PulledChanges): MaybePromise<readonly SyncConflict[]>;
  /** Returns when a pull may go on. After a push it always throws, mostly to have everything tried again. */
  handleConflicts(conflicts: readonly SyncConflict[], phase: ConflictPhase): Promise<void>;

  /** Makes pulled and local heads of one product one. Changes the set in place. */
  reconcileProductLwwPullChanges(
    database: Database,
    changes: PulledChanges,
    fullBackfillTables: readonly string[],
  ): MaybePromise<unknown>;
  /** After a first pull, whose pages may have left two heads of one product. */
  dedupeLocalProductHeads(
    database: Database,
  ): MaybePromise<{ readonly duplicateHeads: object; readonly rewiredReferences: number }>;

  /** A deleted product is there again when a shop has some of it again. */
  followPulledStock(database: Database, changes: PulledChanges | undefined): MaybePromise<void>;
  /** Throws when an allocation could not be moved to the document that it belongs to now. */
  rebaseOrphanSettlementLedgerRows(database: Database): MaybePromise<unknown>;
  /** Takes allocations out of the set whose document the server doesn't know. */
  excludeOrphanSettlementLedgerRows(database: Database, changes: ChangeSet): MaybePromise<void>;

  readonly convergeDuplicateTerminalCancelReplays: ReplayConverger;
  readonly convergeDuplicateSettlementAllocationReplays: ReplayConverger;
  readonly convergeUnanchoredSettlementAllocationReplays: ReplayConverger;
}
