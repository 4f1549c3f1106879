/*
 * Gives up local changes that could not be synchronised, either given rows or all that wait. It
 * gathers the rows and the drafts that go with them, lets giveUpLocalWork ask for a plan made from
 * the rows as they then are, and destroys the drafts in a write of their own. The scoped entry
 * wraps this for conflict resolution: it turns a thrown error into an audit and names the next
 * step of the synchronisation.
 */
import { type Database, eq, type Model, or } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { Draft } from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';
import {
  type ConflictPhase,
  commitPreparedMutationBatch,
  runSyncMutationWrite,
  type SyncConflictRetryReason,
} from '../../sync/index.ts';
import { giveUpLocalWork } from '../give-up/index.ts';
import { planRefusalsThenUpsert } from '../products/identity-merge/index.ts';
import { buildPurgeMutationPlan } from './plan.ts';
import { orderKeysOfModel } from './scope.ts';

export type PurgeScope =
  | {
      readonly kind: 'records';
      readonly records: readonly Model[];
      /** The conflicts of the records, with what the server has said and sent. */
      readonly conflicts: readonly SyncConflict[];
    }
  /** Everything that waits to be pushed. */
  | { readonly kind: 'global' };

export interface PurgeResult {
  readonly purgedRecords: number;
  readonly clearedDrafts: number;
  /**
   * Set when the purge threw, but also when it went through and left some rows as they were. In
   * the second case purgedRecords can be above zero.
   */
  readonly purgeFailed?: true;
  readonly purgeError?: string;
  readonly unresolvedRecordIds?: readonly string[];
}

export interface PurgeAudit extends Omit<PurgeResult, 'unresolvedRecordIds'> {
  readonly reason: string;
  /**
   * The audit is handed on under the name globalPurge, yet it tells of a purge of given rows.
   */
  readonly scope: 'scoped';
}

/** The next step of a synchronisation after its conflicts. */
export type ConflictNextStep =
  { readonly kind: 'done' } | { readonly kind: 'retryFullSync'; readonly reason: SyncConflictRetryReason };

/** The type of the drafts that earlier versions wrote. */
const LINKED_SETTLEMENT_INTENT_DRAFT_TYPE = 'linked_settlement_intent';

const log = createLogger('PurgeAllUnsynced');

/** A pull goes on after a clean-up; after a push everything is tried again. */
export function scopedCleanupNextStep(phase: ConflictPhase): ConflictNextStep {
  return phase === 'pull' ? { kind: 'done' } : { kind: 'retryFullSync', reason: 'scopedCleanup' };
}

export interface ScopedPurge {
  readonly reason: string;
  readonly phase: ConflictPhase;
  readonly records: readonly Model[];
  readonly conflicts: readonly SyncConflict[];
  /** The reason, for the user to read. */
  readonly message?: string | undefined;
}

/** Gives up rows as the last resort. A failure is told in the result. */
export async function runScopedPurgeConvergence(
  database: Database,
  { reason, phase, records, conflicts, message }: ScopedPurge,
): Promise<{ readonly nextStep: ConflictNextStep; readonly globalPurge: PurgeAudit }> {
  // Settled before the attempt, because a failed purge leads to the same step as one that worked.
  const nextStep = scopedCleanupNextStep(phase);
  try {
    const result = await purgeUnsyncedLocalChanges(database, {
      scope: { kind: 'records', records, conflicts },
      reason,
      message,
    });
    // The ids stay out of the audit. How many rows were left can still be read in purgeError.
    const { unresolvedRecordIds, ...counts } = result;
    return { nextStep, globalPurge: { reason, ...counts, scope: 'scoped' } };
  } catch (error) {
    log.warn('[CONFLICT] Scoped purge convergence failed; continuing sync retry', { phase, reason, error });
    return { nextStep, globalPurge: failedPurgeAudit(reason, error) };
  }
}

export function failedPurgeAudit(reason: string, error: unknown): PurgeAudit {
  const purgeError = error instanceof Error ? error.message : String(error);
  return { reason, purgedRecords: 0, clearedDrafts: 0, purgeFailed: true, purgeError, scope: 'scoped' };
}

