import type { Model } from '@marwinto/object-store';
import type { SyncWriteOperation } from '@marwinto/shared/write-policy';

/** The operation of the next batch on the row. A row marked as deleted waits for the server, but counts as gone here. */
export function operationOf({ preparedState, raw }: Model): SyncWriteOperation {
  if (preparedState === 'delete' || raw._status === 'deleted') return 'delete';
  return preparedState === 'create' ? 'create' : 'update';
}

/** Prepares that rows which the server will never take no longer wait to be pushed. Deletions stay as they are. */
export function prepareMarkModelsAsSynced(models: readonly Model[]): Model[] {
  return models.filter(isKept).map((model) => model.prepareUpdate(markAsSynced));
}

/** Changes what the next batch stores, so that the rows stay on this device. Deletions stay as they are. */
export function markPreparedAsSynced(models: readonly Model[]): void {
  models.filter(isKept).forEach(markAsSynced);
}

function isKept(model: Model): boolean {
  return operationOf(model) !== 'delete';
}

function markAsSynced({ raw }: Model): void {
  raw._status = 'synced';
  raw._changed = '';
}
