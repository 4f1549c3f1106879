/*
 * Chooses how a conflict intent is to be settled, without touching the database. The checks run
 * from special to general: missing keys, order number collisions, refused mutations, mixed order
 * conflicts, and last a table by kind. The first match wins, so moving a check changes the result
 * for intents that fit several. Each decision names the action to run, with a reason and a
 * clean-up step that travel along for the audit.
 */
import { resolveRejectedUpdateRecoveryStrategy } from '@marwinto/shared/sync';
import { isDocumentEventSourcedTable } from '@marwinto/shared/tables';
import type { PendingIntent } from '../intents/index.ts';
import {
  findMoneyWithTakenBillNo,
  firstRejectedUpdateConflict,
  hasAmbiguousCreateCollision,
  hasOrderCreateCollision,
  isRejectedMutationIntent,
  readRejectedOperation,
  requiresCompositeOrderResolution,
} from './intent-facts.ts';

/**
 * Each name needs a matching entry in the ACTIONS table of the executor, which is typed by this
 * union.
 */
export type IntentAction =
  | 'cleanupFatalIntent'
  | 'lwwMerge'
  | 'productResolve'
  | 'linkedSettlementRebase'
  | 'terminalCancelAccept'
  | 'compositeOrderResolution'
  | 'orderRenumber'
  | 'moneyRenumber'
  | 'orderAcceptServer'
  | 'restoreRejectedDelete'
  | 'discardRejectedCreate'
  | 'restoreRejectedUpdate'
  | 'rollbackRejectedProductUpdate';

/**
 * executeIntentAction does not branch on this value; it passes it on in the audit and the
 * diagnostic.
 */
export type CleanupRung = 'L2' | 'L3' | 'L4';

export interface IntentDecision {
  /** The fate of the work that was done here. */
  readonly fate:
    | 'fatalCleanup'
    | 'acceptServer'
    | 'transformAndReplay'
    | 'linkedSettlementRebase'
    | 'idempotentAccept';
  readonly action: IntentAction;
  readonly reason: string;
  /** The earliest step of a clean-up at which the work may be given up. */
  readonly earliestCleanupRung: CleanupRung;
}

const decision = (
  fate: IntentDecision['fate'],
  action: IntentAction,
  reason: string,
  earliestCleanupRung: CleanupRung,
): IntentDecision => ({ fate, action, reason, earliestCleanupRung });

/** The first rule that applies decides. */
const ORDER_DECISION_RULES: readonly {
  readonly applies: (intent: PendingIntent) => boolean;
  readonly decision: IntentDecision;
}[] = [
  {
    applies: hasAmbiguousCreateCollision,
    decision: decision(
      'transformAndReplay',
      'orderRenumber',
      'ambiguous_local_create_collision_try_renumber',
      'L2',
    ),
  },
  {
    applies: hasOrderCreateCollision,
    decision: decision(
      'transformAndReplay',
      'orderRenumber',
      'preserve_offline_order_create_by_renumbering',
      'L3',
    ),
  },
];

/**
 * The last resort, for intents that no earlier check has claimed. Being a Record over the kinds,
 * it has to gain an entry when a kind is added, so the look-up needs no fallback.
 */
const DECISION_BY_KIND: Readonly<Record<PendingIntent['kind'], IntentDecision>> = {
  lww: decision('transformAndReplay', 'lwwMerge', 'canonicalize_lww_duplicate', 'L3'),
  product: decision(
    'transformAndReplay',
    'productResolve',
    'canonicalize_product_or_accept_server_chain',
    'L3',
  ),
  linkedSettlement: decision(
    'linkedSettlementRebase',
    'linkedSettlementRebase',
    'linked_settlement_rollback_then_ledger_rebase_on_pulled_head',
    'L3',
  ),
  terminalCancel: decision(
    'idempotentAccept',
    'terminalCancelAccept',
    'both_sides_reached_terminal_cancel_state',
    'L3',
  ),
  order: decision('acceptServer', 'orderAcceptServer', 'stale_order_intent_server_wins', 'L2'),
};