/** Gives up rows so that the next pull brings the server's in their place. */
export async function purgeUnsyncedLocalChanges(
  database: Database,
  {
    scope,
    reason = 'conflict_purge',
    message,
  }: { readonly scope: PurgeScope; readonly reason?: string; readonly message?: string | undefined },
): Promise<PurgeResult> {
  const pending = scope.kind === 'global' ? fetchPendingSyncRecordsForPurge(database) : scope.records;
  // A global purge also takes drafts whose conflict is pending. A scoped one takes just the
  // linked_settlement_intent drafts of the bills that its rows belong to.
  const drafts = scope.kind === 'global' ? fetchRetiredDrafts(database) : fetchDraftsOf(database, pending);
  // Filled by the callback below. It is assigned and not added to, so a callback that runs again
  // doesn't report a row twice.
  let unresolved: readonly Model[] = [];
  await giveUpLocalWork(database, { reason, message }, () => {
    // The rows were picked before giveUpLocalWork began, so they are read again here, where the
    // plan is made.
    const purge = buildPurgeMutationPlan(database, pending.flatMap(reread));
    unresolved = purge.unresolved;
    return scope.kind === 'records'
      ? planRefusalsThenUpsert(database, purge.plan, scope.conflicts)
      : purge.plan;
  });
  // Comes after the rows: if giving them up throws, the drafts are still there.
  if (drafts.length > 0) {
    await runSyncMutationWrite(database, () =>
      commitPreparedMutationBatch(
        database,
        drafts.map((draft) => draft.prepareDestroyPermanently()),
      ),
    );
  }
  // Counts the rows that were asked for, less the unresolved ones. With 5 asked for and 1
  // unresolved it is 4, and a sale that goes because one of its lines was asked for isn't added.
  const result = {
    purgedRecords: pending.length - unresolved.length,
    clearedDrafts: drafts.length,
    ...(unresolved.length > 0 && describeUnresolved(unresolved)),
  };
  log.warn('[CONFLICT] Purged unsynced local changes', { ...result, reason, scope: scope.kind });
  return result;
}

/** The rows as they are now: the counter goes on working. */
function reread({ collection, id }: Model): Model[] {
  // A row that is gone by now is dropped, as there is nothing left to plan for it.
  const row = collection.findRow(id);
  return row ? [collection.modelOf(row)] : [];
}

function describeUnresolved(unresolved: readonly Model[]) {
  const statuses = [...new Set(unresolved.map(({ raw }) => raw._status))].join(', ');
  return {
    purgeFailed: true,
    purgeError: `${unresolved.length} pending record(s) skipped: unsupported sync status (${statuses})`,
    unresolvedRecordIds: unresolved.map(({ id }) => id),
  } as const;
}

function fetchPendingSyncRecordsForPurge(database: Database): Model[] {
  // Drafts are left out because they are chosen by fetchRetiredDrafts and destroyed separately.
  return [...database.collections.values()]
    .filter(({ table }) => table.name !== Draft.table.name)
    .flatMap((collection) =>
      (['created', 'updated'] as const)
        .flatMap((status) => collection.sql.readByStatus(database.storage, status))
        .map((row) => collection.modelOf(row)),
    );
}

function fetchRetiredDrafts(database: Database): Model[] {
  return database
    .collection(Draft)
    .query(or(eq('conflict_status', 'pending'), eq('type', LINKED_SETTLEMENT_INTENT_DRAFT_TYPE)))
    .models();
}

function fetchDraftsOf(database: Database, records: readonly Model[]): Model[] {
  // Several versions and lines share a bill number. The set keeps a draft from being fetched, and
  // then destroyed, once for each of them.
  const billNos = new Set(records.flatMap(orderKeysOfModel).map(({ billNo }) => billNo));
  return [...billNos].flatMap((billNo) =>
    database
      .collection(Draft)
      .query(eq('type', LINKED_SETTLEMENT_INTENT_DRAFT_TYPE), eq('bill_no', billNo))
      .models(),
  );
}
