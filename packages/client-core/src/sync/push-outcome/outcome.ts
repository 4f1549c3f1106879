import {
  buildRejectedMutationConflict,
  isSyncHardFailure,
  type SyncChangeSet,
  type SyncConflict,
  type SyncErrorDetail,
  type SyncPushResponse,
  type SyncRecord,
  syncErrorCodeSchema,
} from '@marwinto/shared/sync';
import {
  dedupeConflicts,
  findRequestRecord,
  isConvergenceErrorCode,
  readStringField,
} from '../helpers/index.ts';

export interface PushOutcome {
  /** The conflicts that are to be settled. */
  readonly conflicts: readonly SyncConflict[];
  /** The push failed as a whole, and may succeed another time. */
  readonly hardFailures: readonly SyncErrorDetail[];
  /** Refusals that name nothing that could be settled. */
  readonly unmappedRejections: readonly unknown[];
}

type ErrorDetails = SyncPushResponse['errorDetails'];
type Operation = NonNullable<SyncErrorDetail['operation']>;

export function normalizePushOutcome(
  { conflicts = [], errorDetails }: SyncPushResponse,
  requestChanges: SyncChangeSet = {},
): PushOutcome {
  const outcome = normalizeErrorDetails(errorDetails, requestChanges);
  return { ...outcome, conflicts: dedupeConflicts([...conflicts, ...outcome.conflicts]) };
}

export function normalizeErrorDetails(
  errorDetails: ErrorDetails,
  requestChanges: SyncChangeSet,
): PushOutcome {
  const conflicts: SyncConflict[] = [];
  const hardFailures: SyncErrorDetail[] = [];
  const unmappedRejections: unknown[] = [];
  for (const [table, detail] of Object.entries(errorDetails ?? {})) {
    if (detail?.code && isSyncHardFailure(detail.code)) {
      hardFailures.push(detail);
      continue;
    }
    const conflict = detail?.code ? tryBuildRejectedMutation(table, detail, requestChanges) : undefined;
    if (conflict) conflicts.push(conflict);
    else unmappedRejections.push(detail);
  }
  return { conflicts, hardFailures, unmappedRejections };
}

/** Undefined when the refusal names no row, or has a reason that giving up the row wouldn't end. */
export function tryBuildRejectedMutation(
  table: string,
  detail: SyncErrorDetail,
  requestChanges: SyncChangeSet,
): SyncConflict | undefined {
  const { data: code } = syncErrorCodeSchema.safeParse(detail.code);
  const recordId = detail.recordId?.trim();
  const operation = recordId && inferRejectedOperation(table, recordId, requestChanges, detail);
  if (!code || !isConvergenceErrorCode(code) || !operation) return undefined;
  // The settlement reads the tenant of the conflict from the pushed row.
  const pushed = findPushedRecord(table, recordId, operation, requestChanges);
  return buildRejectedMutationConflict({
    table,
    recordId,
    operation,
    code,
    message: detail.message,
    field: detail.field,
    context: detail.context,
    entityKeyValue:
      detail.billNo ?? readStringField(pushed, 'bill_no', 'billNo', 'business_id', 'businessId'),
    localRecord: pushed ?? { id: recordId },
  });
}

export function inferRejectedOperation(
  table: string,
  recordId: string,
  requestChanges: SyncChangeSet,
  { operation }: Pick<SyncErrorDetail, 'operation'>,
): Operation | undefined {
  if (operation) return operation;
  const changes = requestChanges[table];
  if (findRequestRecord(changes?.created, recordId)) return 'create';
  if (findRequestRecord(changes?.updated, recordId)) return 'update';
  return changes?.deleted.includes(recordId) ? 'delete' : undefined;
}

function findPushedRecord(
  table: string,
  recordId: string,
  operation: Operation,
  requestChanges: SyncChangeSet,
): SyncRecord | null {
  if (operation === 'delete') return null;
  return findRequestRecord(requestChanges[table]?.[operation === 'create' ? 'created' : 'updated'], recordId);
}

export function buildPushHardFailureError(
  { hardFailures, unmappedRejections }: Omit<PushOutcome, 'conflicts'>,
  syncErrorDetails?: ErrorDetails,
): Error {
  const details = [...hardFailures, ...unmappedRejections];
  const problem = unmappedRejections.length > 0 ? 'Server push contract violation' : 'Server push failed';
  const { code } = (details[0] ?? {}) as { readonly code?: unknown };
  return Object.assign(new Error(`${problem}: ${JSON.stringify(details)}`), {
    ...(typeof code === 'string' && code && { code }),
    syncErrorDetails: syncErrorDetails ?? details,
  });
}
