/*
 * Plans how the local versions of an event chain are brought back in line after the server refused
 * some or all of them. Rows are first split into a refused tail and demoted predecessors, then
 * `buildConvergenceEntries` gives each a fate, and the newest candidate is elected head. The fates
 * are written into a mutation plan, which is returned for the caller to carry out. A full discard
 * and a partial rollback differ in how they split the rows and in the strategy they pass, and then
 * share `planDesEventChainConvergence`.
 */
import type { Model } from '@marwinto/object-store';
import {
  type DbMutationPlan,
  type DbMutationPlanDraft,
  emptyDbMutationPlan,
  mergeDbMutationPlans,
} from '../mutation-plan/index.ts';
import {
  buildConvergenceEntries,
  type DesChainSplit,
  type DesConvergenceEntry,
  type DesConvergenceStrategy,
} from './fates.ts';
import {
  classifyDesRow,
  type DesChainKeyField,
  isDemotedPredecessor,
  pushSyncStatusRestore,
  readDesChainKey,
  readRawSyncStatus,
  recordSequence,
} from './rows.ts';

/** How versions that the server knows are restored when the ones after them are refused. */
export type DemotedStrategy = 'promoteToLatest' | 'restoreAsHistorical';

export function toConvergenceStrategy(strategy: DemotedStrategy): DesConvergenceStrategy {
  return strategy === 'promoteToLatest' ? 'promoteHead' : 'restoreHistorical';
}

/** Decides every version of one chain. Nothing is planned when one of them makes no sense. */
export function planDesEventChainConvergence(
  split: DesChainSplit,
  context: string,
  prefix: string,
  strategy: DesConvergenceStrategy,
): DbMutationPlan {
  const entries = buildConvergenceEntries(split, strategy, context, prefix);
  // Only candidates can become head. If there are none, the head stays undefined and the other
  // fates are still applied.
  const candidates = entries.filter(({ fate }) => fate === 'candidate').map(({ record }) => record);
  const plan = emptyDbMutationPlan();
  applyDesSurvivorConvergence(plan, entries, electDesHead(candidates), prefix);
  return plan;
}

/**
 * Gives undefined for an empty list. Sequences 4, 5 and 5 with ids a, c and b elect c, in whatever
 * order the rows come.
 */
export function electDesHead(candidates: readonly Model[]): Model | undefined {
  return candidates.reduce<Model | undefined>(
    (head, row) => (head && !isNewer(row, head) ? head : row),
    undefined,
  );
}

/**
 * Equal sequences are decided by the greater id, so that the choice doesn't depend on the order of
 * the rows.
 */
function isNewer(one: Model, other: Model): boolean {
  const difference = recordSequence(one) - recordSequence(other);
  return difference === 0 ? one.id > other.id : difference > 0;
}

export function applyDesSurvivorConvergence(
  plan: DbMutationPlanDraft,
  entries: readonly DesConvergenceEntry[],
  head: Model | undefined,
  prefix: string,
): void {
  for (const { record, fate } of entries) {
    if (fate === 'destroy') plan.destroyRecords.push(record);
    else if (fate === 'forcedHistorical') pushSyncStatusRestore(plan, record, false);
    else if (fate === 'candidate') {
      // The head is recognised by identity, so it must be the very object that is in the entries.
      applyCandidateFate(plan, record, readRawSyncStatus(record), record === head, prefix);
    }
  }
}

/**
 * An updated version is restored whether or not it is head, with `isHead` passed on. A created one
 * survives only as head and is otherwise destroyed. Any other status throws, which abandons the
 * whole plan.
 */
export function applyCandidateFate(
  plan: DbMutationPlanDraft,
  record: Model,
  status: string,
  isHead: boolean,
  prefix: string,
): void {
  if (status === 'updated') pushSyncStatusRestore(plan, record, isHead);
  else if (status !== 'created') {
    throw new Error(`${prefix} unexpected ${status} candidate ${record.id}`);
  } else if (!isHead) plan.destroyRecords.push(record);
  else {
    // The server doesn't have this version yet, so it still waits to be pushed.
    plan.fieldUpdates ??= [];
    plan.fieldUpdates.push({ record, assignments: { isLatest: true } });
  }
}

/**
 * Both kinds of tail are gathered in a set and filtered from `rows`, which keeps the order of the
 * input. Rows of other classes end up in neither list and so are not planned.
 */
export function partitionRecordsForServerWinsDiscard(rows: readonly Model[]): DesChainSplit {
  const byRole = Map.groupBy(rows, classifyDesRow);
  const tail = new Set([
    ...(byRole.get('rejectedTail') ?? []),
    ...(byRole.get('updatedLatestAnomaly') ?? []),
  ]);
  return {
    rejectedTailRows: rows.filter((row) => tail.has(row)),
    demotedPredecessorRows: byRole.get('demotedPredecessor') ?? [],
  };
}

/** Undoes everything that was done here to one chain. */
export function planServerWinsDiscardRows(
  rows: readonly Model[],
  context: string,
  prefix: string,
): DbMutationPlan {
  const split = partitionRecordsForServerWinsDiscard(rows);
  return planDesEventChainConvergence(split, context, prefix, 'serverWinsDiscard');
}

/** Undoes everything that was done here to the chains of the given rows. */
export function planServerWinsDiscardRowsByDesChainKey(
  rows: readonly Model[],
  field: DesChainKeyField,
  context: string,
  prefix = '[OrderAggregate]',
): DbMutationPlan {
  // Each chain elects its own head, so rows of different chains must not be planned together. The
  // key is added to the context to tell the chains apart, and an error in one chain leaves no plan
  // for the others either.
  const chains = Map.groupBy(rows, (row) => readDesChainKey(row, field));
  const plans = Array.from(chains, ([key, chain]) =>
    planServerWinsDiscardRows(chain, `${context}:${key}`, prefix),
  );
  return mergeDbMutationPlans(...plans);
}

/** Splits the rows of a chain of which only some versions were refused. */
export function partitionPartialIntentRows(
  rows: readonly Model[],
  isTail: (row: Model) => boolean,
): DesChainSplit {
  // Synced rows are left out. A demoted predecessor never counts as tail, even if `isTail` accepts
  // it, and a changed row that is neither is left out too.
  const changed = rows.filter((row) => readRawSyncStatus(row) !== 'synced');
  return {
    rejectedTailRows: changed.filter((row) => !isDemotedPredecessor(row) && isTail(row)),
    demotedPredecessorRows: changed.filter(isDemotedPredecessor),
  };
}

/**
 * Takes rows that are already split. Unless told otherwise, it uses `promoteHead`, to which
 * `promoteToLatest` translates.
 */
export function mergePartialIntentRollbackPartitions(
  rejectedTailRows: readonly Model[],
  demotedPredecessorRows: readonly Model[],
  context: string,
  prefix: string,
  demotedStrategy: DemotedStrategy = 'promoteToLatest',
): DbMutationPlan {
  const strategy = toConvergenceStrategy(demotedStrategy);
  return planDesEventChainConvergence(
    { rejectedTailRows, demotedPredecessorRows },
    context,
    prefix,
    strategy,
  );
}
