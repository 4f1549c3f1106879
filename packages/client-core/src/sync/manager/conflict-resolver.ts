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

/** The ways in which a synchronisation has its conflicts settled. */
export interface ConflictResolver {
  /** Finds pulled rows that conflict with rows that wait to be pushed. */
  detectPullConflicts(changes: PulledChanges): MaybePromise<readonly SyncConflict[]>;
  /** Returns when a pull may go on. After a push it always throws, mostly to have everything tried again. */
  handleConflicts(conflicts: readonly SyncConflict[], phase: ConflictPhase): Promise<void>;

  /** Merges the pulled and the local heads of one product. Changes the set in place. */
  reconcileProductLwwPullChanges(
    database: Database,
    changes: PulledChanges,
    fullBackfillTables: readonly string[],
  ): MaybePromise<unknown>;
  /** Merges the heads of one product that the pages of a first pull may have left. */
  dedupeLocalProductHeads(
    database: Database,
  ): MaybePromise<{ readonly duplicateHeads: object; readonly rewiredReferences: number }>;

  /** Restores a deleted product when a shop has stock of it again. */
  followPulledStock(database: Database, changes: PulledChanges | undefined): MaybePromise<void>;
  /** Throws when an allocation could not be moved to the document that it belongs to now. */
  rebaseOrphanSettlementLedgerRows(database: Database): MaybePromise<unknown>;
  /** Takes allocations out of the set whose document the server doesn't know. */
  excludeOrphanSettlementLedgerRows(database: Database, changes: ChangeSet): MaybePromise<void>;
  /** Tells the user of allocations that no push can take, before an empty database replaces this one. */
  tellOfStrandedAllocations(database: Database, archiveId: string | undefined): void;

  readonly convergeDuplicateTerminalCancelReplays: ReplayConverger;
  readonly convergeDuplicateSettlementAllocationReplays: ReplayConverger;
  readonly convergeUnanchoredSettlementAllocationReplays: ReplayConverger;
}
