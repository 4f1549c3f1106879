import type { Model } from '@marwinto/object-store';
import { keysToCamelPlain, validateSyncRecordFieldLengths } from '@marwinto/shared/sync';
import {
  collectDeleteInducedBatchEvidenceFromLocalBatch,
  type LocalSyncBatchEntry,
  validateLocalSyncWriteRecord,
} from '@marwinto/shared/write-policy';
import { refusedForSync, ValidationError } from './errors.ts';
import { operationOf } from './prepared-models.ts';
import type { DbWriteAuthority } from './write-authority.ts';

/** Refuses a write if the server would refuse one of its rows. Of the system's rows, only the texts are measured. */
export function validatePreparedOpsForSync(
  ops: readonly Model[],
  { mode, syncContext: context }: DbWriteAuthority,
): void {
  const entries = ops.map(toBatchEntry);
  if (mode === 'userWrite') assertNothingDeleted(entries);
  const deleteInducedBatchEvidence =
    mode === 'userWrite' ? collectDeleteInducedBatchEvidenceFromLocalBatch(entries) : undefined;
  for (const { table, operation, record } of entries) {
    validateSyncRecordFieldLengths(table, record, (_, message) => {
      throw new ValidationError(message);
    });
    try {
      validateLocalSyncWriteRecord(table, record, { mode, operation, context, deleteInducedBatchEvidence });
    } catch (error) {
      throw refusedForSync(reasonOf(error), error);
    }
  }
}

/** A user deletes by setting `is_deleted`. Movements, receipts and flows that are gone for good can't be explained. */
function assertNothingDeleted(entries: readonly LocalSyncBatchEntry[]): void {
  const deleted = entries.find(({ operation }) => operation === 'delete');
  if (deleted) throw refusedForSync(`Permanent deletion denied for ${deleted.table}`);
}

function toBatchEntry(model: Model): LocalSyncBatchEntry {
  return {
    table: model.collection.table.name,
    operation: operationOf(model),
    record: keysToCamelPlain(model.raw),
  };
}

function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