export function decideIntent(intent: PendingIntent): IntentDecision {
  // Comes before everything else because outcomes name what was settled by these keys. Even an
  // order that could be renumbered goes to clean-up when it has none.
  if (intent.conflictKeys.length === 0) {
    return decision('fatalCleanup', 'cleanupFatalIntent', 'missing_conflict_keys', 'L2');
  }
  // Other conflicts of the document may be about the server's one with the same number, so these rules come first.
  const rule = ORDER_DECISION_RULES.find(({ applies }) => applies(intent));
  // An intent with both a create collision and a refused create therefore gets a new number; its
  // create is not discarded.
  if (rule) return rule.decision;
  if (isRejectedMutationIntent(intent)) return decideRejectedMutation(intent);
  // Refused mutations have been sent off above, so an intent that holds one does not reach the
  // composite steps even if it mixes several kinds.
  if (requiresCompositeOrderResolution(intent)) {
    return decision(
      'transformAndReplay',
      'compositeOrderResolution',
      'multi_kind_order_aggregate_fixed_pipeline',
      'L3',
    );
  }
  return DECISION_BY_KIND[intent.kind];
}

function decideRejectedMutation(intent: PendingIntent): IntentDecision {
  switch (readRejectedOperation(intent)) {
    case 'delete':
      return decision('acceptServer', 'restoreRejectedDelete', 'rejected_delete_restore_tombstone', 'L4');
    case 'create':
      // A taken bill number is the one refused create that is kept here: the money row gets a new
      // number, while other creates go to discardRejectedCreate.
      if (findMoneyWithTakenBillNo(intent)) {
        return decision('transformAndReplay', 'moneyRenumber', 'preserve_money_by_renumbering', 'L3');
      }
      return decision(
        'fatalCleanup',
        'discardRejectedCreate',
        'rejected_create_discard_local_mutation',
        'L2',
      );
    case 'update':
      return decideRejectedUpdate(intent);
    default:
      // No operation could be read. The update path is used, which cleans up order intents and,
      // for the rest, throws if it finds no refused update.
      return decision('fatalCleanup', 'restoreRejectedUpdate', 'rejected_mutation_missing_operation', 'L2');
  }
}

function decideRejectedUpdate(intent: PendingIntent): IntentDecision {
  const conflict = firstRejectedUpdateConflict(intent);
  // Tested first because the two actions need different things: restoring an update outside order
  // intents throws without a server record, while the product rollback makes no such demand. No
  // conflict or no strategy falls through to the restore.
  if (conflict && resolveRejectedUpdateRecoveryStrategy(conflict)?.kind === 'productRollbackOnly') {
    return decision(
      'acceptServer',
      'rollbackRejectedProductUpdate',
      'rejected_product_update_rollback_only',
      'L2',
    );
  }
  return decision(
    'fatalCleanup',
    'restoreRejectedUpdate',
    'rejected_update_restore_server_snapshot',
    rejectedUpdateEarliestCleanupRung(intent),
  );
}

/**
 * Finds how early the work may be given up: L2 for a document row or when a server copy is at hand
 * for a snapshot restore, otherwise L3.
 */
function rejectedUpdateEarliestCleanupRung(intent: PendingIntent): CleanupRung {
  const conflict = firstRejectedUpdateConflict(intent);
  if (!conflict) return 'L3';
  const strategy = resolveRejectedUpdateRecoveryStrategy(conflict)?.kind;
  if (strategy === 'productRollbackOnly') return 'L2';
  // All three must hold. An order conflict whose entity key is missing or empty does not count as
  // one of a document and is judged by its strategy below.
  const isOfDocument =
    conflict.entityType === 'order' &&
    !!conflict.entityKey?.value &&
    isDocumentEventSourcedTable(conflict.table);
  if (isOfDocument) return 'L2';
  // Both halves count: lwwSnapshotRestore with a server record gives L2, while the same strategy
  // without one gives L3, as does any other strategy that gets this far.
  return strategy === 'lwwSnapshotRestore' && conflict.serverRecord ? 'L2' : 'L3';
}
