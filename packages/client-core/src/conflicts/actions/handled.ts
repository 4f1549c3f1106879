import type { SyncConflict } from '@marwinto/shared/sync';
import { buildConflictKey } from '../../sync/index.ts';
import { handledIdsOf } from '../orders/cases/index.ts';

/** An action that could not finish. What it has written stays; the local side is given up instead. */
export class ActionFailure extends Error {
  override readonly name = 'ActionFailure';
  /** The reason in a word, for the audit. */
  readonly reason: string;
  readonly errors: readonly string[];

  constructor(reason: string, ...errors: readonly string[]) {
    super(errors.join('; '));
    this.reason = reason;
    this.errors = errors;
  }
}

/** The result of a resolver for the conflicts that it was given. */
export interface ResolverReport {
  readonly errors: readonly string[];
  readonly handledIds: readonly string[];
}

/** Fails when the resolver has settled nothing at all. */
export function filterHandledConflicts(
  conflicts: readonly SyncConflict[],
  { errors, handledIds }: ResolverReport,
  failure: { readonly reason: string; readonly message: string },
): SyncConflict[] {
  if (handledIds.length === 0) {
    throw new ActionFailure(failure.reason, ...(errors.length > 0 ? errors : [failure.message]));
  }
  const handled = new Set(handledIds);
  return conflicts.filter((conflict) => idsOf(conflict).some((id) => handled.has(id)));
}

function idsOf(conflict: SyncConflict): readonly string[] {
  return conflict.type === 'unique_constraint_merge' ? [conflict.localId.trim()] : handledIdsOf(conflict);
}

export function assertFullIntentCoverage(
  conflicts: readonly SyncConflict[],
  handled: readonly SyncConflict[],
  message: string,
): void {
  const left = conflicts.filter((conflict) => !handled.includes(conflict));
  if (left.length === 0) return;
  throw new ActionFailure('partial_intent_resolution', `${message} ${left.map(buildConflictKey).join(', ')}`);
}
