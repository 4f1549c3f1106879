/*
 * Gives up the local side of intents and turns each result into an outcome. A scope of kind lww
 * goes to cleanUpLwwRow; products and orders are rolled back as a whole by their entity key.
 * Success and failure both come back as outcomes, so one failure doesn't stop the intents after
 * it.
 */
import type { Database } from '@marwinto/object-store';
import type { SyncConflict, SyncEntityKey } from '@marwinto/shared/sync';
import { isNonBlankText } from '@marwinto/shared/text';
import type { PendingIntent } from '../intents/index.ts';
import { rollBackWithoutDraft } from '../orders/index.ts';
import { cleanUpLwwRow } from './lww-cleanup.ts';
import {
  cleanupAppliedOutcome,
  cleanupFailedOutcome,
  type IntentOutcome,
  type ScopedServerWinsOptions,
} from './outcome.ts';

/** Goes through the intents one after another, because giving up one may settle the next. */
export async function applyScopedServerWinsForIntents(
  database: Database,
  intents: readonly PendingIntent[],
  options: ScopedServerWinsOptions,
): Promise<readonly IntentOutcome[]> {
  const outcomes: IntentOutcome[] = [];
  // Awaited in turn, which also keeps the outcomes in the order of the intents.
  for (const intent of intents) outcomes.push(await applyScopedServerWins(database, intent, options));
  return outcomes;
}

/** Gives up the local side of one intent. Never throws. */
export async function applyScopedServerWins(
  database: Database,
  intent: PendingIntent,
  options: ScopedServerWinsOptions,
): Promise<IntentOutcome> {
  try {
    // giveUp is awaited inside the try block, so a rejected promise ends in the catch below.
    // Returning the promise unawaited would let it escape.
    return cleanupAppliedOutcome(intent, options, await giveUp(database, intent, options.rollbackReason));
  } catch (error) {
    return cleanupFailedOutcome(intent, options, error);
  }
}

async function giveUp(
  database: Database,
  intent: PendingIntent,
  reason: string,
): Promise<Readonly<Record<string, unknown>>> {
  const { dirtyScope } = intent;
  // May be undefined. For a row given up alone, noticesOfPlan then falls back to its own default
  // text.
  const message = serverMessageOf(intent.conflicts);
  if (dirtyScope.kind === 'lww') {
    const { alreadyRemoved } = await cleanUpLwwRow(database, intent, dirtyScope, { reason, message });
    return {
      dirtyScope,
      deletedRecordIds: [dirtyScope.localId],
      ...(alreadyRemoved && { alreadyRemoved }),
    };
  }
  const entityKey = readEntityKey(intent);
  // An undefined key comes back for the lww kind alone, which has returned above, so this check
  // mostly narrows the type.
  if (!entityKey) throw new Error('scoped server-wins cleanup missing entity key');
  const isProduct = dirtyScope.kind === 'product';
  await rollBackWithoutDraft(database, {
    table: isProduct ? 'products' : dirtyScope.table,
    entityType: isProduct ? 'product' : 'order',
    entityKey,
    tenantId: dirtyScope.tenantId,
    reason,
    message,
    conflicts: intent.conflicts,
  });
  return { dirtyScope };
}

/**
 * The key of the first conflict wins over the scope. Without one the scope supplies it: an order
 * scope with billNo SO-A gives the field bill_no and the value SO-A.
 */
function readEntityKey({ conflicts: [first], dirtyScope }: PendingIntent): SyncEntityKey | undefined {
  if (first && 'entityKey' in first && first.entityKey) return first.entityKey;
  if (dirtyScope.kind === 'lww') return undefined;
  return dirtyScope.kind === 'product'
    ? { field: 'business_id', value: dirtyScope.localBusinessId }
    : { field: 'bill_no', value: dirtyScope.billNo };
}

/** The server's message for the user. */
export function serverMessageOf(conflicts: readonly SyncConflict[]): string | undefined {
  // Takes the first message that isn't blank, in the order of the conflicts; types without a
  // message field are passed over.
  return conflicts
    .map((conflict) => ('message' in conflict ? conflict.message : undefined))
    .find(isNonBlankText);
}
