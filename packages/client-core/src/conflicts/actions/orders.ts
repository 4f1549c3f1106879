/*
 * Settles conflicts about orders, money and linked settlements, either with one resolver for the
 * whole intent or by sharing the conflicts among several. Resolvers that report ids are wrapped so
 * that each returns the conflicts it has settled, which lets callers compare these with what they
 * passed in. Whatever is left over or cannot be normalized is thrown as an ActionFailure. The
 * mixed case sorts all conflicts first and writes afterwards, in a fixed order of steps.
 */
import type { Database } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { findMoneyWithTakenBillNo, findOrderRenumberConflict } from '../decisions/index.ts';
import type { PendingIntent } from '../intents/index.ts';
import {
  discardLocalOrderConflict,
  isOrderDiscardCandidate,
  normalizeOrderDiscardCase,
  normalizeOrderRenumberCase,
  renumberOrderConflict,
} from '../orders/cases/index.ts';
import { renumberUnsyncedMoney } from '../orders/renumber/index.ts';
import {
  isDocumentTerminalCancelCandidate,
  normalizeDocumentTerminalCancelConflict,
  resolveDocumentTerminalCancelConflicts,
} from '../orders/terminal-cancel/index.ts';
import {
  detectLinkedSettlementConflictCase,
  LinkedSettlementAutoResolver,
} from '../settlements/linked/index.ts';
import { ActionFailure, assertFullIntentCoverage, filterHandledConflicts } from './handled.ts';

/**
 * Returns the very conflict objects it was given, not copies: assertFullIntentCoverage compares by
 * identity, so a rebuilt object would count as unhandled.
 */
type Resolve = (database: Database, conflicts: readonly SyncConflict[]) => Promise<SyncConflict[]>;

const resolveTerminalCancels: Resolve = async (database, conflicts) => {
  const { errors, handledConflictIds } = await resolveDocumentTerminalCancelConflicts(database, conflicts);
  return filterHandledConflicts(
    conflicts,
    { errors, handledIds: handledConflictIds },
    {
      reason: 'terminal_cancel_resolve_failed',
      message: 'terminal cancel resolver did not handle conflict',
    },
  );
};

const resolveLinkedSettlements: Resolve = async (database, conflicts) => {
  const resolver = new LinkedSettlementAutoResolver(database);
  const { errors, handledConflictIds } = await resolver.resolveAll(conflicts);
  return filterHandledConflicts(
    conflicts,
    { errors, handledIds: handledConflictIds },
    {
      reason: 'linked_settlement_resolve_failed',
      message: 'linked settlement resolver did not handle conflict',
    },
  );
};

/** Lets the server's version of each document stand. */
const discardOrderConflicts: Resolve = async (database, conflicts) => {
  for (const conflict of conflicts) {
    // Looked up right before its own discard, so the look-up runs after the discards of earlier
    // conflicts. A failure here stops the loop and leaves those in place.
    const found = normalizeOrderDiscardCase(database, conflict);
    if (!found) throw orderNotNormalized();
    await discardLocalOrderConflict(database, found);
  }
  // Getting this far means that each conflict was discarded, so the whole input is the answer. The
  // copy gives callers an array that they may change.
  return [...conflicts];
};

function orderNotNormalized(): ActionFailure {
  return new ActionFailure(
    'order_accept_server_normalize_failed',
    'order server-wins conflict could not be normalized',
  );
}

export async function acceptTerminalCancel(database: Database, { conflicts }: PendingIntent): Promise<void> {
  const handled = await resolveTerminalCancels(database, conflicts);
  assertFullIntentCoverage(conflicts, handled, 'terminal cancel resolver did not handle conflict: unhandled');
}

export async function rebaseLinkedSettlement(
  database: Database,
  { conflicts }: PendingIntent,
): Promise<void> {
  const handled = await resolveLinkedSettlements(database, conflicts);
  assertFullIntentCoverage(
    conflicts,
    handled,
    'linked settlement resolver did not handle conflict: unhandled',
  );
}

export async function acceptServerOrder(database: Database, { conflicts }: PendingIntent): Promise<void> {
  // One discard stands for the whole intent. No coverage check follows, so the other conflicts are
  // reported as handled along with this one.
  const candidate = conflicts.find(isOrderDiscardCandidate);
  if (!candidate) throw orderNotNormalized();
  await discardOrderConflicts(database, [candidate]);
}

export async function renumberOrder(database: Database, intent: PendingIntent): Promise<void> {
  const conflict = findOrderRenumberConflict(intent);
  // A conflict that is not found and one that cannot be normalized both leave this without a
  // value, and share the failure below.
  const found = conflict && normalizeOrderRenumberCase(database, conflict);
  if (!found) {
    throw new ActionFailure(
      'order_renumber_normalize_failed',
      'order renumber conflict could not be normalized',
    );
  }
  const { orderTable, billNo, tenantId } = found;
  await renumberOrderConflict(database, { orderTable, oldBillNo: billNo, tenantId });
}

export async function renumberMoney(database: Database, intent: PendingIntent): Promise<void> {
  // decideRejectedMutation chooses this action after the same search has found a row, so on that
  // path the test below merely narrows the type.
  const money = findMoneyWithTakenBillNo(intent);
  if (money) await renumberUnsyncedMoney(database, money.table, money.id);
}

/** The ways to settle a conflict, in the order in which they run. The first one that takes a conflict settles it. */
const COMPOSITE_STEPS: readonly {
  /**
   * Asked for all conflicts before any step writes, so the answers rest on the database as it was
   * at the start.
   */
  readonly takes: (database: Database, conflict: SyncConflict) => boolean;
  readonly resolve: Resolve;
}[] = [
  {
    takes: (database, conflict) =>
      isDocumentTerminalCancelCandidate(conflict) &&
      normalizeDocumentTerminalCancelConflict(database, conflict) !== null,
    resolve: resolveTerminalCancels,
  },
  {
    takes: (database, conflict) => detectLinkedSettlementConflictCase(database, conflict) !== null,
    resolve: resolveLinkedSettlements,
  },
  { takes: (_, conflict) => isOrderDiscardCandidate(conflict), resolve: discardOrderConflicts },
];

export async function executeCompositeOrderResolution(
  database: Database,
  { conflicts }: PendingIntent,
): Promise<void> {
  // The step object itself is the key, and find stops at the first match. A conflict that both the
  // first and the last step would take lands in the first bucket alone; one that no step takes
  // lands under undefined.
  const buckets = Map.groupBy(conflicts, (conflict) =>
    COMPOSITE_STEPS.find(({ takes }) => takes(database, conflict)),
  );
  // Checked before the first step runs, so a conflict without a step stops the work while none of
  // the others has been resolved.
  if (buckets.has(undefined)) {
    throw new ActionFailure(
      'composite_partition_incomplete',
      'composite order resolution could not partition conflicts',
    );
  }
  const handled: SyncConflict[] = [];
  // Walks the list of steps, not the map, whose order is that of the conflicts. If a discard comes
  // before a terminal cancel in the intent, the map would start with the discard, but this loop
  // still runs the cancel first.
  for (const step of COMPOSITE_STEPS) {
    const bucket = buckets.get(step);
    if (bucket) handled.push(...(await step.resolve(database, bucket)));
  }
  // A resolver that reports some ids but not all does not throw by itself. If it settles two of
  // three in its bucket, the later steps still run and the third is named here.
  assertFullIntentCoverage(conflicts, handled, 'composite order resolution left unhandled conflicts:');
}
