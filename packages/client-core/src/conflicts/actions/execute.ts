/*
 * Settles one pending conflict intent. A decision is made from the intent alone, its action name
 * is looked up in a table, and the function found there does the database work. Most actions
 * return nothing, which counts as success for the whole intent, while a clean-up hands back an
 * outcome that is passed on unchanged. What an action throws becomes a retryable failure with its
 * reason in the audit.
 */
import type { Database } from '@marwinto/object-store';
import { recordSessionDiagnostic } from '../../diagnostics/index.ts';
import type { ConflictPhase } from '../../sync/index.ts';
import { decideIntent, type IntentAction } from '../decisions/index.ts';
import {
  applyScopedServerWins,
  FATAL_SCOPED_SERVER_WINS,
  type IntentOutcome,
  messageOf,
} from '../escalation/index.ts';
import type { PendingIntent } from '../intents/index.ts';
import { ProductConflictAutoResolver } from '../products/plan/index.ts';
import { ActionFailure, assertFullIntentCoverage, filterHandledConflicts } from './handled.ts';
import { mergeLwwTwins } from './merge.ts';
import {
  acceptServerOrder,
  acceptTerminalCancel,
  executeCompositeOrderResolution,
  rebaseLinkedSettlement,
  renumberMoney,
  renumberOrder,
} from './orders.ts';
import {
  discardRejectedCreate,
  restoreRejectedDeleteMutation,
  restoreRejectedUpdateMutation,
  rollbackRejectedProductUpdateMutation,
} from './rejections.ts';

/** Settles the whole intent, or throws. A clean-up returns its own outcome. */
type Action = (
  database: Database,
  intent: PendingIntent,
  phase: ConflictPhase,
  // biome-ignore lint/suspicious/noConfusingVoidType: most actions have nothing to answer.
) => Promise<IntentOutcome | undefined | void>;

/**
 * The Record type ties this table to the IntentAction union: a name added there does not compile
 * until it has an entry here.
 */
const ACTIONS: Readonly<Record<IntentAction, Action>> = {
  // Wrapped because the third argument of applyScopedServerWins is not the phase, which a direct
  // reference would receive.
  cleanupFatalIntent: (database, intent) => applyScopedServerWins(database, intent, FATAL_SCOPED_SERVER_WINS),
  lwwMerge: mergeLwwTwins,
  productResolve: resolveProduct,
  linkedSettlementRebase: rebaseLinkedSettlement,
  terminalCancelAccept: acceptTerminalCancel,
  compositeOrderResolution: executeCompositeOrderResolution,
  orderRenumber: renumberOrder,
  moneyRenumber: renumberMoney,
  orderAcceptServer: acceptServerOrder,
  restoreRejectedDelete: restoreRejectedDeleteMutation,
  discardRejectedCreate,
  restoreRejectedUpdate: restoreRejectedUpdateMutation,
  rollbackRejectedProductUpdate: rollbackRejectedProductUpdateMutation,
};

/** Decides how to settle an intent, and does so. A failure is returned as an outcome, never thrown. */
export async function executeIntentAction(
  database: Database,
  intent: PendingIntent,
  phase: ConflictPhase = 'push',
): Promise<IntentOutcome> {
  const { aggregateKey, conflictKeys } = intent;
  const decision = decideIntent(intent);
  const audit = [{ aggregateKey, ...decision }];
  // Recorded before the action runs, so the decision can be traced even when the action throws.
  recordSessionDiagnostic('sync.conflict_decision', { phase, ...decision });
  try {
    const outcome = await ACTIONS[decision.action](database, intent, phase);
    // No answer vouches for the whole intent, so every key is reported. An action that settled two
    // of three conflicts must therefore throw.
    return outcome ?? { status: 'handled', handledConflictKeys: conflictKeys, errors: [], audit };
  } catch (error) {
    const isExpected = error instanceof ActionFailure;
    // An ActionFailure brings its own reason; anything else is filed under one general reason with
    // its message as the single error.
    const failureReason = isExpected ? error.reason : 'action_threw';
    return {
      status: 'retryableFailure',
      handledConflictKeys: [],
      errors: isExpected ? error.errors : [messageOf(error)],
      audit: [...audit, { aggregateKey, failureReason, recoverable: true, blocking: false }],
      cleanupStatus: 'none',
    };
  }
}

async function resolveProduct(
  database: Database,
  { conflicts }: PendingIntent,
  phase: ConflictPhase,
): Promise<void> {
  const message = 'product resolver did not handle conflict';
  const resolver = new ProductConflictAutoResolver(database);
  const { errors, resolvedRecordIds } = await resolver.resolveAll(conflicts, phase);
  const handled = filterHandledConflicts(
    conflicts,
    { errors, handledIds: resolvedRecordIds },
    { reason: 'product_resolve_failed', message },
  );
  // The filter above is content with one settled conflict. With two conflicts and an id that
  // matches just the first, it returns one and this check throws for the other.
  assertFullIntentCoverage(conflicts, handled, `${message}: unhandled`);
}
