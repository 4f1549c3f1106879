import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import type { RejectedMutation, SyncConflict } from '@marwinto/shared/sync';
import { isOrderIntentKind, type PendingIntent } from '../intents/index.ts';
import { isMoneyTable, isOrderTable, type MoneyTable } from '../orders/aggregate/index.ts';

/** The types of conflicts that a new number can settle. */
const ORDER_RENUMBER_ATTEMPT_TYPES: ReadonlySet<SyncConflict['type']> = new Set([
  'init_conflict',
  'sequence_conflict',
]);

export function isRejectedMutationIntent({ localFacts }: PendingIntent): boolean {
  return localFacts.isRejectedMutation === true;
}

export function readRejectedOperation({
  localFacts,
}: PendingIntent): RejectedMutation['operation'] | undefined {
  return localFacts.rejectedOperation;
}

export function firstRejectedUpdateConflict({ conflicts }: PendingIntent): RejectedMutation | undefined {
  return conflicts.find(
    (conflict): conflict is RejectedMutation =>
      conflict.type === 'rejected_mutation' && conflict.operation === 'update',
  );
}

/** A receipt, payment or expense that was created here, under a number that another one has on the server. */
export function findMoneyWithTakenBillNo({
  conflicts,
}: PendingIntent): { readonly table: MoneyTable; readonly id: string } | undefined {
  for (const conflict of conflicts) {
    if (conflict.type !== 'rejected_mutation' || conflict.operation !== 'create') continue;
    const { table, recordId, code, field } = conflict;
    const isTaken = code === SYNC_ERROR_CODES.UNIQUE_VIOLATION && field === 'bill_no';
    if (isTaken && isMoneyTable(table)) return { table, id: recordId };
  }
  return undefined;
}

/** Whether conflicts of several kinds have met in one document. */
export function requiresCompositeOrderResolution({ kind, localFacts }: PendingIntent): boolean {
  const { mergedLinkedSettlementKind, mergedTerminalCancelKind, mergedOrderKind } = localFacts;
  const kinds = [mergedLinkedSettlementKind, mergedTerminalCancelKind, mergedOrderKind].filter(Boolean);
  return isOrderIntentKind(kind) && kinds.length > 1;
}

export function hasAmbiguousCreateCollision({ localFacts }: PendingIntent): boolean {
  return localFacts.isAmbiguousCreateCollision === true;
}

export function hasOrderCreateCollision({ localFacts }: PendingIntent): boolean {
  return localFacts.isLocalCreateCollision === true;
}

/** The conflict on the document itself: those on its lines name no row that has the number. */
export function findOrderRenumberConflict({ conflicts }: PendingIntent): SyncConflict | undefined {
  const candidates = conflicts.filter(
    ({ type, table }) => ORDER_RENUMBER_ATTEMPT_TYPES.has(type) && isOrderTable(table),
  );
  const isOfFirstVersion = (conflict: SyncConflict) =>
    conflict.type === 'init_conflict' ||
    (conflict.type === 'sequence_conflict' && conflict.localSequence === 1);
  return candidates.find(isOfFirstVersion) ?? candidates[0];
}
